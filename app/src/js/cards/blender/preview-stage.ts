/** The box that a viewer draws in. Without a viewer it shows a message, a still of the last frame, or nothing. */
import { el } from '../../ui/dom.ts';

export function findStage(container: HTMLElement): HTMLElement {
  const stage = container.querySelector<HTMLElement>('.blender-preview-stage');
  if (!stage) throw new Error('A 3D preview has no stage');
  return stage;
}

export function fillStage(stage: HTMLElement, ...content: Node[]): void {
  stage.style.removeProperty('--still');
  stage.replaceChildren(...content);
}

export function setMessage(stage: HTMLElement, text: string): void {
  fillStage(stage, el('div', { class: 'blender-preview-message' }, text));
}

export function showStill(stage: HTMLElement, image: string): void {
  stage.style.setProperty('--still', `url("${image}")`);
}

export const showsStill = (stage: HTMLElement): boolean => stage.style.getPropertyValue('--still') !== '';
