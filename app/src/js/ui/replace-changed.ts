/**
 * Replaces children only when the new ones differ. Redrawing the same would take the focus, the hover and the scroll
 * position, and lose a click between its press and its release. Listeners don't count, so they belong on the parent.
 */
export function replaceChanged(parent: Element, children: readonly Node[]): void {
  const isSame =
    children.length === parent.childNodes.length &&
    children.every((child, index) => child.isEqualNode(parent.childNodes[index] ?? null));
  if (!isSame) parent.replaceChildren(...children);
}
