/** Asks for a restart of Studio when it hasn't picked up a setting yet. One toast; a further notice changes its texts. */
import { showNoticeToast } from '../../ui/notice-toast.ts';

interface Message {
  title: string;
  detail: string;
}

const RESTART = 'Restart Roblox Studio';
const TURN_ON_UPLOADS = 'Turn on Studio’s asset uploads';

/**
 * The keys are the reasons that a notice can give. With "as const satisfies" each entry is checked
 * as a Message while the keys stay literal, which lets messageFor index the table by reason.
 */
const MESSAGES = {
  flags_enabled: {
    title: RESTART,
    detail:
      'Quorvex turned on model uploads for Blender imports. Save your place and restart Studio to use them.',
  },
  upload_blocked: {
    title: RESTART,
    detail:
      'Studio blocked a Blender import because it hasn’t picked up Quorvex’s setting yet. Save your place, restart Studio, then try again.',
  },
  beta_off: {
    title: TURN_ON_UPLOADS,
    detail:
      'In Roblox Studio, turn on File › Beta Features › “CreateAssetAsync Luau API”, restart Studio, then try the import again.',
  },
} as const satisfies Record<string, Message>;

/**
 * Laid over MESSAGES for image uploads. It has no flags_enabled, so that reason keeps the general
 * text.
 */
const IMAGE_UPLOAD_MESSAGES = {
  upload_blocked: {
    title: RESTART,
    detail:
      'Studio blocked an image upload because it hasn’t picked up Quorvex’s setting yet. Save your place, restart Studio, then try again.',
  },
  beta_off: {
    title: TURN_ON_UPLOADS,
    detail:
      'In Roblox Studio, turn on File › Beta Features › “CreateAssetAsync Luau API”, restart Studio, then try the upload again.',
  },
} as const satisfies Record<string, Message>;

type Notice = Readonly<Record<string, unknown>> | null;

let current: HTMLElement | null = null;

/**
 * A reason is looked up only if it is one of the two named here; everything else, null included,
 * becomes upload_blocked. So { upload: 'images', reason: 'other' } gets the image text for a
 * blocked upload, and { upload: 'images', reason: 'flags_enabled' } gets the text about Blender.
 */
function messageFor(notice: Notice): Message {
  const table = notice?.upload === 'images' ? { ...MESSAGES, ...IMAGE_UPLOAD_MESSAGES } : MESSAGES;
  const reason = notice?.reason;
  return table[reason === 'flags_enabled' || reason === 'beta_off' ? reason : 'upload_blocked'];
}

export function showStudioRestartToast(notice: Notice): void {
  const { title, detail } = messageFor(notice);
  // A toast that has left the page can't show new texts, so one that is no longer connected is
  // replaced by a new one.
  if (current?.isConnected) {
    current.querySelector('.toast-title')?.replaceChildren(title);
    current.querySelector('.toast-detail')?.replaceChildren(detail);
    return;
  }
  const toast = showNoticeToast({
    icon: 'rotate-ccw',
    title,
    detail,
    class: 'studio-restart-toast',
    onDismiss() {
      // A toast dismissed late must not clear the reference to a newer one, or the next notice
      // would open a second toast beside it.
      if (current === toast) current = null;
    },
  });
  current = toast;
}
