/** The rows of a long list that stand in the page. */
export interface DrawnRows {
  /**
   * Draws the rows from `from` up to `to`. Those that stand there with the same text stay, since laying out a new one is
   * dear; with `keep` they are not even written again.
   */
  draw(from: number, to: number, write: (index: number) => string, keep: boolean): void;
  /** The height of the rows that are not drawn, before and after. */
  space(before: number, after: number): void;
}

interface Drawn {
  text: string;
  element: Element;
}

/** `space` is the HTML of an element that takes up room where no row is drawn. */
export function makeDrawnRows(body: HTMLElement, space: string): DrawnRows {
  const drawn = new Map<number, Drawn>();
  const holder = document.createElement('template');
  body.innerHTML = space + space;
  const [top, bottom] = body.children as unknown as [HTMLElement, HTMLElement];

  /** Puts new rows in, a run of neighbours at a time. */
  function insert(texts: Map<number, string>): void {
    holder.innerHTML = [...texts.values()].join('');
    for (const [index, text] of texts) {
      const element = holder.content.firstElementChild as Element;
      const next = drawn.get(index);
      (drawn.get(index - 1)?.element ?? top).after(element);
      next?.element.remove();
      drawn.set(index, { text, element });
    }
  }
  return {
    draw(from, to, write, keep) {
      for (const [index, { element }] of drawn) {
        if (index >= from && index < to) continue;
        element.remove();
        drawn.delete(index);
      }
      const texts = new Map<number, string>();
      for (let index = from; index < to; index++) {
        const known = drawn.get(index);
        if (known && keep) continue;
        const text = write(index);
        if (known?.text !== text) texts.set(index, text);
      }
      if (texts.size) insert(texts);
    },
    space(before, after) {
      top.style.height = `${before}px`;
      bottom.style.height = `${after}px`;
    },
  };
}
