import { attributes, type Call, html, type Html } from '../html.ts';

export interface RowOptions {
  title: string | Html;
  detail?: string | Html;
  /** Stands before the words: an avatar, a logo tile, an icon. */
  mark?: Html;
  /** Figures at the right edge, one for each line. */
  figure?: string | Html;
  detailFigure?: string | Html;
  /** Buttons at the right end. */
  actions?: Html;
  press?: Call;
  more?: Record<string, unknown>;
}

/** A row of 44 px: name over detail. With `press` the words are a button that spans the row. */
export function row(options: RowOptions): Html {
  const { title, detail, mark, figure, detailFigure, actions, press, more } = options;
  const words = html`<span>${title}${figure && html`<span class="num">${figure}</span>`}</span>
    <span>${detail}${detailFigure && html`<span class="num">${detailFigure}</span>`}</span>`;
  const lines = press ? html`<button class="two" type="button" onclick="${press}">${words}</button>` : html`<span class="two">${words}</span>`;
  return html`<div${attributes({ class: press ? 'li can-press' : 'li', ...more })}>${mark}${lines}${actions}</div>`;
}

/** Facts of 22 px a line: what it is, and its value. */
export function facts(given: [name: string, value: unknown][]): Html {
  return html`<dl class="facts">${given.map(([name, value]) => html`<div><dt>${name}</dt><dd class="cut">${value}</dd></div>`)}</dl>`;
}
