import {
  AnimationClip,
  BoxGeometry,
  Group,
  Mesh,
  MeshStandardMaterial,
  NumberKeyframeTrack,
  PerspectiveCamera,
  Texture,
  Vector3,
} from 'three';
import { expect, test } from 'vitest';
import { firstDirection, fitDistance, measureModel } from './framing.ts';
import { disposeObject, shrinkTextures } from './model-resources.ts';
import { ModelScene } from './model-scene.ts';

test.each([
  ['a tower', new Mesh(new BoxGeometry(1, 40, 1)).translateX(100)],
  ['a bridge', new Mesh(new BoxGeometry(300, 1, 2))],
  ['an empty scene', new Group()],
])('%s fills the view up to its margin', (_, model) => {
  const bounds = measureModel(model);
  const direction = firstDirection(false);
  const camera = new PerspectiveCamera(40, 2.8);
  camera.position.copy(bounds.center).addScaledVector(direction, fitDistance(bounds, direction, camera));
  camera.lookAt(bounds.center);
  camera.updateMatrixWorld();
  const { min, max } = bounds.box;
  const reaches = Array.from({ length: 8 }, (_, corner) => {
    const pick = (bit: number) => (corner & bit ? max : min);
    const { x, y } = new Vector3(pick(1).x, pick(2).y, pick(4).z).project(camera);
    return Math.max(Math.abs(x), Math.abs(y));
  });
  expect(Math.max(...reaches)).toBeCloseTo(0.85);
});

test('a large picture is shrunk once for all its textures, and every bitmap is closed with the model', async () => {
  const large = await createImageBitmap(new ImageData(4096, 1));
  const small = await createImageBitmap(new ImageData(64, 64));
  const [map, normalMap, aoMap] = [new Texture(large), new Texture(large), new Texture(small)];
  const materials = [new MeshStandardMaterial({ map }), new MeshStandardMaterial({ normalMap, aoMap })];
  const model = new Group().add(new Mesh(new BoxGeometry(), materials));
  await shrinkTextures(model);
  expect([map.image.width, map.image.height]).toEqual([1024, 1]);
  expect(normalMap.image).toBe(map.image);
  expect(aoMap.image).toBe(small);
  // A closed bitmap has no width.
  expect(large.width).toBe(0);
  disposeObject(model);
  expect([map.image.width, small.width]).toEqual([0, 0]);
});

test('a model turns until somebody takes hold of it, and rests then', () => {
  let isUpToDate = true;
  const scene = new ModelScene({
    turns: true,
    onChange: () => {
      isUpToDate = false;
    },
  });
  // Software draws slowly.
  Reflect.get(scene, 'renderer').render = () => {};
  const framesUntilRest = () => {
    let frames = 0;
    do {
      isUpToDate = true;
      scene.drawFrame(1 / 60);
      frames += 1;
    } while (!isUpToDate && frames < 10_000);
    return frames;
  };
  scene.showModel(new Mesh(new BoxGeometry()), []);
  expect(framesUntilRest()).toBe(10_000);
  isUpToDate = true;
  scene.turn(1, 0);
  expect(isUpToDate).toBe(false);
  expect(framesUntilRest()).toBeLessThan(300);
  expect(scene.canvas.dispatchEvent(new WheelEvent('wheel', { cancelable: true }))).toBe(true);
  scene.dispose({ contextLost: false });
});

test('at its end an animation shows its last pose, and a shorter clip repeats', () => {
  const scene = new ModelScene({ turns: false, onChange: () => {} });
  const [door, lamp] = [new Mesh(new BoxGeometry()), new Mesh(new BoxGeometry())];
  const rise = (name: string, seconds: number) =>
    new AnimationClip(name, -1, [new NumberKeyframeTrack(`${name}.position[y]`, [0, seconds], [0, seconds])]);
  door.name = 'door';
  lamp.name = 'lamp';
  scene.showModel(new Group().add(door, lamp), [rise('door', 2), rise('lamp', 1.5)]);
  scene.pose(2);
  expect([door.position.y, lamp.position.y]).toEqual([expect.closeTo(2), expect.closeTo(0.5)]);
  scene.dispose({ contextLost: false });
});
