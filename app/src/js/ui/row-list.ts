import { KeyedElements, placeChildren } from './keyed-elements.ts';

export interface Row {
  key: string;
  /** Plain data: all that `draw` depends on. */
  shows: unknown;
  draw(): HTMLElement;
}

/** A card whose rows stay while they show the same: a sync that ends in the middle of a click would swallow it. */
export class RowList {
  private readonly drawn = new KeyedElements<Row>((row) => row.draw());

  constructor(readonly container: HTMLElement) {}

  /** An element among the rows is a form that draws itself. */
  show(entries: readonly (Row | HTMLElement)[]): void {
    const rows = entries.flatMap((entry) =>
      entry instanceof HTMLElement ? [] : [[entry.key, entry] as const],
    );
    const elements = this.drawn.elementsFor(rows);
    placeChildren(
      this.container,
      entries.flatMap((entry) => (entry instanceof HTMLElement ? entry : elements.splice(0, 1))),
    );
  }
}
