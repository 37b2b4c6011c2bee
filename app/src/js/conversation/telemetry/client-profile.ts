import { isRecord, readText } from '../../core/outside-values.ts';

/** Set by a build that has an identifier. */
declare const __QUORVEX_UI_BUILD__: string | undefined;

/** What the reports about AI providers tell of this installation. */
export interface ClientProfile {
  ui_build: string;
  arch?: string;
  bitness?: string;
  os_version?: string;
  helper_seen?: boolean;
  /** Null when the helper doesn't report the digest of its own program. */
  helper_md5?: string | null;
}

/** Chromium's client hints, which the DOM types don't know yet. */
interface UserAgentHints {
  getHighEntropyValues(names: string[]): Promise<Readonly<Record<string, unknown>>>;
}

/** Names of the platform's hints, and how much of each is sent. */
const HINTS = [
  ['arch', 'architecture', 12],
  ['bitness', 'bitness', 2],
  ['os_version', 'platformVersion', 24],
] as const;

const MD5 = /^[0-9a-f]{32}$/;

const profile: ClientProfile = {
  ui_build: typeof __QUORVEX_UI_BUILD__ === 'string' ? __QUORVEX_UI_BUILD__ : 'dev',
};
let hintsAsked = false;

/** A copy of what is known by now: the platform answers later than the first reports leave. */
export function getClientProfile(): ClientProfile {
  if (!hintsAsked) {
    hintsAsked = true;
    void addPlatformHints();
  }
  return { ...profile };
}

/** Takes a `/health` answer of the helper. */
export function noteHelperHealth(health: unknown): void {
  if (!isRecord(health)) return;
  const digest = readText(health.executable_md5).toLowerCase();
  profile.helper_seen = true;
  profile.helper_md5 = MD5.test(digest) ? digest : null;
}

async function addPlatformHints(): Promise<void> {
  try {
    const hints: UserAgentHints | undefined = Reflect.get(navigator, 'userAgentData');
    const values = await hints?.getHighEntropyValues(HINTS.map(([, name]) => name));
    for (const [field, name, length] of HINTS) {
      const value = values?.[name];
      if (typeof value === 'string') profile[field] = value.slice(0, length);
    }
  } catch {
    // The reports go out without them.
  }
}
