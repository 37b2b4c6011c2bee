/** The one place where a model can be withheld on a platform. Every helper build serves the whole catalog today. */
export function isModelAvailableOnPlatform(_model: string): boolean {
  return true;
}
