/** When a message landed, in the user's locale; "yesterday" and "at" stay English. */

const DAY_MS = 86_400_000;

/**
 * The formatters are built once and shared by all calls; `undefined` selects the default locale.
 */
const time = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });
const day = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' });
const dayOfYear = new Intl.DateTimeFormat(undefined, { year: 'numeric', month: 'short', day: 'numeric' });
const longDay = new Intl.DateTimeFormat(undefined, { year: 'numeric', month: 'long', day: 'numeric' });

/**
 * Strings, zero, negative and non-finite numbers give null. The second check catches finite
 * numbers beyond the range of `Date`, such as 9e15.
 */
export function readStamp(stamp: unknown): Date | null {
  if (typeof stamp !== 'number' || !Number.isFinite(stamp) || stamp <= 0) return null;
  const date = new Date(stamp);
  return Number.isNaN(date.getTime()) ? null : date;
}

/**
 * Midnight in local time, so days are counted by the calendar: 23:59 is "yesterday" two minutes
 * later.
 */
function midnight(date: Date): number {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate()).getTime();
}

/** Empty for a stamp that names no time. */
export function formatMessageTimestamp(stamp: unknown, now = Date.now()): string {
  const date = readStamp(stamp);
  if (!date) return '';
  const today = new Date(now);
  // Days of 23 and 25 hours count as one.
  const daysAgo = Math.round((midnight(today) - midnight(date)) / DAY_MS);
  // A stamp ahead of the clock gives a negative count and is shown as today's.
  if (daysAgo <= 0) return time.format(date);
  if (daysAgo === 1) return `yesterday at ${time.format(date)}`;
  // The year appears only when it differs from the current one.
  const dayForm = date.getFullYear() === today.getFullYear() ? day : dayOfYear;
  return `${dayForm.format(date)} at ${time.format(date)}`;
}

export function formatMessageTimestampLong(stamp: unknown): string {
  const date = readStamp(stamp);
  return date ? `${longDay.format(date)} at ${time.format(date)}` : '';
}
