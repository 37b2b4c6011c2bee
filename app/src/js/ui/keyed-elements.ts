/** The elements of a list that is drawn often: one stays as it is while it would show the same. */
export class KeyedElements<View> {
  private drawn = new Map<string, { shows: string; element: HTMLElement }>();

  constructor(private readonly draw: (view: View) => HTMLElement) {}

  /** Views are plain data. An element that no view asks for is forgotten. */
  elementsFor(views: readonly (readonly [key: string, view: View])[]): HTMLElement[] {
    const drawn = new Map<string, { shows: string; element: HTMLElement }>();
    for (const [key, view] of views) {
      const shows = JSON.stringify(view);
      const before = this.drawn.get(key);
      drawn.set(key, before?.shows === shows ? before : { shows, element: this.draw(view) });
    }
    this.drawn = drawn;
    return Array.from(drawn.values(), ({ element }) => element);
  }
}

/** Makes these the parent's children and moves only what stands elsewhere: a move takes the focus away. */
export function placeChildren(parent: HTMLElement, children: readonly HTMLElement[]): void {
  const wanted = new Set<Element>(children);
  for (const child of [...parent.children]) if (!wanted.has(child)) child.remove();
  children.forEach((child, index) => {
    const standing = parent.children[index];
    if (standing !== child) parent.insertBefore(child, standing ?? null);
  });
}
