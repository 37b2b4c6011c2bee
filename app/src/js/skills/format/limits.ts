/** How much a skill and a library may hold, and how sizes are counted and written. Sizes are UTF-8 bytes. */

const KIB = 1024;

export const LIMITS = Object.freeze({
  /** The most skills of the user's own: built-in ones don't count. */
  maxSkills: 20,
  nameMax: 64,
  descriptionMax: 200,
  skillMdMax: 32 * KIB,
  referenceFilesMax: 5,
  /** All reference files of one skill together. */
  referenceBytesMax: 64 * KIB,
  totalMax: 256 * KIB,
  inlineMax: 12 * KIB,
});

const encoder = new TextEncoder();

export function byteLength(text: string): number {
  return encoder.encode(text).length;
}

export function bytesOfTexts(texts: readonly string[]): number {
  return texts.reduce((total, text) => total + byteLength(text), 0);
}

export function formatBytes(bytes: number): string {
  if (bytes < KIB) return `${bytes} B`;
  if (bytes < KIB * KIB) return `${(bytes / KIB).toFixed(bytes < 10 * KIB ? 1 : 0)} KB`;
  return `${(bytes / (KIB * KIB)).toFixed(1)} MB`;
}
