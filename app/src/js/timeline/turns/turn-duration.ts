/** 42s, 1m24s, 1h05m; empty under half a second. */
export function formatTurnDuration(milliseconds: unknown): string {
  // Rounding comes before the units are chosen, so 59,600 ms becomes 60 seconds and reads 1m0s.
  const seconds = Math.round(Number(milliseconds) / 1000);
  if (!Number.isFinite(seconds) || seconds <= 0) return '';
  if (seconds < 60) return `${seconds}s`;
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return `${minutes}m${seconds % 60}s`;
  // Leftover seconds are dropped: 3,925 seconds are 65 whole minutes, hence 1h05m.
  return `${Math.floor(minutes / 60)}h${String(minutes % 60).padStart(2, '0')}m`;
}
