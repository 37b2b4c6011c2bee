/** Keeps scrolling boxes at their end while they grow, with one write for each box and frame. */

const pending = new Set<Element>();

export function pinToEnd(box: Element): void {
  if (pending.size === 0) {
    requestAnimationFrame(() => {
      const boxes = [...pending];
      pending.clear();
      for (const each of boxes) each.scrollTop = each.scrollHeight;
    });
  }
  pending.add(box);
}
