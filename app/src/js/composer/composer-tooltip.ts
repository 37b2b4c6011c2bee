/** The one tooltip of every element that carries `data-composer-tip`. */
import { closestToTarget, el, findById } from '../ui/dom.ts';
import { placeTooltip, type TooltipAnchor } from './tooltip-placement.ts';

const OPEN_DELAY_MS = 600;
/** For this long after a tip has closed, the next one opens at once. */
const WARM_WINDOW_MS = 400;
const LONGEST_NARROW_TEXT = 48;

function anchorOf(element: HTMLElement): TooltipAnchor {
  const { composerTipSide, composerTipGap = '' } = element.dataset;
  const gap = Number.parseFloat(composerTipGap);
  const defaultGap = element.id === 'composer-model-trigger' ? 6 : 4;
  return {
    element: element.getBoundingClientRect(),
    menu: (element.closest('.composer-dropdown-menu') ?? element).getBoundingClientRect(),
    side: composerTipSide || (element.closest('.composer-model-row') ? 'left' : 'top'),
    gap: Number.isFinite(gap) ? gap : defaultGap,
  };
}

function show(tooltip: HTMLElement, element: HTMLElement): void {
  const text = element.dataset.composerTip;
  if (!text || !element.checkVisibility() || element.ariaExpanded === 'true') return;
  const anchor = anchorOf(element);
  tooltip.textContent = text;
  tooltip.classList.toggle('is-wide', text.length > LONGEST_NARROW_TEXT);
  tooltip.dataset.side = anchor.side;
  tooltip.hidden = false;
  const view = { width: window.innerWidth, height: window.innerHeight };
  const { left, top } = placeTooltip(anchor, tooltip.getBoundingClientRect(), view);
  tooltip.style.left = `${left}px`;
  tooltip.style.top = `${top}px`;
  tooltip.classList.add('is-visible');
}

export function initComposerTooltips(): void {
  if (findById('composer-tooltip')) return;
  const tooltip = el('div', {
    id: 'composer-tooltip',
    class: 'tooltip composer-tooltip',
    hidden: true,
    attrs: { role: 'tooltip' },
  });
  document.body.append(tooltip);

  let current: HTMLElement | null = null;
  let openTimer: ReturnType<typeof setTimeout> | undefined;
  let lastHiddenAt = 0;

  function hide(): void {
    clearTimeout(openTimer);
    current = null;
    if (tooltip.hidden) return;
    lastHiddenAt = Date.now();
    tooltip.hidden = true;
    tooltip.classList.remove('is-visible');
  }

  document.addEventListener('pointerover', (event) => {
    const element = closestToTarget(event, '[data-composer-tip]');
    if (element === current) return;
    hide();
    if (!element) return;
    current = element;
    const isWarm = Date.now() - lastHiddenAt < WARM_WINDOW_MS;
    openTimer = setTimeout(() => show(tooltip, element), isWarm ? 0 : OPEN_DELAY_MS);
  });
  for (const type of ['pointerdown', 'keydown']) window.addEventListener(type, hide, { capture: true });
  // A running chat scrolls by itself all the time, which moves nothing in the composer.
  window.addEventListener(
    'scroll',
    ({ target }) => {
      if (target instanceof Node && target.contains(current)) hide();
    },
    { capture: true, passive: true },
  );
  window.addEventListener('blur', hide);
}
