/** Whether the system will run a program file, before it is tried. */
import { chmod, open, stat } from 'node:fs/promises';
import { errorMessage } from '../../src/js/core/errors.ts';

export async function ensureBinaryIsExecutable(path: string): Promise<void> {
  if (process.platform === 'win32') return;
  try {
    const { mode } = await stat(path);
    if (mode & 0o111) return;
    await chmod(path, mode | 0o755);
    console.log('Restored execute permissions on Helper binary:', path);
  } catch (error) {
    console.warn('Failed to verify Helper binary permissions:', errorMessage(error));
  }
}

const MAC_CPU_TYPES: Readonly<Record<string, number>> = Object.freeze({ x64: 0x01000007, arm64: 0x0100000c });
const MACH_O_64_MAGIC = 0xfeedfacf;

/** Why macOS would not run the file on this machine, if so. Elsewhere the system itself tells at the start. */
export async function validateMacBinaryArchitecture(path: string): Promise<string | undefined> {
  if (process.platform !== 'darwin') return undefined;
  try {
    const file = await open(path);
    try {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(8), 0, 8, 0);
      return findMachOFlaw(buffer.subarray(0, bytesRead), process.arch);
    } finally {
      await file.close();
    }
  } catch (error) {
    return errorMessage(error);
  }
}

export function findMachOFlaw(header: Buffer, arch: string): string | undefined {
  const expected = MAC_CPU_TYPES[arch];
  if (expected === undefined) return `Unsupported macOS architecture: ${arch}`;
  if (header.length < 8) return 'Binary is too small to contain a Mach-O header';
  if (header.readUInt32LE(0) !== MACH_O_64_MAGIC) return 'Binary is not a 64-bit Mach-O executable';
  const cpuType = header.readUInt32LE(4);
  if (cpuType === expected) return undefined;
  return `Binary architecture mismatch: expected ${arch}, Mach-O CPU type 0x${cpuType.toString(16)}`;
}
