// The escaping rules, and the small pieces of which the page is made.
import { attributes, escape, html, trusted, type Call, type Html } from '#core/page/html.ts';
import { initials } from '#core/shared/initials.ts';
import { linksIn } from '#core/shared/links-in.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { _mdHtmlApp } from '../../shared/markdown.ts';
import { act, element } from './act.ts';
import { redraw } from './state.ts';

export type Markup = Html | '';
/** What may stand in a template. */
export type Content = Html | string | number | false | undefined | readonly Content[];

export const esc: (value: unknown) => Html = (value) => trusted(escape(value));
export const escAttr: (value: unknown) => Html = esc;

export const isWeb = (address: string = ''): boolean => /^https?:\/\//i.test(address.trim());
export const isPicture = (address: string = ''): boolean => /^(?:https?:|data:image\/)/i.test(address.trim());

/** Only web, mail and phone addresses become live links. */
export const isLink = (address: string = ''): boolean => /^(?:https?|mailto|tel|sms):/i.test(address.trim());

export function escHref(address: string = ''): Html {
  return esc(isLink(address) ? address.trim() : '#');
}

export function escSrc(address: string = ''): Html {
  return esc(isPicture(address) ? address.trim() : '');
}

export function mailAddress(email: string, subject?: string): string {
  return `mailto:${encodeURIComponent(email).replace('%40', '@')}${subject ? `?subject=${encodeURIComponent(subject)}` : ''}`;
}

/** A link that leaves the zone. */
export function outLink(address: string | undefined, label: Content, look?: string): Html {
  return html`<a${attributes({ class: look })} href="${escHref(address)}" target="_blank" rel="noopener noreferrer">${label}</a>`;
}

/** A card of a grid, which leads to its address where it has one. */
export function tile(address: string | undefined, inner: Content): Html {
  return isLink(address) ? outLink(address, inner, 'zp-tile') : html`<div class="zp-tile">${inner}</div>`;
}

export function _linkify(plain: string = ''): Html {
  return html`${linksIn(plain).map(({ text, address }) => (address ? outLink(address, text) : text))}`;
}

export function mdHtml(text: string = ''): Markup {
  return text.trim() ? trusted(_mdHtmlApp(text)) : '';
}

/** Those of the parts that are there, with a dot between them. */
export function dotted(...parts: Content[]): Html {
  return html`${parts.filter(Boolean).map((part, at) => [at ? ' · ' : '', part])}`;
}

export function picture(address: string | undefined, look: string, alt: string = ''): Markup {
  return isPicture(address)
    ? html`<img class="${look}" src="${escSrc(address)}" alt="${alt}" loading="lazy" referrerpolicy="no-referrer">`
    : '';
}

const broken = new Set<string | null>();

export function dropPortrait(shown: HTMLImageElement): void {
  broken.add(shown.getAttribute('src'));
  redraw();
}

/** A logo, the photo of a person or the cover of a link. Many stand on another site, which may refuse them or be gone: then there is none. */
export function portrait(address: string | undefined, look: string, alt: string = ''): Markup {
  if (!isWeb(address)) return picture(address, look, alt);
  const src = address?.trim();
  return broken.has(src ?? '')
    ? ''
    : html`<img class="${look}" src="${src}" alt="${alt}" loading="lazy" referrerpolicy="no-referrer" onerror="${act('dropPortrait', element)}">`;
}

export function avatar(name: string | undefined, photo?: string, look: string = 'zp-avatar'): Html {
  return portrait(photo, look) || html`<span class="${look}" aria-hidden="true">${initials(name ?? '') || '?'}</span>`;
}

export const firstName = (name: string = ''): string => firstNameOf(name) || name.trim();
export const noteLine = (text: Content): Markup => (text ? html`<p class="zp-note">${text}</p>` : '');
/** Who said it, behind their words. */
export const byline = (name: string = '', more: string = ''): Markup =>
  name ? html`<span class="zp-note"> — ${name}${more && ` · ${more}`}</span>` : '';
export const chip = (text: Content, tone?: 'good' | 'soon' | 'late'): Html =>
  html`<span class="zp-chip"${attributes({ 'data-tone': tone })}>${text}</span>`;

/** A card of the page; nothing where it would be empty. */
export function card(title: string, body: Content): Markup {
  const inner = html`${body}`;
  if (!inner.text.trim()) return '';
  return html`<section class="zp-card" data-key="${title}"><h3>${title}</h3>${inner}</section>`;
}

/** A list under a small label; nothing without entries. */
export function labelledList(label: string, entries: readonly Content[] = [], colour?: string): Markup {
  if (!entries.length) return '';
  return html`<h4 class="zp-label"${attributes({ style: colour && `--tint:${colour}` })}>${label}</h4><ul class="zp-list">${entries.map((entry) => html`<li>${entry}</li>`)}</ul>`;
}

