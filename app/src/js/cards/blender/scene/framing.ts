/** Where a model stands, and from how far it fills the view. */
import { Box3, MathUtils, type Object3D, Vector3 } from 'three';

export const UP: Readonly<Vector3> = new Vector3(0, 1, 0);

/** The share of the view that a model may fill. */
const FILL = 0.85;
const MIN_RADIUS = 0.001;

export interface Bounds {
  box: Box3;
  center: Vector3;
  radius: number;
}

/** A model without geometry counts as a unit box: its own has no place and no size that a camera could go by. */
export function measureModel(model: Object3D): Bounds {
  model.updateMatrixWorld(true);
  const box = new Box3().setFromObject(model);
  const diagonal = () => box.min.distanceTo(box.max);
  if (box.isEmpty() || !Number.isFinite(diagonal())) {
    box.setFromCenterAndSize(new Vector3(), new Vector3(1, 1, 1));
  }
  return { box, center: box.getCenter(new Vector3()), radius: Math.max(diagonal() / 2, MIN_RADIUS) };
}

/** Three quarters, from slightly above. What is modelled faces +Z; a rig faces -Z. */
export function firstDirection(isAnimated: boolean): Vector3 {
  return new Vector3(0.55, 0.3, isAnimated ? -1 : 1).normalize();
}

/** The least distance along `direction` from which every corner of the box is in view. */
export function fitDistance(
  { box, center, radius }: Bounds,
  direction: Vector3,
  { fov, aspect }: { fov: number; aspect: number },
): number {
  const tanV = Math.tan(MathUtils.degToRad(fov / 2)) * FILL;
  const tanH = tanV * aspect;
  const right = new Vector3().crossVectors(UP, direction).normalize();
  const up = new Vector3().crossVectors(direction, right).normalize();
  let distance = radius / 2;
  for (const x of [box.min.x, box.max.x]) {
    for (const y of [box.min.y, box.max.y]) {
      for (const z of [box.min.z, box.max.z]) {
        const corner = new Vector3(x, y, z).sub(center);
        const needed = Math.max(Math.abs(corner.dot(up)) / tanV, Math.abs(corner.dot(right)) / tanH);
        distance = Math.max(distance, corner.dot(direction) + needed);
      }
    }
  }
  return distance;
}
