/** Runs before each test file: `vi.waitFor` and `vi.waitUntil` give up after a second, which a busy machine may need for anything. */
import { vi } from 'vitest';
import { PATIENCE_MS } from './patience.ts';

type Options = Parameters<typeof vi.waitFor>[1];

const patiently = (options?: Options): Options =>
  typeof options === 'object' ? { timeout: PATIENCE_MS, ...options } : (options ?? PATIENCE_MS);

const { waitFor, waitUntil } = vi;
vi.waitFor = (check, options) => waitFor(check, patiently(options));
vi.waitUntil = (check, options) => waitUntil(check, patiently(options));