/** A line of a list: what it is on the left, when and from whom on the right. */
export function line(what: Content, side?: Content, below?: Content): Html {
  return html`<div class="zp-line"><div>${what}${below && html`<div class="zp-below">${below}</div>`}</div><span class="zp-side">${side}</span></div>`;
}

/** A column in which no row has anything is left out, such as the amounts on a partner's page. */
export function table(headings: readonly string[], rows: readonly (readonly Content[])[]): Markup {
  if (!rows.length) return '';
  const isFilled = (_: unknown, at: number): boolean => rows.some((cells) => cells[at] === 0 || Boolean(cells[at]));
  const body = rows.map((cells) => html`<tr>${cells.filter(isFilled).map((cell) => html`<td>${cell}</td>`)}</tr>`);
  const head = headings.filter(isFilled).map((heading) => html`<th>${heading}</th>`);
  return html`<div class="zp-table"><table><thead><tr>${head}</tr></thead><tbody>${body}</tbody></table></div>`;
}

/** A figure with its word: 1 call, 2 calls. */
export const tally = (count: number, one: string, many: string = `${one}s`): [number, string] => [count, count === 1 ? one : many];

export function figures(all: readonly (readonly [value: Content, caption: string])[]): Html {
  return html`<div class="zp-figures">${all.map(([value, caption]) => html`<div><b>${value}</b><small>${caption}</small></div>`)}</div>`;
}

export function meter(percent: number): Html {
  return html`<span class="zp-meter"><i style="width:${Math.max(0, Math.min(100, Math.round(Number(percent) || 0)))}%"></i></span>`;
}

export function fold(title: Content, body: Content, more: Record<string, unknown> = {}): Html {
  return html`<details class="zp-fold"${attributes(more)}><summary>${title}</summary><div>${body}</div></details>`;
}

type Attributes = Record<string, string | number | boolean | Call | undefined>;

export function button(label: Content, press: Call, more: Attributes = {}): Html {
  return html`<button${attributes({ type: 'button', class: 'zp-button', onclick: press, ...more })}>${label}</button>`;
}
export const asLink = { class: 'zp-link' } as const;

export function submit(label: string, more: Attributes = {}): Html {
  return html`<button${attributes({ class: 'zp-button zp-main', ...more })}>${label}</button>`;
}

/** A box whose placeholder is its label. */
export function input(name: string, label: string, more: Attributes = {}): Html {
  return html`<input${attributes({ name, placeholder: label, 'aria-label': label, autocomplete: 'off', ...more })}>`;
}

export function textBox(name: string, label: string, more: Attributes = {}, text: string = ''): Html {
  return html`<textarea${attributes({ name, placeholder: label, 'aria-label': label, rows: 2, ...more })}>${text}</textarea>`;
}

export function choice(
  name: string,
  label: string,
  options: readonly (readonly [value: string, words: string])[],
  chosen?: string,
  more: Attributes = {},
): Html {
  const all = options.map(
    ([value, words]) => html`<option${attributes({ value, 'data-key': value, selected: value === chosen })}>${words}</option>`,
  );
  return html`<select${attributes({ name, 'aria-label': label, ...more })}>${all}</select>`;
}

export const hidden = (name: string, value: string): Html => html`<input type="hidden" name="${name}" value="${value}">`;
export const inRow = (...parts: Content[]): Html => html`<div class="zp-row">${parts}</div>`;
/** Where a form says what went wrong; `say` writes to it. */
export const errorLine = (id?: string): Html => html`<p class="zp-said" role="alert" data-held${attributes({ id })}></p>`;

export function form(send: Call, parts: Content, more: Attributes = {}): Html {
  return html`<form class="zp-form" onsubmit="${send}"${attributes(more)}>${parts}</form>`;
}

const shapes = {
  mail: 'M3 6h18v12H3zM3 7l9 7 9-7',
  call: 'M5 4h4l2 5-2.5 1.5a11 11 0 0 0 5 5L15 13l5 2v4a2 2 0 0 1-2 2A16 16 0 0 1 3 6a2 2 0 0 1 2-2',
  calendar: 'M4 6h16v14H4zM4 10h16M8 3v4M16 3v4',
  clip: 'M16 7l-7 7a2 2 0 0 0 3 3l7-7a4.2 4.2 0 0 0-6-6l-7 7a6.4 6.4 0 0 0 9 9l5-5',
};
export const mark = (shape: keyof typeof shapes): Html =>
  html`<svg class="zp-mark" viewBox="0 0 24 24" aria-hidden="true"><path d="${shapes[shape]}"/></svg>`;
