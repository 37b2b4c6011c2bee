const MAX_CACHED = 64;

/** SHA-256 digests for frames that can't wait for one: asked for early, they are there when a turn starts. */
export class Fingerprints {
  private readonly digests = new Map<string, string>();

  /** Empty until the digest has arrived, and on a page that has no digests. */
  of(text: string): string {
    const known = this.digests.get(text);
    if (known !== undefined) return known;
    if (this.digests.size > MAX_CACHED) this.digests.clear();
    this.digests.set(text, '');
    this.compute(text).catch((error: unknown) =>
      console.warn('[SKILLS] Could not take a fingerprint:', error),
    );
    return '';
  }

  private async compute(text: string): Promise<void> {
    const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text));
    const hex = Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
    if (this.digests.has(text)) this.digests.set(text, hex);
  }
}
