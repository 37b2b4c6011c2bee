/** Windows only: which look the page takes over the window's own backdrop. */
import type { BridgeEvents } from '../core/bridge.ts';
import { errorMessage } from '../core/errors.ts';
import type { OfferedBridge } from '../core/platform.ts';

const NUDGE_MS = 16;

/** The window has the system's effect, as far as the page knows. */
let hasEffect = false;

/** The room lets the desktop through, unless somebody has turned that off. */
function updateRoom(): void {
  const { classList } = document.body;
  const isOff = ['transparency-disabled', 'transparency-disabled-by-user'].some((name) =>
    classList.contains(name),
  );
  classList.toggle('has-backdrop', hasEffect && !isOff);
}

/** The compositor draws a stale backdrop after a focus change until the window changes its size. */
function nudgeWindowSize(): void {
  try {
    const { outerWidth, outerHeight } = window;
    window.resizeTo(outerWidth + 1, outerHeight);
    setTimeout(() => window.resizeTo(outerWidth, outerHeight), NUDGE_MS);
  } catch (error) {
    console.warn('DWM resize nudge failed:', errorMessage(error));
  }
}

function showBlurStatus(status: BridgeEvents['native-blur-status'] | boolean): void {
  const applied = typeof status === 'boolean' ? status : status.applied;
  const osTransparency = typeof status === 'boolean' ? true : status.transparencyEnabled;
  console.log('Native blur status:', applied, { osTransparency });
  const classes = document.body.classList;
  if (applied) classes.remove('win11-css-fallback');
  classes.toggle('native-blur-success', applied);
  classes.toggle('transparency-disabled', applied && !osTransparency);
  if (!applied) console.log('Using CSS backdrop-filter as fallback');
  else if (!osTransparency) console.log('Transparency effects disabled - using opaque fallback');
  hasEffect = applied;
  updateRoom();
}

export async function applyBackdropClasses(bridge: OfferedBridge): Promise<void> {
  const classes = document.body.classList;
  const isWindows11 = await bridge.isWindows11();
  const enabled = Boolean(await bridge.getTransparencySetting?.());
  // The host's word on the effect may have come before this page listened.
  hasEffect = enabled;
  bridge.onTransparencySetting?.((on) => {
    classes.toggle('transparency-disabled-by-user', !on);
    updateRoom();
  });
  if (!enabled) {
    classes.add('transparency-disabled-by-user');
    return;
  }
  if (isWindows11) {
    classes.add('win11-css-fallback');
    try {
      bridge.onWindowFocus?.(nudgeWindowSize);
    } catch (error) {
      console.warn('Failed to register DWM focus fix:', errorMessage(error));
    }
  } else {
    classes.add('win10-fallback');
  }
  updateRoom();
  bridge.onNativeBlurStatus?.(showBlurStatus);
}
