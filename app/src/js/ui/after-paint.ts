/** A hidden page has no frames. */
export function beforePaint(run: () => void): void {
  if (document.hidden) setTimeout(run);
  else requestAnimationFrame(run);
}

/** A frame's callback runs before its paint, the timer after it. */
export function afterPaint(run: () => void): void {
  beforePaint(() => setTimeout(run));
}
