import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { icon, type IconKey } from '#core/page/icons/icon.ts';
import { lookedFor, smallInPlace } from '#core/shared/searched.ts';

/** One line of the palette, whatever it leads to. */
export interface Row {
  /** A record type, `contact`, `content`, `page`, `command` or `ai`. */
  kind: string;
  /** What it leads to: by this and the kind it is known again when the list is drawn anew. */
  of: string;
  icon: Html;
  label: Html;
  /** What it belongs to, at the right. */
  sub: Html;
  /** It answers to another word than those it shows. */
  isMeant?: boolean;
  run(): unknown;
}

/** What stands in a line of the palette and of the command bar. */
export function lineHtml(mark: Html, label: unknown, note: unknown): Html {
  return html`<span class="mark">${mark}</span><span class="cut grow">${label}</span><span class="note cut">${note}</span>`;
}

/** A name with the typed part of it set off. */
export function marked(name: string, typed: string): Html {
  const { term } = lookedFor(typed);
  const at = term ? smallInPlace(name).indexOf(smallInPlace(term)) : -1;
  if (at < 0) return html`${name}`;
  return html`${name.slice(0, at)}<b>${name.slice(at, at + term.length)}</b>${name.slice(at + term.length)}`;
}

export function makeRow(kind: string, of: string, mark: Html | IconKey, label: Html, sub: string, run: () => unknown): Row {
  return { kind, of, icon: typeof mark === 'string' ? icon(mark) : mark, label, sub: html`${sub}`, run };
}

/** The row of a record, which opens its page. */
export function recordRow(type: string, id: string, mark: Html | IconKey, label: Html, sub: string): Row {
  return makeRow(type, id, mark, label, sub, () => on._openEntityPage(type, id));
}
