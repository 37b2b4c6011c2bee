let sequence = 0;

/** Several rows can begin in one millisecond. */
export function nextStatusId(): string {
  sequence += 1;
  return `status-${Date.now()}-${sequence}`;
}
