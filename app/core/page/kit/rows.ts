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
  /** Whether what belongs to the row shows below it, where a press opens and closes that. */
  open?: boolean;
  more?: Record<string, unknown>;
}

/** Plain words end in an ellipsis where the line is too short for them. */
const words = (text: string | Html | undefined): string | Html | undefined =>
  typeof text === 'string' && text ? html`<span class="cut">${text}</span>` : text;

/** Buttons that are alike in every row are told apart by the name of theirs, where no button bears it. */
function nameOf({ title, actions, press, more }: RowOptions): Record<string, unknown> {
  return actions && !press && !more?.['role'] && typeof title === 'string' ? { role: 'group', 'aria-label': title } : {};
}

/** A row of 44 px: name over detail. With `press` the words are a button that spans the row. */
export function row(options: RowOptions): Html {
  const { title, detail, mark, figure, detailFigure, actions, press, open, more } = options;
  const lines = html`<span>${words(title)}${figure && html`<span class="num">${figure}</span>`}</span>
    <span>${words(detail)}${detailFigure && html`<span class="num">${detailFigure}</span>`}</span>`;
  const both = press
    ? html`<button${attributes({ class: 'two', type: 'button', 'aria-expanded': open === undefined ? undefined : String(open), onclick: press })}>${lines}</button>`
    : html`<span class="two">${lines}</span>`;
  return html`<div${attributes({ class: press ? 'li can-press' : 'li', ...nameOf(options), ...more })}>${mark}${both}${actions}</div>`;
}

/** Facts of 22 px a line: what it is, and its value. */
export function facts(given: [name: string, value: unknown][]): Html {
  return html`<dl class="facts">${given.map(([name, value]) => html`<div><dt>${name}</dt><dd class="cut">${value}</dd></div>`)}</dl>`;
}
