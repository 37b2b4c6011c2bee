/** All that needs the 3D library. The page loads it for its first preview, and imports nothing but types from here. */
import { GLTFLoader } from 'three/addons/loaders/GLTFLoader.js';
import { disposeObject, shrinkTextures } from './model-resources.ts';
import { ModelScene } from './model-scene.ts';
import { drawsInSoftware } from './software-drawing.ts';

const loadModel = (url: string) => new GLTFLoader().loadAsync(url);

export const library = {
  ModelScene,
  loadModel,
  shrinkTextures,
  disposeObject,
  drawsInSoftware: drawsInSoftware(),
};

export type ViewerLibrary = typeof library;

declare global {
  var quorvexViewerLibrary: ViewerLibrary | undefined;
}

globalThis.quorvexViewerLibrary = library;
