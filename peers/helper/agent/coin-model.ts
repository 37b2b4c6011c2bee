/** A coin as a GLB file, the form in which Blender hands over a model. */

const SEGMENTS = 64;
const RADIUS = 1;
const HALF_THICKNESS = 0.12;
const HOP_SECONDS = 2;

const FLOAT = 5126;
const UNSIGNED_SHORT = 5123;

interface Mesh {
  positions: number[];
  normals: number[];
  indices: number[];
}

function addFace(
  mesh: Mesh,
  corners: readonly (readonly number[])[],
  normals: readonly (readonly number[])[],
): void {
  const first = mesh.positions.length / 3;
  mesh.positions.push(...corners.flat());
  mesh.normals.push(...normals.flat());
  for (let corner = 2; corner < corners.length; corner += 1) {
    mesh.indices.push(first, first + corner - 1, first + corner);
  }
}

function buildCoin(): Mesh {
  const mesh: Mesh = { positions: [], normals: [], indices: [] };
  const rim = (segment: number, z: number) => {
    const angle = (segment / SEGMENTS) * 2 * Math.PI;
    return [RADIUS * Math.cos(angle), RADIUS * Math.sin(angle), z];
  };
  for (let segment = 0; segment < SEGMENTS; segment += 1) {
    const [a, b] = [rim(segment, HALF_THICKNESS), rim(segment + 1, HALF_THICKNESS)];
    const [c, d] = [rim(segment + 1, -HALF_THICKNESS), rim(segment, -HALF_THICKNESS)];
    const [outA, outB] = [rim(segment, 0), rim(segment + 1, 0)];
    addFace(mesh, [[0, 0, HALF_THICKNESS], a, b], Array(3).fill([0, 0, 1]));
    addFace(mesh, [[0, 0, -HALF_THICKNESS], c, d], Array(3).fill([0, 0, -1]));
    addFace(mesh, [a, d, c, b], [outA, outA, outB, outB]);
  }
  return mesh;
}

function chunk(type: number, data: Uint8Array, filler: number): Buffer {
  const padded = Buffer.alloc(Math.ceil(data.length / 4) * 4, filler);
  padded.set(data);
  const header = Buffer.alloc(8);
  header.writeUInt32LE(padded.length, 0);
  header.writeUInt32LE(type, 4);
  return Buffer.concat([header, padded]);
}

/** One hop with a whole turn. */
function buildHop(): { times: number[]; places: number[]; turns: number[] } {
  const shares = Array.from({ length: 13 }, (_, key) => key / 12);
  return {
    times: shares.map((share) => share * HOP_SECONDS),
    places: shares.flatMap((share) => [0, share * (1 - share), 0]),
    turns: shares.flatMap((share) => [0, Math.sin(share * Math.PI), 0, Math.cos(share * Math.PI)]),
  };
}

/** The binary half of the file, and the lists by which the other half finds its way in it. */
class Data {
  readonly parts: Buffer[] = [];
  readonly bufferViews: object[] = [];
  readonly accessors: object[] = [];
  byteLength = 0;

  addBytes(bytes: Buffer): number {
    const part = Buffer.concat([bytes], Math.ceil(bytes.length / 4) * 4);
    this.bufferViews.push({ buffer: 0, byteOffset: this.byteLength, byteLength: bytes.length });
    this.byteLength += part.length;
    return this.parts.push(part) - 1;
  }

  addValues(values: Float32Array | Uint16Array, width: 1 | 2 | 3 | 4, range: object = {}): number {
    const accessor = {
      bufferView: this.addBytes(Buffer.from(values.buffer)),
      componentType: values instanceof Float32Array ? FLOAT : UNSIGNED_SHORT,
      count: values.length / width,
      type: width === 1 ? 'SCALAR' : `VEC${width}`,
      ...range,
    };
    return this.accessors.push(accessor) - 1;
  }
}

function describePrimitive(data: Data): object {
  const { positions, normals, indices } = buildCoin();
  const extent = [RADIUS, RADIUS, HALF_THICKNESS];
  const range = { min: extent.map((value) => -value), max: extent };
  // The picture lies flat on both faces; the edge takes the colour of its rim.
  const onPicture = positions.flatMap((value, index) =>
    index % 3 === 2 ? [] : 0.5 + (index % 3 === 0 ? value : -value) / (2.05 * RADIUS),
  );
  return {
    attributes: {
      POSITION: data.addValues(new Float32Array(positions), 3, range),
      NORMAL: data.addValues(new Float32Array(normals), 3),
      TEXCOORD_0: data.addValues(new Float32Array(onPicture), 2),
    },
    indices: data.addValues(new Uint16Array(indices), 1),
    material: 0,
  };
}

function describeHop(data: Data): object {
  const { times, places, turns } = buildHop();
  const input = data.addValues(new Float32Array(times), 1, { min: [0], max: [HOP_SECONDS] });
  return {
    name: 'Hop',
    samplers: [
      { input, output: data.addValues(new Float32Array(places), 3) },
      { input, output: data.addValues(new Float32Array(turns), 4) },
    ],
    channels: ['translation', 'rotation'].map((path, sampler) => ({ sampler, target: { node: 0, path } })),
  };
}

/** Plain gold unless it is given a `face`, a PNG. */
export function buildCoinGlb({ face, hops = false }: { face?: Buffer; hops?: boolean } = {}): Buffer {
  const data = new Data();
  const colour = face ? { baseColorTexture: { index: 0 } } : { baseColorFactor: [0.96, 0.68, 0.18, 1] };
  const document = {
    asset: { version: '2.0' },
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0, name: 'Coin' }],
    meshes: [{ primitives: [describePrimitive(data)] }],
    materials: [
      { name: 'Gold', pbrMetallicRoughness: { ...colour, metallicFactor: 0.3, roughnessFactor: 0.35 } },
    ],
    ...(face && {
      textures: [{ source: 0 }],
      images: [{ bufferView: data.addBytes(face), mimeType: 'image/png' }],
    }),
    ...(hops && { animations: [describeHop(data)] }),
    accessors: data.accessors,
    bufferViews: data.bufferViews,
    buffers: [{ byteLength: data.byteLength }],
  };
  const content = Buffer.concat([
    chunk(0x4e4f534a, Buffer.from(JSON.stringify(document)), 0x20), // "JSON"
    chunk(0x004e4942, Buffer.concat(data.parts), 0), // "BIN"
  ]);
  const header = Buffer.alloc(12);
  header.writeUInt32LE(0x46546c67, 0); // "glTF"
  header.writeUInt32LE(2, 4);
  header.writeUInt32LE(content.length + header.length, 8);
  return Buffer.concat([header, content]);
}
