// The banner of a customer zone: one line at a time on what the product does for them.
import { html, type Html } from '#core/page/html.ts';
import type { Highlight } from '#zones/hub/shared/extras.ts';
import { act } from '../base/act.ts';
import { button, fold, type Markup } from '../base/markup.ts';
import { patch } from '../base/patch.ts';
import { zone } from '../base/state.ts';

const turnMs = 7000;
let turn = 0;
const highlights = (): Highlight[] => zone.PAYLOAD?.highlights?.filter(({ on }) => on !== false) ?? [];

function lineOf({ title, line, source, more = [] }: Highlight): Html {
  const points = more.length > 0 && fold('More', html`<ul class="zp-list">${more.map((point) => html`<li>${point}</li>`)}</ul>`);
  return html`<b>${title}</b><p>${line} <small>${source}</small></p>${points}`;
}

function shownLine(): Html {
  const all = highlights();
  const shown = turn % all.length;
  const dots = all.map((one, at) =>
    button('', act('showHighlight', at), { class: 'zp-dot', 'aria-label': one.title, 'aria-current': String(at === shown) }),
  );
  return html`<div data-key="${shown}">${all[shown] && lineOf(all[shown])}</div><div class="zp-row">${all.length > 1 && dots}</div>`;
}

export function highlightsBanner(): Markup {
  return highlights().length ? html`<section class="zp-highlights" id="zrHighlights" aria-label="Highlights">${shownLine()}</section>` : '';
}

/** For paper, where none takes another's turn. */
export function allHighlights(): Html[] {
  return highlights().map((one) => html`<section class="zp-highlights"><div>${lineOf(one)}</div></section>`);
}

export function showHighlight(at: number): void {
  const banner = document.getElementById('zrHighlights');
  turn = at;
  if (banner) patch(banner, shownLine());
}

/** It stands still while somebody is reading it, and for those who asked for less motion. */
export function rotateHighlights(): void {
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return;
  setInterval(() => document.querySelector('#zrHighlights:not(:hover, :focus-within, :has([open]))') && showHighlight(turn + 1), turnMs);
}
