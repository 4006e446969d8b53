import { attributes, html, type Html } from '../html.ts';
import { figure } from './marks.ts';

export interface HeadOptions {
  title: string | Html;
  count?: number | undefined;
  /** At the right end; at most one of a screen's buttons is filled. */
  actions?: Html | Html[];
}
export interface CardOptions extends HeadOptions {
  body: Html | Html[];
  /** Columns (of twelve) and cells of 88 px, on a record's grid. */
  size?: { columns: number; cells: number };
  editing?: boolean;
  more?: Record<string, unknown>;
}

/** The head of a page, with its one title of 22 px. */
export function pageHead({ title, count, actions }: HeadOptions): Html {
  return html`<header class="head"><h1>${title}</h1>${count !== undefined && figure(count, 'muted')}<span class="grow"></span>${actions}</header>`;
}

const lineOver = (heading: Html, { count, actions }: HeadOptions): Html =>
  html`<div class="section-head">${heading}${count !== undefined && figure(count, 'muted')}<span class="grow"></span>${actions}</div>`;

/** The line above a group of rows within a card or a dialog. */
export function sectionHead(options: HeadOptions): Html {
  return lineOver(html`<h3>${options.title}</h3>`, options);
}

/** The same above a part of the page itself, which has no card's title over it. */
export function partHead(options: HeadOptions): Html {
  return lineOver(html`<h2>${options.title}</h2>`, options);
}

export function card(options: CardOptions): Html {
  const { title, count, actions, body, size, editing, more } = options;
  const style = size && `grid-column:span ${size.columns};grid-row:span ${size.cells}`;
  return html`<section${attributes({ class: editing ? 'card editing' : 'card', style, ...more })}>
    <header><h2>${title}</h2>${count !== undefined && figure(count, 'muted')}<span class="grow"></span>${actions}</header>
    ${body}
  </section>`;
}

/** Cards on twelve columns, their rows on one another's lines. */
export function cardGrid(cards: Html[]): Html {
  return html`<div class="ed-grid">${cards}</div>`;
}
