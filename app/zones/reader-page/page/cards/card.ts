// The inside of a card of any kind, so that none can arrive and show as nothing.
import { html, type Html } from '#core/page/html.ts';
import type { Block, BlockRow, PublishedThread } from '#zones/hub/shared/blocks.ts';
import { formPanelHtml, quotePanelHtml } from '../acts/forms.ts';
import { dayAndTime } from '../base/dates.ts';
import { _linkify, fold, isLink, line, mdHtml, noteLine, outLink, type Markup } from '../base/markup.ts';
import { quoteDocHtml } from './documents.ts';
import { linksHtml, mediaHtml, pageEmbedHtml } from './media.ts';

export function priceHtml(rows: readonly BlockRow[], note?: string): Html {
  const body = rows.map(
    (row) => html`<tr><td>${row.item}${row.note && html`<small>${_linkify(row.note)}</small>`}</td><td>${row.price}</td></tr>`,
  );
  return html`<div class="zp-table zp-prices"><table><thead><tr><th>Item</th><th>Price</th></tr></thead><tbody>${body}</tbody></table></div>${noteLine(note && _linkify(note))}`;
}

export function scheduleHtml(address?: string, slots: readonly string[] = [], note?: string): Html {
  // In the place of a booking link sellers also write how else to reach them.
  const booking = isLink(address) ? html`<p>${outLink(address, 'Book a time →', 'zp-button zp-main')}</p>` : address && line(address);
  return html`${noteLine(note && _linkify(note))}${slots.map((slot) => line(slot))}${booking}`;
}

export function threadsHtml(threads: readonly PublishedThread[]): Html {
  const thread = ({ subject, msgs }: PublishedThread, at: number): Html =>
    fold(
      html`<b>${subject || 'No subject'}</b><span class="zp-count">${msgs.length}</span>`,
      msgs.map(({ dir, from, at: sent, body }) =>
        line(html`<b>${from || (dir === 'out' ? 'Sent' : 'Received')}</b>`, dayAndTime(sent), _linkify(body)),
      ),
      { open: at === 0 },
    );
  return html`${threads.map(thread)}`;
}

/** Nothing where the card lacks what its kind shows. */
function ofItsKind(card: Block): Markup {
  const { title, rows = [], items = [], note, url, text, threads = [], slots = [] } = card;
  switch (card.kind) {
    case 'pricing':
      return rows.length ? html`${priceHtml(rows, note)}${quoteDocHtml(card.quoteLabel)}${quotePanelHtml(card)}` : '';
    case 'links':
      return items.length ? linksHtml(items as BlockRow[]) : '';
    case 'embed':
    case 'page':
      return pageEmbedHtml(card);
    case 'recording':
      return url ? mediaHtml(url, title || 'Recording') : '';
    case 'transcript':
      return text ? html`${noteLine(card.meta)}${mdHtml(text)}` : '';
    case 'emails':
      return threads.length ? threadsHtml(threads) : '';
    case 'schedule':
      return card.calUrl || url || slots.length ? scheduleHtml(card.calUrl || url, slots, note) : '';
    case 'block':
      return text ? html`${noteLine(card.role && `For ${card.role}`)}${mdHtml(text)}` : '';
    case 'form':
      return formPanelHtml(card);
    default:
      return '';
  }
}

export function cardInner(card: Block): Markup {
  return ofItsKind(card) || mdHtml(card.text || card.body || card.note);
}
