/** Shows one model after another in a preview's stage, from its start until it is disposed. It is never used again. */
import type { AnimationClip } from 'three';
import { scrollChatMessagesToEnd } from '../../ui/chat-scroll.ts';
import { elementLifetime } from '../../ui/element-lifetime.ts';
import { prefersReducedMotion } from '../../ui/reduced-motion.ts';
import { AnimationControls } from './animation-controls.ts';
import { fillStage, findStage, setMessage, showStill, showsStill } from './preview-stage.ts';
import type { ModelScene } from './scene/model-scene.ts';
import type { ViewerLibrary } from './scene/viewer-bundle.ts';
import { loadViewerLibrary } from './viewer-library.ts';

/** The longest step of a motion, so that it doesn't jump after the loop has rested. */
const MAX_STEP_SECONDS = 0.1;
/** Between frames in which a model only moves by itself: a laptop draws up to four of them. */
const MIN_STEP_SECONDS = 0.03;
/** For a stage that has no size yet. */
const DEFAULT_SIZE = { width: 480, height: 260 } as const;

const TURN_STEP = Math.PI / 12;
const TURN_BY_KEY: ReadonlyMap<string, readonly [around: number, over: number]> = new Map([
  ['ArrowLeft', [TURN_STEP, 0]],
  ['ArrowRight', [-TURN_STEP, 0]],
  ['ArrowUp', [0, TURN_STEP]],
  ['ArrowDown', [0, -TURN_STEP]],
]);

export interface ViewerOwner {
  previewUrl(path: string): string;
  /** The viewer can't go on: its container has left the page, or its context is lost. */
  closeViewer(viewer: PreviewViewer): void;
}

export class PreviewViewer {
  /** Whether any part of the stage is visible. */
  onScreen = true;
  private readonly stage: HTMLElement;
  private readonly lifetime = new AbortController();
  private library: ViewerLibrary | null = null;
  private scene: ModelScene | null = null;
  private loading = false;
  private pendingPath: string | null = null;
  private contextLost = false;
  /** The stage says why there is no model. */
  private hasFailed = false;
  private frameRequest: number | null = null;
  private lastFrameAt = 0;
  private animationControls: AnimationControls | null = null;
  private playing = false;
  private animationTime = 0;
  private duration = 0;

  constructor(
    readonly container: HTMLElement,
    private readonly owner: ViewerOwner,
  ) {
    this.stage = findStage(container);
  }

  private get disposed(): boolean {
    return this.lifetime.signal.aborted;
  }

  private get movesByItself(): boolean {
    return !prefersReducedMotion() && this.library?.drawsInSoftware === false;
  }

  async start(): Promise<void> {
    const { container, stage } = this;
    elementLifetime(container).addEventListener('abort', () => this.owner.closeViewer(this), {
      signal: this.lifetime.signal,
    });
    this.watchVisibility();
    if (!showsStill(stage)) setMessage(stage, 'Loading model…');
    try {
      this.library = await loadViewerLibrary();
    } catch (error) {
      console.warn('[BLENDER] No 3D viewer:', error);
      this.fail('3D viewer unavailable (could not load three.js).');
      return;
    }
    if (!this.disposed) await this.load(container.dataset.path ?? '');
  }

  /** Of the paths that are asked for during a load, only the newest follows it. */
  async load(path: string): Promise<void> {
    this.container.dataset.path = path;
    if (!this.library || this.disposed) return;
    if (this.loading) {
      this.pendingPath = path;
      return;
    }
    this.loading = true;
    try {
      await this.loadAndShow(this.library, path);
    } catch (error) {
      console.warn('[BLENDER] Could not show a model:', error);
      if (!this.scene) this.fail('Preview no longer available.');
    }
    this.loading = false;
    const next = this.pendingPath;
    this.pendingPath = null;
    if (next !== null && next !== path && !this.disposed) await this.load(next);
  }

  /** For a file that couldn't be had for a while. A model on show stays. */
  retry(): void {
    if (this.hasFailed && !this.scene) void this.load(this.container.dataset.path ?? '');
  }

  private async loadAndShow(library: ViewerLibrary, path: string): Promise<void> {
    const { scene: model, animations } = await library.loadModel(this.owner.previewUrl(path));
    if (!model) throw new Error('The file holds no scene');
    if (!this.disposed) await library.shrinkTextures(model);
    const scene = this.disposed ? null : (this.scene ?? this.setup(library));
    if (!scene) {
      library.disposeObject(model);
      return;
    }
    scene.showModel(model, animations);
    this.showAnimation(animations);
  }

