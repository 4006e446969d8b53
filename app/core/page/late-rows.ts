import { html, type Html } from './html.ts';

/** More than fit into a card. */
const atOnce = 20;
const waiting = new Map<string, () => Html>();

/** Tells lists apart by all that their rows show. */
function markOf(rows: readonly unknown[]): string {
  let mark = rows.length;
  const text = JSON.stringify(rows);
  for (let at = 0; at < text.length; at++) mark = (Math.imul(mark, 31) + text.charCodeAt(at)) | 0;
  return String(mark);
}

/**
 * The rows of a card that may hold hundreds: the first at once, the others as soon as the page has come to rest. `rows`
 * holds everything that a row shows, so that a card whose rows are the same can stay as it is.
 */
export function lateRows<Row>(rows: readonly Row[], draw: (row: Row) => Html): Html {
  const [first, later] = [rows.slice(0, atOnce), rows.slice(atOnce)];
  if (!later.length) return html`${first.map(draw)}`;
  const mark = markOf(later);
  waiting.set(mark, () => html`${later.map(draw)}`);
  return html`${first.map(draw)}<late-rows data-mark="${mark}"></late-rows>`;
}

class LateRows extends HTMLElement {
  connectedCallback(): void {
    requestIdleCallback(() => this.fill(), { timeout: 500 });
  }
  /** Draws them now; the card hears of it as `late-rows`. */
  fill(): void {
    const { parentElement, dataset } = this;
    const mark = dataset['mark'] ?? '';
    const rows = waiting.get(mark)?.();
    waiting.delete(mark);
    if (!parentElement || !rows) return;
    this.outerHTML = rows.text;
    parentElement.dispatchEvent(new Event('late-rows', { bubbles: true }));
  }
}
customElements.define('late-rows', LateRows);

/** Draws at once what is still to come in a place, for whoever looks at its end. */
export function fillRows(place: ParentNode): void {
  for (const rows of place.querySelectorAll<LateRows>('late-rows')) rows.fill();
}
