/*
 * Draws a play button, a scrubber and a time label into a container. It keeps no playback state of
 * its own: clicks and seeks go out through the callbacks, and the owner reports back through
 * `update`.
 */
import { el, setText } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';

export interface AnimationActions {
  onToggle(): void;
  onSeek(seconds: number): void;
}

/** The play bar below an animated model. */
export class AnimationControls {
  private readonly bar: HTMLElement;
  private readonly button: HTMLButtonElement;
  private readonly scrubber: HTMLInputElement;
  private readonly time = el('span', { class: 'blender-preview-time' });
  /**
   * Null until the first `update`, so that call draws the icon whether playing or not.
   */
  private shownPlaying: boolean | null = null;

  constructor(container: HTMLElement, { onToggle, onSeek }: AnimationActions) {
    this.button = el('button', { class: 'icon-btn', type: 'button', on: { click: () => onToggle() } });
    this.scrubber = el('input', {
      class: 'blender-preview-scrubber',
      attrs: { type: 'range', min: 0, step: 0.01, value: 0, 'aria-label': 'Animation time' },
      on: { input: ({ currentTarget }) => onSeek(currentTarget.valueAsNumber) },
    });
    this.bar = el('div', { class: 'blender-preview-controls' }, this.button, this.scrubber, this.time);
    container.append(this.bar);
  }

  update(time: number, duration: number, playing: boolean): void {
    const { scrubber, button } = this;
    // Set before the value, because a range input clamps its value to the current maximum.
    scrubber.max = String(duration);
    scrubber.value = String(time);
    // At 5 of 20 seconds this is 25%; a duration of zero gives 0% instead of a division by zero.
    scrubber.style.setProperty('--played', `${duration > 0 ? (time / duration) * 100 : 0}%`);
    const label = `${time.toFixed(1)} / ${duration.toFixed(1)}s`;
    setText(this.time, label);
    // An icon that is replaced between press and release would swallow the click.
    if (playing === this.shownPlaying) return;
    this.shownPlaying = playing;
    button.ariaLabel = playing ? 'Pause animation' : 'Play animation';
    button.replaceChildren(icon(playing ? 'pause' : 'play', { size: 14, solid: true }));
  }

  remove(): void {
    this.bar.remove();
  }
}
