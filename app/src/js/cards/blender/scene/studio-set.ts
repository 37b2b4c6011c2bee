/** What stands around a model: a floor that fades out, a warm key light with a short shadow, a cool light from behind. */
import { DirectionalLight, Group, Mesh, PlaneGeometry, ShaderMaterial, ShadowMaterial, Vector3 } from 'three';
import { type Bounds, UP } from './framing.ts';

const FLOOR_VERTEX_SHADER = `
varying vec3 place;

void main() {
  place = (modelMatrix * vec4(position, 1.0)).xyz;
  gl_Position = projectionMatrix * viewMatrix * vec4(place, 1.0);
}`;

/** Grid lines of one pixel at any distance, and a pool of light. */
const FLOOR_FRAGMENT_SHADER = `
uniform vec3 center;
uniform float cell;
uniform float fadeRadius;
varying vec3 place;

void main() {
  float away = length(place.xz - center.xz) / fadeRadius;
  vec2 cells = place.xz / cell;
  vec2 pixelsToLine = abs(fract(cells - 0.5) - 0.5) / fwidth(cells);
  float line = 1.0 - min(min(pixelsToLine.x, pixelsToLine.y), 1.0);
  float grid = 0.16 * line * (1.0 - smoothstep(0.15, 1.0, away));
  float pool = 0.10 * (1.0 - smoothstep(0.0, 0.6, away));
  gl_FragColor = vec4(vec3(0.85), grid + pool);
}`;

export class StudioSet extends Group {
  private readonly keyLight = new DirectionalLight(0xfff4e8, 2.6);
  private readonly rimLight = new DirectionalLight(0xcfe0ff, 1.4);
  private readonly grid = { center: { value: new Vector3() }, cell: { value: 1 }, fadeRadius: { value: 10 } };
  private readonly floor: Mesh;
  private readonly shadowCatcher: Mesh;

  constructor() {
    super();
    const { keyLight, rimLight } = this;
    keyLight.castShadow = true;
    keyLight.shadow.mapSize.set(1024, 1024);
    keyLight.shadow.bias = -0.0005;
    keyLight.shadow.normalBias = 0.02;

    const square = new PlaneGeometry(1, 1).rotateX(-Math.PI / 2);
    const paint = new ShaderMaterial({
      uniforms: this.grid,
      vertexShader: FLOOR_VERTEX_SHADER,
      fragmentShader: FLOOR_FRAGMENT_SHADER,
      transparent: true,
      depthWrite: false,
    });
    this.floor = new Mesh(square, paint);
    // Floor and shadow are transparent and all but at one distance; the shadow lies on the floor from every side.
    this.floor.renderOrder = -2;
    this.shadowCatcher = new Mesh(square, new ShadowMaterial({ opacity: 0.45 }));
    this.shadowCatcher.renderOrder = -1;
    this.shadowCatcher.receiveShadow = true;
    this.add(keyLight, keyLight.target, rimLight, rimLight.target, this.floor, this.shadowCatcher);
  }

  /** Everything is measured in the model's radius, so a ring and a castle are lit alike. */
  placeStage({ box, center, radius }: Bounds, direction: Vector3): void {
    const { floor, shadowCatcher, grid, keyLight, rimLight } = this;
    floor.position.set(center.x, box.min.y, center.z);
    floor.scale.set(6 * radius, 1, 6 * radius);
    shadowCatcher.position.copy(floor.position).addScaledVector(UP, 0.001 * radius);
    shadowCatcher.scale.copy(floor.scale);
    grid.center.value.copy(floor.position);
    grid.fadeRadius.value = 3 * radius;
    grid.cell.value = 2 ** Math.round(Math.log2(Math.max(0.6 * radius, 0.001)));

    const side = new Vector3().crossVectors(UP, direction).normalize();
    const flat = new Vector3(direction.x, 0, direction.z).normalize();
    const place = (light: DirectionalLight, toward: number, aside: number, above: number) => {
      light.target.position.copy(center);
      light.position
        .copy(center)
        .addScaledVector(flat, toward * radius)
        .addScaledVector(side, aside * radius)
        .addScaledVector(UP, above * radius);
    };
    place(keyLight, 1.4, 0.9, 3.5);
    place(rimLight, -2.5, 0, 1.5);

    const reach = 1.8 * radius;
    const { camera } = keyLight.shadow;
    Object.assign(camera, { left: -reach, right: reach, bottom: -reach, top: reach });
    camera.near = 0.1 * radius;
    camera.far = 8 * radius;
    camera.updateProjectionMatrix();
  }

  /** The shadow's map, which no material names. */
  dispose(): void {
    this.keyLight.dispose();
  }
}