  /** Null on a machine without WebGL. */
  private setup(library: ViewerLibrary): ModelScene | null {
    try {
      this.scene = new library.ModelScene({
        turns: this.movesByItself,
        onChange: () => this.requestFrame(),
      });
    } catch (error) {
      console.warn('[BLENDER] No 3D viewer:', error);
      this.fail('3D viewer unavailable');
      return null;
    }
    const { scene, stage } = this;
    const { signal } = this.lifetime;
    fillStage(stage, scene.canvas);
    this.resize();
    const sizes = new ResizeObserver(() => {
      this.resize();
      // A new size wipes the canvas, and this frame's drawing is over.
      if (this.onScreen) scene.drawFrame(0);
    });
    sizes.observe(stage);
    signal.addEventListener('abort', () => sizes.disconnect());
    scene.canvas.addEventListener('webglcontextlost', this.onContextLost, { signal });
    stage.addEventListener('keydown', this.onKeyDown, { signal });
    this.setOnScreen(this.onScreen);
    return scene;
  }

  private fail(text: string): void {
    if (this.disposed) return;
    this.hasFailed = true;
    setMessage(this.stage, text);
  }

  private resize(): void {
    const { clientWidth, clientHeight } = this.stage;
    this.scene?.resize(clientWidth || DEFAULT_SIZE.width, clientHeight || DEFAULT_SIZE.height);
  }

  /** A lost context never draws again. */
  private readonly onContextLost = (): void => {
    this.contextLost = true;
    this.owner.closeViewer(this);
  };

  private readonly onKeyDown = (event: KeyboardEvent): void => {
    const turn = TURN_BY_KEY.get(event.key);
    if (!turn) return;
    event.preventDefault();
    this.scene?.turn(...turn);
  };

  // ---- the frames: one for each change that is seen, so a model at rest costs nothing

  private watchVisibility(): void {
    const visibility = new IntersectionObserver((entries) => {
      if (!this.disposed) this.setOnScreen(entries.at(-1)?.isIntersecting ?? true);
    });
    visibility.observe(this.stage);
    this.lifetime.signal.addEventListener('abort', () => visibility.disconnect());
  }

  resume(): void {
    if (!this.disposed) this.setOnScreen(true);
  }

  private setOnScreen(onScreen: boolean): void {
    this.onScreen = onScreen;
    if (onScreen) {
      this.requestFrame();
    } else if (this.frameRequest !== null) {
      cancelAnimationFrame(this.frameRequest);
      this.frameRequest = null;
    }
  }

  private requestFrame(): void {
    if (this.onScreen && this.scene) this.frameRequest ??= requestAnimationFrame(this.frame);
  }

  private readonly frame = (now: number): void => {
    this.frameRequest = null;
    const seconds = Math.min((now - this.lastFrameAt) / 1000, MAX_STEP_SECONDS);
    if (this.scene?.isUpToDate && seconds < MIN_STEP_SECONDS) {
      this.requestFrame();
      return;
    }
    this.lastFrameAt = now;
    this.advanceAnimation(seconds);
    this.scene?.drawFrame(seconds);
  };

  // ---- animation

  /** From one animated model to the next, the time and the choice of play or pause stay. */
  private showAnimation(clips: readonly AnimationClip[]): void {
    if (clips.length === 0) {
      this.animationControls?.remove();
      this.animationControls = null;
      return;
    }
    if (!this.animationControls) {
      this.playing = this.movesByItself;
      this.animationTime = 0;
      this.animationControls = new AnimationControls(this.container, {
        onToggle: () => {
          this.playing = !this.playing;
          this.seek(this.animationTime);
        },
        onSeek: (seconds) => this.seek(seconds),
      });
      // The bar makes the preview higher.
      scrollChatMessagesToEnd();
    }
    this.duration = clips.reduce((longest, { duration }) => Math.max(longest, duration), 0);
    this.seek(Math.min(this.animationTime, this.duration));
  }

  private advanceAnimation(seconds: number): void {
    if (!this.animationControls || !this.playing || !(this.duration > 0)) return;
    this.seek((this.animationTime + seconds) % this.duration);
  }

  private seek(seconds: number): void {
    this.animationTime = seconds;
    this.scene?.pose(seconds);
    this.animationControls?.update(seconds, this.duration, this.playing);
  }

  // ---- the end

  /** Empty when there is no picture, or nobody to see it. */
  private snapshot(): string {
    if (!this.scene || !this.container.isConnected || this.contextLost) return '';
    try {
      return this.scene.toImage();
    } catch (error) {
      console.warn('[BLENDER] A preview leaves no still:', error);
      return '';
    }
  }

  dispose(): void {
    if (this.disposed) return;
    const { container, stage, contextLost } = this;
    this.lifetime.abort();
    const still = this.snapshot();
    this.setOnScreen(false);
    this.animationControls?.remove();
    this.scene?.dispose({ contextLost });
    if (!this.scene && this.hasFailed) return;
    this.scene = null;
    stage.replaceChildren();
    if (still) showStill(stage, still);
    // The viewer's place was taken before it had drawn, or its context is lost.
    else if (container.isConnected && !showsStill(stage))
      setMessage(stage, 'Click to reload the 3D preview.');
  }
}
