/** Pictures for the agent to show: painted, so that nothing has to ship with the stand-in. */
import { crc32, deflateSync } from 'node:zlib';

type Colour = readonly [red: number, green: number, blue: number];
type Box = readonly [left: number, top: number, right: number, bottom: number];

const SKY_TOP: Colour = [38, 32, 74];
const SKY_BOTTOM: Colour = [238, 142, 92];
const ROCK: Colour = [104, 72, 58];
const GRASS: Colour = [74, 124, 78];
const GOLD: Colour = [246, 196, 72];
const TEAL: Colour = [92, 226, 204];
const SKIN: Colour = [244, 198, 140];
const SHIRT: Colour = [214, 118, 46];

class Canvas {
  readonly width: number;
  readonly height: number;
  readonly #pixels: Uint8Array;

  constructor(width: number, height: number) {
    this.width = width;
    this.height = height;
    this.#pixels = new Uint8Array(width * height * 4);
  }

  /** Paints wherever `cover`, from 0 to 1, says how much; positions run from 0 to 1 in both directions. */
  paint(
    colour: (x: number, y: number) => Colour,
    cover: (x: number, y: number) => number,
    [left, top, right, bottom]: Box = [0, 0, 1, 1],
  ): void {
    const lastRow = Math.min(this.height, Math.ceil(bottom * this.height));
    const lastColumn = Math.min(this.width, Math.ceil(right * this.width));
    for (let row = Math.max(0, Math.floor(top * this.height)); row < lastRow; row += 1) {
      for (let column = Math.max(0, Math.floor(left * this.width)); column < lastColumn; column += 1) {
        const x = (column + 0.5) / this.width;
        const y = (row + 0.5) / this.height;
        const alpha = Math.min(1, Math.max(0, cover(x, y)));
        if (alpha > 0) this.#blend((row * this.width + column) * 4, colour(x, y), alpha);
      }
    }
  }

