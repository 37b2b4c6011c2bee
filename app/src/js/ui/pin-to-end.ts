/** Keeps scrolling boxes at their end while they grow, with one write for each box and frame. */

const pending = new Set<Element>();

export function pinToEnd(box: Element): void {
  if (pending.size === 0) {
    requestAnimationFrame(() => {
      const boxes = [...pending];
      pending.clear();
      // A box in a closed fold has no height yet; measuring it would lay out what nobody sees.
      const shown = boxes.filter((each) => each.checkVisibility({ contentVisibilityAuto: true }));
      for (const each of shown) each.scrollTop = each.scrollHeight;
    });
  }
  pending.add(box);
}
