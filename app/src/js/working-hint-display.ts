/** The helper's hints are shown as they come, but for the raw text of a stream that is being picked up again. */
export const RECONNECTING_LABEL = 'Reconnecting';
export const RECONNECTING_DETAIL = 'Picking up where it left off…';

/** What older helpers call it. */
const HICCUP_LABEL = 'Connection hiccup';

export function displayWorkingHint(label: string, detail: string): { label: string; detail: string } {
  const name = label.trim();
  const isRetry = name === HICCUP_LABEL || (name === RECONNECTING_LABEL && detail.trim() !== '');
  return isRetry ? { label: RECONNECTING_LABEL, detail: RECONNECTING_DETAIL } : { label, detail };
}
