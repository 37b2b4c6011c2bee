import { gzipSync } from 'node:zlib';

const BLOCK = 512;

/** A gzip-compressed tar archive that holds one executable file. */
export function archiveOf(name: string, content: string): Buffer {
  const body = Buffer.from(content);
  const header = Buffer.alloc(BLOCK);
  const octal = (value: number, digits: number) => value.toString(8).padStart(digits, '0');
  header.write(name, 0);
  header.write(`${octal(0o755, 7)}\0${octal(0, 7)}\0${octal(0, 7)}\0`, 100);
  header.write(`${octal(body.length, 11)}\0${octal(0, 11)}\0`, 124);
  header.write('        0', 148); // the checksum counts as blanks while it is summed; then a plain file
  header.write('ustar\x0000', 257);
  const sum = header.reduce((total, byte) => total + byte, 0);
  header.write(`${octal(sum, 6)}\0 `, 148);
  const padding = Buffer.alloc((BLOCK - (body.length % BLOCK)) % BLOCK);
  return gzipSync(Buffer.concat([header, body, padding, Buffer.alloc(2 * BLOCK)]));
}
