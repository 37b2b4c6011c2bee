let statusIdSeq = 0;

/** Several rows can begin in one millisecond. */
export function nextStatusId(): string {
  statusIdSeq += 1;
  return `status-${Date.now()}-${statusIdSeq}`;
}