  #blend(offset: number, colour: Colour, alpha: number): void {
    const under = ((this.#pixels[offset + 3] ?? 0) / 255) * (1 - alpha);
    const total = alpha + under;
    for (let channel = 0; channel < 3; channel += 1) {
      const old = this.#pixels[offset + channel] ?? 0;
      this.#pixels[offset + channel] = ((colour[channel] ?? 0) * alpha + old * under) / total;
    }
    this.#pixels[offset + 3] = total * 255;
  }

  rectangle(colour: Colour, left: number, top: number, width: number, height: number): void {
    const inside = (x: number, y: number) => x >= left && x < left + width && y >= top && y < top + height;
    this.paint(
      () => colour,
      (x, y) => (inside(x, y) ? 1 : 0),
      [left, top, left + width, top + height],
    );
  }

  /** Round in pixels, whatever the picture's shape, with a soft edge of the given share of the radius. */
  disc(colour: Colour, centreX: number, centreY: number, radius: number, softness = 0.04): void {
    const aspect = this.width / this.height;
    const half = radius / aspect;
    this.paint(
      () => colour,
      (x, y) => (1 - Math.hypot((x - centreX) * aspect, y - centreY) / radius) / softness,
      [centreX - half, centreY - radius, centreX + half, centreY + radius],
    );
  }

  toPng(): Buffer {
    const stride = this.width * 4;
    const rows = Buffer.alloc((stride + 1) * this.height);
    for (let row = 0; row < this.height; row += 1) {
      rows.set(this.#pixels.subarray(row * stride, (row + 1) * stride), row * (stride + 1) + 1);
    }
    const header = Buffer.alloc(13);
    header.writeUInt32BE(this.width, 0);
    header.writeUInt32BE(this.height, 4);
    header.set([8, 6, 0, 0, 0], 8); // eight bits of red, green, blue and alpha
    const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
    return Buffer.concat([
      signature,
      pngChunk('IHDR', header),
      pngChunk('IDAT', deflateSync(rows)),
      pngChunk('IEND', Buffer.alloc(0)),
    ]);
  }
}

function pngChunk(type: string, data: Uint8Array): Buffer {
  const body = Buffer.concat([Buffer.from(type), data]);
  const chunk = Buffer.alloc(body.length + 8);
  chunk.writeUInt32BE(data.length, 0);
  chunk.set(body, 4);
  chunk.writeUInt32BE(crc32(body), body.length + 4);
  return chunk;
}

function mix(from: Colour, to: Colour, share: number): Colour {
  return [
    from[0] + (to[0] - from[0]) * share,
    from[1] + (to[1] - from[1]) * share,
    from[2] + (to[2] - from[2]) * share,
  ];
}

function paintSky(canvas: Canvas): void {
  canvas.paint(
    (_, y) => mix(SKY_TOP, SKY_BOTTOM, y ** 1.4),
    () => 1,
  );
  canvas.disc([255, 236, 206], 0.8, 0.2, 0.06, 0.1);
}

function paintIsland(canvas: Canvas, left: number, top: number, width: number): void {
  const centre = left + width / 2;
  canvas.paint(
    (_, y) => mix(ROCK, [52, 34, 34], (y - top) * 3),
    (x, y) =>
      y > top && y < top + 0.26 && Math.abs(x - centre) < (width / 2) * (1 - (y - top) * 2.6) ? 1 : 0,
  );
  canvas.rectangle(GRASS, left, top, width, 0.035);
}

const SCREENSHOT_SIZE = { width: 640, height: 360 } as const;

/** The player at a place of the course, from 0 (its beginning) to 1; `jumping` off the ground. */
export function paintScreenshot(place: number, jumping: boolean): Buffer {
  const canvas = new Canvas(SCREENSHOT_SIZE.width, SCREENSHOT_SIZE.height);
  paintSky(canvas);
  for (const [left, top, width] of [
    [0.02, 0.68, 0.26],
    [0.36, 0.6, 0.24],
    [0.7, 0.66, 0.28],
  ] as const) {
    paintIsland(canvas, left, top, width);
    canvas.disc(TEAL, left + width / 2, top - 0.01, 0.03, 0.8);
  }
  for (const coin of [0.24, 0.32, 0.58, 0.66]) canvas.disc(GOLD, coin, 0.5, 0.022);
  const x = 0.1 + place * 0.7;
  const ground = jumping ? 0.5 : 0.62;
  canvas.rectangle([52, 62, 96], x, ground - 0.08, 0.045, 0.08);
  canvas.rectangle(SHIRT, x - 0.006, ground - 0.18, 0.057, 0.1);
  canvas.rectangle(SKIN, x + 0.006, ground - 0.25, 0.033, 0.065);
  return canvas.toPng();
}

export const RENDER_SIZE = { width: 320, height: 320 } as const;

/** A coin on a transparent ground; `turn` from 0 (its face) to 1 (almost its edge). */
export function paintCoin(turn: number, metal: Colour = GOLD): Buffer {
  const canvas = new Canvas(RENDER_SIZE.width, RENDER_SIZE.height);
  const squeeze = 1 - turn * 0.75;
  const ring = (radius: number, colour: Colour, shift: number) =>
    canvas.paint(
      (x, y) => mix(colour, [255, 250, 226], Math.max(0, 0.55 - x * 0.5 - y * 0.6)),
      (x, y) => (radius - Math.hypot((x - 0.5 - shift) / squeeze, y - 0.5)) * 160,
    );
  ring(0.38, mix(metal, [96, 56, 16], 0.55), 0.035 + turn * 0.05);
  ring(0.38, metal, 0);
  ring(0.29, mix(metal, [150, 92, 22], 0.35), 0);
  ring(0.26, metal, 0);
  return canvas.toPng();
}

/** What is stamped on a coin, as the texture of its model: a rim, a ring of beads and a star. */
export function paintCoinFace(): Buffer {
  const canvas = new Canvas(512, 512);
  const deep = mix(GOLD, [150, 84, 18], 0.6);
  canvas.rectangle(GOLD, 0, 0, 1, 1);
  canvas.disc(mix(deep, [70, 36, 8], 0.5), 0.5, 0.5, 0.41, 0.01);
  canvas.disc(deep, 0.5, 0.5, 0.395, 0.02);
  for (let bead = 0; bead < 30; bead += 1) {
    const angle = (bead / 30) * 2 * Math.PI;
    canvas.disc(GOLD, 0.5 + Math.cos(angle) * 0.35, 0.5 + Math.sin(angle) * 0.35, 0.014, 0.2);
  }
  const fifth = (2 * Math.PI) / 5;
  const turnOf = (x: number, y: number) => ((Math.atan2(x - 0.5, 0.5 - y) + 2.5 * fifth) % fifth) - fifth / 2;
  canvas.paint(
    (x, y) => (turnOf(x, y) < 0 ? mix(GOLD, [255, 250, 226], 0.45) : GOLD),
    (x, y) => (0.1 - Math.hypot(x - 0.5, y - 0.5) * Math.sin(Math.abs(turnOf(x, y)) + 0.36)) * 400,
  );
  return canvas.toPng();
}

/** A burst of sparks after so many seconds. */
export function paintBurst(seconds: number, fromAbove: boolean): Buffer {
  const canvas = new Canvas(RENDER_SIZE.width, RENDER_SIZE.height);
  canvas.rectangle([24, 22, 34], 0, 0, 1, 1);
  const glow = Math.max(0, 1 - seconds);
  if (glow > 0) canvas.disc(mix(GOLD, [255, 255, 255], glow), 0.5, 0.5, 0.06 + glow * 0.12, 0.9);
  for (let spark = 0; spark < 18; spark += 1) {
    const angle = (spark / 18) * 2 * Math.PI;
    const way = seconds * (0.3 + (spark % 3) * 0.08);
    const fall = fromAbove ? 0 : seconds ** 2 * 0.18;
    const x = 0.5 + Math.cos(angle) * way;
    const y = 0.5 + Math.sin(angle) * way * (fromAbove ? 1 : 0.7) + fall;
    canvas.disc(spark % 2 === 0 ? GOLD : TEAL, x, y, Math.max(0.006, 0.026 - seconds * 0.014), 0.6);
  }
  return canvas.toPng();
}
