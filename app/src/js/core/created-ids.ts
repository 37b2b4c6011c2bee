/** Elements that code makes, gives an id and finds again. Those of the markup stand in `element-ids.ts`. */
export type CreatedId = 'blender-live-preview' | 'composer-tooltip' | 'queue-indicator' | 'toasts';
