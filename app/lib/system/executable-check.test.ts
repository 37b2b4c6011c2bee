import { expect, test } from 'vitest';
import { findMachOFlaw } from './executable-check.ts';

test.each([
  ['cffaedfe0c000001', 'arm64', undefined],
  ['cffaedfe07000001', 'x64', undefined],
  ['cffaedfe07000001', 'arm64', 'Binary architecture mismatch: expected arm64, Mach-O CPU type 0x1000007'],
  ['cafebabe00000002', 'arm64', 'Binary is not a 64-bit Mach-O executable'],
  ['cffaedfe', 'arm64', 'Binary is too small to contain a Mach-O header'],
  ['cffaedfe0c000001', 'ia32', 'Unsupported macOS architecture: ia32'],
])('macOS executable %s on %s: %s', (header, arch, flaw) => {
  expect(findMachOFlaw(Buffer.from(header, 'hex'), arch)).toBe(flaw);
});
