import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { steady } from '#core/page/kit/marks.ts';
import { drawRowsInView } from '#core/page/late-rows.ts';
import { isPages, type LayoutEntry, type LayoutPage } from '../../shared/layout.ts';
import { lookAt } from '../around/look-at.ts';
import { openRecord, type PageState } from '../page-state.ts';

/** The cards of each page; null when the record has a single one. A card shows on its own page alone. */
export function _edSplitPages(
  layout: readonly LayoutEntry[],
  cards: readonly LayoutEntry[],
): { page: LayoutPage; cards: LayoutEntry[] }[] | null {
  const pages = layout.find(isPages)?.pages ?? [];
  if (pages.length < 2) return null;
  const known = new Set(pages.map(({ id }) => id));
  const home = ({ page }: LayoutEntry): string => (page && known.has(page) ? page : (pages[0]?.id ?? ''));
  return pages.map((page) => ({ page, cards: cards.filter((card) => home(card) === page.id) }));
}

function tab({ id, label }: LayoutPage, active: boolean): Html {
  const own = {
    type: 'button',
    role: 'tab',
    class: active ? 'ed-page-tab ed-tab-on' : 'ed-page-tab',
    'data-page': id,
    'aria-selected': String(active),
    tabindex: active ? 0 : -1,
    onclick: call('_edShowPage', id),
  };
  return html`<button${attributes(own)}>${steady(label || 'Page')}</button>`;
}

/** The tabs of the layout's pages, and after them those of what lives around the record. */
export function _edPageTabStrip(pages: readonly LayoutPage[], activeId: string, around: Html[] = []): Html {
  return html`<div class="ed-tabs" role="tablist" aria-label="Pages">${pages.map((page) => tab(page, page.id === activeId))}${around}</div>`;
}

/** Marks the cards that hold more than they show. */
function markClipped(root: ParentNode): void {
  const bodies = [...root.querySelectorAll<HTMLElement>('.card > [data-cardbody]')].filter(({ clientHeight }) => clientHeight > 0);
  const clipped = bodies.map((body) => body.scrollHeight > body.clientHeight + 4);
  for (const [at, body] of bodies.entries()) {
    body.parentElement?.toggleAttribute('data-more', clipped[at]);
    // what scrolls can be reached by keyboard
    if (!clipped[at]) body.removeAttribute('tabindex');
    else Object.assign(body, { tabIndex: 0, role: 'group', ariaLabel: body.parentElement?.querySelector('h2')?.textContent });
  }
}

/** Does what needs the browser's layout. What is hidden can't be measured, so each page's turn comes when it shows. */
export function measure(root: ParentNode): void {
  drawRowsInView(root);
  markClipped(root);
}

/** The page on which each record was left, for the way back to it. */
const leftOn = new Map<string, string>();
const keyOf = ({ type, id }: { type: string; id: string }): string => `${type} ${id}`;

/** A record that is opened anew begins on its first page. */
export function beginOnFirstPage(type: string, id: string): void {
  leftOn.delete(keyOf({ type, id }));
}

/** Shows one page of the open record. */
export function _edShowPage(pageId: string): void {
  const record = openRecord();
  const root = record?.mountEl ?? document;
  for (const page of root.querySelectorAll<HTMLElement>('.ed-page')) page.hidden = page.dataset['page'] !== pageId;
  for (const one of root.querySelectorAll<HTMLElement>('.ed-page-tab')) {
    const active = one.dataset['page'] === pageId;
    // What lives around the record is read only when somebody looks at it: from there the way back leads to the first page.
    if (active && record) leftOn.set(keyOf(record), one.classList.contains('around') ? '' : pageId);
    one.classList.toggle('ed-tab-on', active);
    one.ariaSelected = String(active);
    one.tabIndex = active ? 0 : -1;
  }
  measure(root);
  void lookAt(root.querySelector<HTMLElement>(`.ed-page[data-page="${CSS.escape(pageId)}"]`));
}

/** Leaves a shared view, on which nothing can be done to the record itself, for the record's first page. */
export function toOwnPages(): void {
  const first = on._edOwnedReturn?.mountEl?.querySelector<HTMLElement>('.ed-page-tab')?.dataset['page'];
  if (first) _edShowPage(first);
}

/** The page of the record that shows, while the record is drawn in `root`. */
export function activePage(root: ParentNode): string | undefined {
  return root.querySelector<HTMLElement>('.ed-page-tab.ed-tab-on')?.dataset['page'];
}

/** The page on which a record is to be drawn; none for its first. */
export function pageToShow(root: ParentNode, record: PageState): string | undefined {
  return activePage(root) ?? leftOn.get(keyOf(record));
}

/** Writes on each page's tab how much on that page waits for an answer. */
export function _edTabBadges(root: ParentNode = document): void {
  for (const page of root.querySelectorAll<HTMLElement>('.ed-page')) {
    const counts = [...page.querySelectorAll<HTMLElement>('[data-tab-badge]')].map(({ dataset }) => Number(dataset['tabBadge']) || 0);
    const sum = counts.reduce((total, one) => total + one, 0);
    for (const one of root.querySelectorAll(`.ed-page-tab[data-page="${CSS.escape(page.dataset['page'] ?? '')}"]`)) {
      one.querySelector('.count')?.remove();
      if (sum > 0) one.insertAdjacentHTML('beforeend', html`<b class="count" title="${sum} unanswered">${sum}</b>`.text);
    }
  }
}
