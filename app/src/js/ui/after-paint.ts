/** A frame's callback runs before its paint, the timer after it. A hidden page has no frames. */
export function afterPaint(run: () => void): void {
  if (document.hidden) setTimeout(run);
  else requestAnimationFrame(() => setTimeout(run));
}
