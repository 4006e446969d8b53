/** The console's cards, each on its tab. */
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { field, tabs } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';

const names = { overview: 'Overview', users: 'Installs', marketing: 'Sign-ups & mail', system: 'System' } as const;
export type OwnerTab = keyof typeof names;
const storedUnder = 'zovira_owner_tab';

const mount = (): HTMLElement | null => document.getElementById('ownerDashMount');
export const tabNow = (): OwnerTab => {
  const stored = kept(storedUnder) ?? '';
  return Object.hasOwn(names, stored) ? (stored as OwnerTab) : 'overview';
};

export function tabBar(on: OwnerTab = tabNow()): Html {
  const all = Object.entries(names).map(([key, label]) => ({ key, label }));
  return html`<div id="zvOwnTabs">${tabs({ label: 'Parts of the console', tabs: all, on, press: (key) => call('setTab', key as OwnerTab) })}</div>`;
}

/** Shows one tab, and keeps the choice. */
export function setTab(key: OwnerTab): void {
  keep(storedUnder, key);
  const [place, bar] = [mount(), document.getElementById('zvOwnTabs')];
  if (place) place.dataset['owntabOn'] = key;
  if (bar) bar.outerHTML = tabBar(key).text;
  document.getElementById('zvOwnTabs')?.querySelector<HTMLElement>('[aria-selected=true]')?.focus();
}

/** A card of the console; its body is filled when its answer comes. */
export function cardEl(title: string, id: string, tab: OwnerTab, body: Html = html`<p class="muted" role="status">Loading…</p>`): Html {
  return html`<section class="own-card" data-own-tab="${tab}"><h2>${title}</h2><div id="${id}">${body}</div></section>`;
}

/** Over a long table: what is typed is looked for in all of its rows. */
export function finder(label: string, sought: string, input: Html): Html {
  return html`<div class="own-find">${field({ label, bare: true, value: sought, input, more: { placeholder: `${label}: name, company, address or version` } })}</div>`;
}

/** A table that may hold thousands: only the rows in view are drawn, so each is a grid of its own. `rows` holds all that a row shows. */
export function longTable<Row>(name: string, heads: readonly (Html | string)[], rows: readonly Row[], line: (row: Row) => Html): Html {
  return html`<div class="own-scroll"><div class="own-table ${name}" role="table">
    <div role="row">${heads.map((head) => html`<span role="columnheader">${head}</span>`)}</div>${lateRows(rows, line, 20)}
  </div></div>`;
}
/** One row of it. */
export function tableRow(cells: readonly (Html | string)[], id = ''): Html {
  return html`<div role="row" data-row="${id}">${cells.map((cell) => html`<span role="cell">${cell}</span>`)}</div>`;
}

/** One large figure over its name. */
export function stat(label: string, value: string | number): Html {
  return html`<div class="own-stat"><b class="num">${typeof value === 'number' ? value.toLocaleString() : value}</b><small>${label}</small></div>`;
}
