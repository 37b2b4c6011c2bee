/** A coin as a GLB file, the form in which Blender hands over a model. */

const SEGMENTS = 32;
const RADIUS = 1;
const HALF_THICKNESS = 0.12;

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

export function buildCoinGlb(): Buffer {
  const { positions, normals, indices } = buildCoin();
  const parts = [new Float32Array(positions), new Float32Array(normals), new Uint16Array(indices)].map(
    (values) => Buffer.from(values.buffer),
  );
  let byteOffset = 0;
  const bufferViews = parts.map(({ length: byteLength }) => {
    const view = { buffer: 0, byteOffset, byteLength };
    byteOffset += byteLength;
    return view;
  });
  const count = positions.length / 3;
  const extent = [RADIUS, RADIUS, HALF_THICKNESS];
  const document = {
    asset: { version: '2.0' },
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0, name: 'Coin' }],
    meshes: [{ primitives: [{ attributes: { POSITION: 0, NORMAL: 1 }, indices: 2, material: 0 }] }],
    materials: [
      {
        name: 'Gold',
        pbrMetallicRoughness: {
          baseColorFactor: [0.96, 0.68, 0.18, 1],
          metallicFactor: 0.7,
          roughnessFactor: 0.35,
        },
      },
    ],
    accessors: [
      {
        bufferView: 0,
        componentType: FLOAT,
        count,
        type: 'VEC3',
        min: extent.map((value) => -value),
        max: extent,
      },
      { bufferView: 1, componentType: FLOAT, count, type: 'VEC3' },
      { bufferView: 2, componentType: UNSIGNED_SHORT, count: indices.length, type: 'SCALAR' },
    ],
    bufferViews,
    buffers: [{ byteLength: byteOffset }],
  };
  const content = Buffer.concat([
    chunk(0x4e4f534a, Buffer.from(JSON.stringify(document)), 0x20), // "JSON"
    chunk(0x004e4942, Buffer.concat(parts), 0), // "BIN"
  ]);
  const header = Buffer.alloc(12);
  header.writeUInt32LE(0x46546c67, 0); // "glTF"
  header.writeUInt32LE(2, 4);
  header.writeUInt32LE(content.length + header.length, 8);
  return Buffer.concat([header, content]);
}
