import { html, type Html } from './html.ts';

/** What a card of the usual height shows. */
const usual = 7;
/** Drawn beyond the last row in view, so that a scroll finds them there. */
const ahead = 12;
/** More lists than any page has: those that are older never came into one. */
const mostWaiting = 24;

interface Later {
  mark: string;
  count: number;
  draw(from: number, to: number): Html;
}
/** By all that their rows show, so that the same rows get the same mark; the latest last. */
const waiting = new Map<string, Later>();
let lists = 0;

function putAside<Row>(rows: readonly Row[], draw: (row: Row) => Html): Later {
  const shown = JSON.stringify(rows);
  const mark = waiting.get(shown)?.mark ?? String(++lists);
  const later: Later = { mark, count: rows.length, draw: (from, to) => html`${rows.slice(from, to).map(draw)}` };
  waiting.delete(shown);
  waiting.set(shown, later);
  if (waiting.size > mostWaiting) waiting.delete(waiting.keys().next().value ?? '');
  return later;
}

/**
 * The rows of a card that may hold hundreds: the first at once, the others when they come into view. `rows` holds
 * everything that a row shows, so that a card whose rows are the same can stay as it is.
 */
export function lateRows<Row>(rows: readonly Row[], draw: (row: Row) => Html, atOnce: number = usual): Html {
  if (rows.length <= atOnce) return html`${rows.map(draw)}`;
  const { mark, count } = putAside(rows.slice(atOnce), draw);
  return html`${rows.slice(0, atOnce).map(draw)}<late-rows data-mark="${mark}" style="--count:${count}"></late-rows>`;
}

/** The same for the rows of a table with so many columns: what stands for those to come is a row as well. */
export function lateTableRows<Row>(rows: readonly Row[], columns: number, draw: (row: Row) => Html, atOnce: number): Html {
  if (rows.length <= atOnce) return html`${rows.map(draw)}`;
  const { mark, count } = putAside(rows.slice(atOnce), draw);
  return html`${rows.slice(0, atOnce).map(draw)}<tr class="to-come"><td colspan="${columns}"><late-rows data-mark="${mark}" style="--count:${count}"></late-rows></td></tr>`;
}

const watch = new IntersectionObserver((seen) => {
  for (const { target, isIntersecting, intersectionRect } of seen) {
    const rows = target as LateRows;
    if (isIntersecting) rows.draw(rows.countAbove(intersectionRect.bottom) + ahead);
  }
});

/** Stands for the rows that are not drawn, and is as tall as they will be. */
class LateRows extends HTMLElement {
  #later: Later | undefined;
  #drawn = 0;

  connectedCallback(): void {
    this.#later ??= [...waiting.values()].find(({ mark }) => mark === this.dataset['mark']);
    watch.observe(this);
  }
  disconnectedCallback(): void {
    watch.unobserve(this);
  }

  /** How many of its rows begin above this line of the window. */
  countAbove(line: number): number {
    const { top, height } = this.getBoundingClientRect();
    const left = (this.#later?.count ?? 0) - this.#drawn;
    return height ? Math.max(0, Math.ceil(((line - top) / height) * left)) : 0;
  }

  /** Draws the next rows; the card hears of it as `late-rows`. */
  draw(count: number): void {
    const place = this.closest('tr.to-come') ?? this;
    const { parentElement } = place;
    if (!parentElement || !this.#later || !count) return;
    const end = Math.min(this.#later.count, this.#drawn + count);
    place.insertAdjacentHTML('beforebegin', this.#later.draw(this.#drawn, end).text);
    this.#drawn = end;
    this.style.setProperty('--count', String(this.#later.count - end));
    // What is left may be in view too, which only a fresh look tells.
    watch.unobserve(this);
    if (end < this.#later.count) watch.observe(this);
    else place.remove();
    parentElement.dispatchEvent(new Event('late-rows', { bubbles: true }));
  }
}
customElements.define('late-rows', LateRows);

/** Draws the rows in view of cards that were just written, which by themselves would come a frame after their card. */
export function drawRowsInView(place: ParentNode): void {
  const lists = [...place.querySelectorAll<LateRows>('late-rows:not(details:not([open]) *)')];
  const lineOf = (rows: Element): number => Math.min(rows.closest('.card')?.getBoundingClientRect().bottom ?? Infinity, innerHeight);
  const counts = lists.map((rows) => rows.countAbove(lineOf(rows)));
  for (const [at, rows] of lists.entries()) rows.draw(counts[at] ?? 0);
}

addEventListener('beforeprint', () => fillRows(document));

/** Draws at once what is still to come in a place, for whoever needs all of its rows. */
export function fillRows(place: ParentNode): void {
  for (const rows of place.querySelectorAll<LateRows>('late-rows')) rows.draw(Infinity);
}
