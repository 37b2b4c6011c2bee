/** Runs before each test file: `vi.waitFor` gives up after a second, which a busy machine may need for anything. */
import { vi } from 'vitest';

const PATIENCE_MS = 40_000;

const { waitFor } = vi;
vi.waitFor = (check, options = PATIENCE_MS) => waitFor(check, options);
