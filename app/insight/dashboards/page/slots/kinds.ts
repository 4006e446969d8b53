import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, icon, isIcon, waitingRows } from '#core/page/kit.ts';
import { request } from '#core/shared/route.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import { slotHtml, type SlotWidget } from '../../shared/slots.ts';
import {
  _dashFetchSlotStat,
  _dashFillBills,
  _dashFillForecast,
  _dashFillInboxed,
  _dashFillSiteVisits,
  _dashFillTriage,
  _defaultPanelFor,
  fillValue,
} from './figures.ts';
import { fillBrief, fillFeed, fillLatest, fillRecent, fillSuggestions, fillUnread } from './lists.ts';
import { fillRates } from './rates.ts';
import { _dashRenderQuoteInto, tick } from './small.ts';

/** How a kind of widget is drawn into its slot. */
interface Kind {
  /** Its caption, where the user gave none. */
  title: string;
  /** Its body bears the caption. */
  isCaption?: true;
  body(index: number, widget: SlotWidget): Html;
  /** Reads what it shows; called each time the slots are loaded. */
  fill?(index: number, widget: SlotWidget): unknown;
  /** The tables whose writes it follows while the page is open. */
  follows?: string[];
  /** The page that a press opens, where the user chose none. */
  panel?(widget: SlotWidget): string;
}

const mail = ['email', 'email_send'];
const counted = ['company', 'contact', 'lead', 'opportunity', 'activity', 'note', 'transcript', 'scheduled_email', ...mail];

/** One large figure over a line of words; the elements are named by `prefix` and the slot. */
const figureOf =
  (prefix: string) =>
  (index: number): Html =>
    html`<p class="slot-figure num" id="${prefix}Val${index}">…</p><p class="muted" id="${prefix}Sub${index}"></p>`;
const listOf =
  (prefix: string) =>
  (index: number): Html =>
    html`<div id="${prefix}${index}">${waitingRows({ rows: 2, marks: false })}</div>`;

export const kinds: Readonly<Record<string, Kind>> = {
  clock: { title: '', body: figureOf('dashClock'), fill: tick },
  feed: { title: 'Feed', body: listOf('dashFeed'), fill: fillFeed },
  latest_emails: { title: 'Latest mail', body: listOf('dashLatest'), fill: fillLatest, follows: mail, panel: () => 'inbox' },
  url_metric: { title: 'Figure', body: figureOf('dashUrl'), fill: fillValue },
  inbox_unread: {
    title: 'Waiting to be read',
    body: (index) => html`<span class="badge num" id="dashUnreadBadge${index}"></span>${listOf('dashUnread')(index)}`,
    fill: fillUnread,
    // It names the accounts whose mail waits.
    follows: ['company', ...mail],
    panel: () => 'inbox',
  },
  recently_viewed: { title: 'Recently viewed', body: listOf('dashRecent'), fill: fillRecent },
  daily_quote: {
    title: '',
    body: (index) => html`<div id="dashQuote${index}"></div>`,
    fill: (index, widget) => _dashRenderQuoteInto(`dashQuote${index}`, index, widget),
  },
  mortgage_rates: { title: 'Mortgage rates', body: listOf('dashRates'), fill: fillRates },
  stat_tile: {
    title: 'Figure',
    body: figureOf('dashStat'),
    fill: (index, { query, value }) => _dashFetchSlotStat(index, String(query ?? ''), String(value ?? '')),
    follows: counted,
    panel: ({ query }) => _defaultPanelFor(String(query ?? '')),
  },
  bills: { title: 'Bills', body: figureOf('dashBills'), fill: _dashFillBills, panel: () => 'bills' },
  reply_triage: { title: 'Replies to answer', body: figureOf('dashTriage'), fill: _dashFillTriage, follows: mail, panel: () => 'triage' },
  site_visits: { title: 'Site visits', body: figureOf('dashVisits'), fill: _dashFillSiteVisits },
  inboxed_today: {
    title: 'Mail today',
    body: (index) => html`<p id="dashInboxed${index}" class="num">…</p>
      ${button({ label: 'Open Inbox', small: true, press: call('goPanel', 'inbox'), more: { id: `dashInboxedOpen${index}` } })}`,
    fill: _dashFillInboxed,
    follows: mail,
  },
  forecast: {
    title: 'Forecast',
    body: figureOf('dashForecast'),
    fill: _dashFillForecast,
    follows: ['opportunity'],
    panel: () => 'pipeline',
  },
  suggestions: { title: 'People to write to', body: listOf('dashSuggest'), fill: fillSuggestions },
  note: {
    title: 'Note',
    body: (_index, { text }) => html`<p class="slot-note">${text}</p>`,
  },
  link: {
    title: '',
    isCaption: true,
    body: (_index, { label, icon: mark, clickPanel }) =>
      html`<button type="button" class="slot-link" onclick="${call('goPanel', String(clickPanel ?? ''))}">${isIcon(mark ?? '') ? icon(mark as 'next') : mark} ${label}</button>`,
  },
  html: {
    title: '',
    body: (slot, { htmlContent }) => frame('Pasted HTML', `${request(slotHtml, { slot }).path}&of=${String(htmlContent ?? '').length}`),
  },
  iframe: {
    title: '',
    body: (_index, { iframeUrl }) => {
      const url = wholeAddress(String(iframeUrl ?? ''));
      return /^https:\/\//i.test(url)
        ? frame('Embedded page', url)
        : html`<p class="muted">Only an https:// address can be shown here.</p>`;
    },
  },
  brief: {
    title: 'Morning brief',
    body: listOf('dashBrief'),
    fill: fillBrief,
    follows: ['activity', 'opportunity', ...mail],
    panel: () => 'brief',
  },
};

function frame(title: string, src: string): Html {
  return html`<iframe class="slot-frame" title="${title}" src="${src}" sandbox="allow-scripts" referrerpolicy="no-referrer" loading="lazy"></iframe>`;
}
