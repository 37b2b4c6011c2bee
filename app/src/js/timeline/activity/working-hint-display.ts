/** Hints of a dropped and retried stream read calmer than the agent CLI words them. */
export const RECONNECTING_LABEL = 'Reconnecting';
export const RECONNECTING_DETAIL = 'Picking up where it left off…';

/** The label that older helpers give a stream retry. */
const OLD_RETRY_LABEL = 'Connection hiccup';

export interface WorkingHint {
  label: string;
  detail: string;
}

export function displayWorkingHint(label: string, detail: string): WorkingHint {
  const isRetry =
    label.trim() === OLD_RETRY_LABEL || (label.trim() === RECONNECTING_LABEL && detail.trim() !== '');
  return isRetry ? { label: RECONNECTING_LABEL, detail: RECONNECTING_DETAIL } : { label, detail };
}
