const MIN_HEIGHT_PX = 24;
const MAX_HEIGHT_PX = 200;

const widths = new WeakMap<Element, number>();

/** A sidebar, a window or a dock that changes the width wraps the lines anew. Made on first use: plain rules import this too. */
let widthObserver: ResizeObserver | undefined;

const createWidthObserver = () =>
  new ResizeObserver((entries) => {
    for (const { target, contentRect } of entries) {
      if (!(target instanceof HTMLTextAreaElement) || widths.get(target) === contentRect.width) continue;
      widths.set(target, contentRect.width);
      // An observer that changes what it observes counts as an error.
      requestAnimationFrame(() => fitHeight(target));
    }
  });

/** Makes a text input as high as its content, within limits; beyond them it scrolls. From then on it stays so. */
export function autoResizeTextarea(textarea: HTMLTextAreaElement): void {
  fitHeight(textarea);
  widthObserver ??= createWidthObserver();
  widthObserver.observe(textarea);
}

function fitHeight(textarea: HTMLTextAreaElement): void {
  textarea.style.height = 'auto';
  const contentHeight = textarea.scrollHeight;
  textarea.style.height = `${Math.min(Math.max(contentHeight, MIN_HEIGHT_PX), MAX_HEIGHT_PX)}px`;
  textarea.style.overflowY = contentHeight > MAX_HEIGHT_PX ? 'auto' : 'hidden';
}
