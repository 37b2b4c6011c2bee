/** Archives that no honest tool would write. */

type Bytes = Uint8Array<ArrayBuffer>;

export interface MadeUpEntry {
  path: string;
  /** Stored as it is, while bytes are taken for deflate data. */
  data: string | Bytes;
  declaredSize?: number;
}

const encode = (text: string) => new TextEncoder().encode(text);

export async function deflated(text: string, times = 1): Promise<Bytes> {
  const source = new Blob(Array(times).fill(new Blob([text]))).stream();
  return new Uint8Array(
    await new Response(source.pipeThrough(new CompressionStream('deflate-raw'))).arrayBuffer(),
  );
}

/** Fields are [offset, value]; each is written as 32 bits, so they come in ascending order. */
function header(size: number, fields: [number, number][]): Bytes {
  const bytes = new Uint8Array(size + 4);
  for (const [at, value] of fields) new DataView(bytes.buffer).setUint32(at, value, true);
  return bytes.slice(0, size);
}

export async function madeUpArchive(entries: readonly MadeUpEntry[]): Promise<Bytes> {
  const contents: Bytes[] = [];
  const directory: Bytes[] = [];
  let at = 0;
  for (const { path, data, declaredSize = 0 } of entries) {
    const [method, bytes] = typeof data === 'string' ? [0, encode(data)] : [8, data];
    const name = encode(path);
    contents.push(header(30, [[0, 0x04034b50]]), bytes);
    directory.push(
      header(46, [
        [0, 0x02014b50],
        [10, method],
        [20, bytes.length],
        [24, declaredSize],
        [28, name.length],
        [42, at],
      ]),
      name,
    );
    at += 30 + bytes.length;
  }
  const end = header(22, [
    [0, 0x06054b50],
    [10, entries.length],
    [16, at],
  ]);
  return new Uint8Array(await new Blob([...contents, ...directory, end]).arrayBuffer());
}
