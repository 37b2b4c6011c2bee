/** What a model holds outside the page's managed memory: buffers on the graphics card and decoded pictures. */
import { Line, type Material, Mesh, type Object3D, Points, SkinnedMesh, Texture } from 'three';

/** A map of 4096 × 4096 takes 64 MiB decoded, and as much again on the graphics card. */
const MAX_TEXTURE_SIZE = 1024;

type Drawable = Mesh | Line | Points;

function drawablesOf(root: Object3D): Drawable[] {
  const drawables: Drawable[] = [];
  root.traverse((object) => {
    if (object instanceof Mesh || object instanceof Line || object instanceof Points) drawables.push(object);
  });
  return drawables;
}

const materialsOf = (root: Object3D): Material[] => drawablesOf(root).flatMap(({ material }) => material);

export function texturesOf(root: Object3D): Set<Texture> {
  const properties: unknown[] = materialsOf(root).flatMap((material) => Object.values(material));
  return new Set(properties.filter((value) => value instanceof Texture));
}

/** Called before the textures are first uploaded. Several may share one picture. */
export async function shrinkTextures(root: Object3D): Promise<void> {
  const users = new Map<ImageBitmap, Texture[]>();
  for (const texture of texturesOf(root)) {
    const { image } = texture;
    if (image instanceof ImageBitmap) users.set(image, [...(users.get(image) ?? []), texture]);
  }
  await Promise.all([...users].map(([image, textures]) => shrinkImage(image, textures)));
}

async function shrinkImage(image: ImageBitmap, textures: readonly Texture[]): Promise<void> {
  const scale = MAX_TEXTURE_SIZE / Math.max(image.width, image.height);
  if (scale >= 1) return;
  try {
    const small = await createImageBitmap(image, {
      resizeWidth: Math.max(1, Math.round(image.width * scale)),
      resizeHeight: Math.max(1, Math.round(image.height * scale)),
      resizeQuality: 'high',
      // As the loader decodes, so that the pixels are otherwise the same.
      premultiplyAlpha: 'none',
      colorSpaceConversion: 'none',
    });
    for (const texture of textures) {
      texture.image = small;
      texture.needsUpdate = true;
    }
    image.close();
  } catch (error) {
    console.warn('[BLENDER] A texture keeps its full size:', error);
  }
}

/** The garbage collector doesn't see how large a bitmap is: a live preview would run the window out of memory. */
function disposeTexture(texture: Texture): void {
  texture.dispose();
  if (texture.image instanceof ImageBitmap) texture.image.close();
}

export function disposeObject(root: Object3D): void {
  for (const texture of texturesOf(root)) disposeTexture(texture);
  for (const material of materialsOf(root)) material.dispose();
  for (const drawable of drawablesOf(root)) {
    drawable.geometry.dispose();
    if (drawable instanceof SkinnedMesh) drawable.skeleton?.dispose();
  }
}
