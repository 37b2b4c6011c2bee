/**
 * So long every wait of a test lasts, so that it fails only for what never comes. A busy machine without a graphics card
 * needs half a minute for a 3D model.
 */
export const PATIENCE_MS = 90_000;
