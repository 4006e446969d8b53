// What a reader sent for a quote, as a row of a zone's activity.
import { call, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, pill } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import type { ZoneEvent } from '#zones/hub/shared/room-inbox.ts';

type QuoteItem = Pick<ZoneEvent, 'roomId' | 'at' | 'requested' | 'quoteOpen' | 'answered' | 'fields' | 'changedKeys'>;
const shownAtOnce = 8;

export function quoteNums({ fields = {}, changedKeys = [] }: QuoteItem): Html {
  const all = Object.entries(fields);
  if (!all.length) return html``;
  const rows = all.map(([label, value]) => html`<dt>${label} ${changedKeys.includes(label) && pill('new', 'green')}</dt><dd>${value}</dd>`);
  const list = html`<dl class="quote-nums">${rows}</dl>`;
  return all.length <= shownAtOnce
    ? list
    : html`<details onclick="${call('_quoteFold', event)}"><summary>Show all ${all.length} numbers</summary>${list}</details>`;
}

export function _quoteRowHtml(item: QuoteItem): Html {
  const { roomId = '', at, requested, quoteOpen, answered, fields = {}, changedKeys = [] } = item;
  const [count, changed] = [Object.keys(fields).length, changedKeys.length];
  const numbers = changed && changed < count ? `${changed} new or changed, ${count} in all` : counted(count, 'number');
  const what = requested ? html`<b class="soon">Asked for pricing</b>` : 'Saved their pricing numbers';
  const price = quoteOpen && button({ label: 'Price it', small: true, kind: 'line', press: call('_quotePrice', event, roomId, at) });
  return html`<div class="quote-row"><span>${what}${count > 0 && ` · ${numbers}`}</span>${requested && answered && html` <span class="ok">✓ answered</span>`}${price}</div>${quoteNums(item)}`;
}

/** The row around it may have a press of its own. */
export function _quoteFold(press: Event): void {
  press.stopPropagation();
}

export function _quotePrice(press: Event, roomId: string, at: string): void {
  press.stopPropagation();
  void on._quoteWizard(roomId, at);
}
