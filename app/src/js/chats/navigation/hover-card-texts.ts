const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

/** The largest unit that a chat's age fills, from the longest to the shortest. */
const AGE_UNITS = [
  ['y', 365 * DAY_MS],
  ['mo', 30 * DAY_MS],
  ['w', 7 * DAY_MS],
  ['d', DAY_MS],
  ['h', HOUR_MS],
  ['m', MINUTE_MS],
] as const;

/** now, 4m, 23h, 6d, 4w, 12mo, 2y; empty without a time. */
export function formatRelativeTime(time: number, now = Date.now()): string {
  if (!Number.isFinite(time) || time <= 0) return '';
  const elapsed = now - time;
  const unit = AGE_UNITS.find(([, length]) => elapsed >= length);
  return unit ? `${Math.floor(elapsed / unit[1])}${unit[0]}` : 'now';
}

const HOME_FOLDERS = [/^[a-z]:[\\/]users[\\/][^\\/]+/i, /^\/(?:Users|home)\/[^/]+/];

/** ~/Games/obby for a folder below the user's own. */
export function abbreviateHomePath(path: string): string {
  const home = HOME_FOLDERS.find((pattern) => pattern.test(path));
  return home ? path.replace(home, '~') : path;
}
