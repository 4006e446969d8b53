import { ask } from '#core/page/ask.ts';
import { call, element, event } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, figure, pill, row } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { unreadFor } from '#core/page/unread-card.ts';
import { counted, shortCount as short } from '#core/shared/counted.ts';
import { fullMoney as money } from '#book/records/shared/short-money.ts';
import { dayKey, dayLabel } from '#packs/registry/shared/fields.ts';
import {
  contentCalendar,
  cutsOf,
  dealMoney,
  dueList,
  mediaKit,
  type Anchor,
  type ContentCalendar,
  type Cut,
  type DealMoney,
  type LightPiece,
  type MediaKit,
} from '../shared/creator.ts';
import type { Deadline } from '../shared/deadlines.ts';

interface Cuts {
  cuts: Cut[];
  parent: { id: string; name: string } | null;
}
declare module '#core/page/sections.ts' {
  interface CardContext {
    creatorCalendar?: ContentCalendar | string;
    creatorDeal?: DealMoney | string;
    creatorKit?: MediaKit | string;
    creatorCuts?: Cuts | string;
    creatorDue?: (Deadline & { money?: DealMoney })[] | string;
  }
}

const tones = [
  [/\b(?:published|evergreen|paid|delivered)/i, 'green'],
  [/\b(?:scheduled|signed|production|invoiced)/i, 'text'],
  [/\b(?:editing|shooting|scripted|negotiat)/i, 'amber'],
  [/\b(?:lost|retired|declined)/i, 'red'],
] as const;
const statusPill = (status: string): Html | '' => status && pill(status, tones.find(([words]) => words.test(status))?.[1] ?? 'muted');

function left(days: number): string {
  if (days < 0) return `${counted(-days, 'day')} late`;
  return ['today', 'tomorrow'][days] ?? `in ${days} days`;
}

/** How far off a day of the deal is; what is done, or came to nothing, is never late. */
function leftOf({ key, days }: DealMoney['dates'][number], { status, paidUp, delivered }: DealMoney): string {
  if (days === null) return '';
  const isOff = /\b(?:lost|declined|cancel)/i.test(status);
  const isDelivered = paidUp || delivered || /\b(?:delivered|invoiced)/i.test(status);
  const isOver = isOff || key === 'exclusivityUntil' || (key === 'paymentDue' ? paidUp : isDelivered);
  return days < 0 && isOver ? '' : left(days);
}

function pieceRow({ id, name, platform, format, status, publishDate, sponsored, views }: LightPiece): Html {
  const detail = [platform, format, sponsored && 'sponsored', views && `${short(views)} views`].filter(Boolean).join(' · ');
  return row({
    title: name,
    detail,
    detailFigure: figure(dayLabel(dayKey(publishDate))),
    actions: statusPill(status) || undefined,
    press: call('_openEntityPage', 'content_piece', id),
  });
}

export function drawCalendar({ weeks, backlog, counts }: ContentCalendar): Html {
  if (!counts.total) return empty({ text: 'No pieces yet. Add one, and name this in its channel or series.' });
  return html`<div class="creator-card">
    <p>${counted(counts.total, 'piece')} · ${counts.published} published · ${counts.scheduled} scheduled${counts.late > 0 && html` · <b class="late">${counts.late} late</b>`}</p>
    ${weeks.map(({ week, pieces }) => html`<h3>Week of ${dayLabel(week)}</h3>${pieces.map(pieceRow)}`)}
    ${backlog.length > 0 && html`<h3>Without a date</h3>${backlog.map(pieceRow)}`}
  </div>`;
}

const deliverable = (id: string, { i, text, done }: DealMoney['deliverables'][number]): Html =>
  html`<label class="tick"><input type="checkbox" class="chk" data-cdi="${i}" ${done && 'checked'} onchange="${call('_crDeliv', id, element)}" />${text}</label>`;

export function drawDeal(id: string, deal: DealMoney): Html {
  const { rate, paid, balance, paidUp, invoiced, status, deliverables, dates } = deal;
  return html`<div class="creator-card" data-crdeal="${id}">
    <p><b>${money(rate)}</b> agreed · ${money(paid)} paid${balance > 0 && ` · ${money(balance)} open`} ${statusPill(status)}</p>
    ${deliverables.length ? deliverables.map((one) => deliverable(id, one)) : html`<p class="hint">Write the deliverables into the deal, one a line.</p>`}
    ${dates.map((day) => row({ title: day.label, detail: leftOf(day, deal), figure: figure(dayLabel(dayKey(day.date))) }))}
    ${invoiced && !paidUp && !dates.some(({ key }) => key === 'paymentDue') && html`<p class="hint">Fill in Payment due, and a late payment is told.</p>`}
    <div class="acts">
      ${!invoiced && !paidUp && button({ label: 'Invoiced', small: true, kind: 'line', press: call('_crDealMark', id, 'invoiced') })}
      ${!paidUp && button({ label: 'Paid', small: true, kind: 'line', press: call('_crDealMark', id, 'paid') })}
    </div>
  </div>`;
}

const onDay = new Intl.DateTimeFormat('en-US', { dateStyle: 'long', timeZone: 'UTC' });

export function drawKit({ channel, top, brands, totals, you }: MediaKit): Html {
  const text = (key: string): string => String(channel[key] || '');
  const number = (key: string): number => Number(channel[key]) || 0;
  const figures = [
    number('followers') && [short(number('followers')), 'followers'],
    number('avgViews') && [short(number('avgViews')), 'views on average'],
    number('avgEngagement') && [`${number('avgEngagement')}%`, 'engagement'],
    totals.views && [short(totals.views), `views of ${counted(totals.pieces, 'piece')}`],
  ].filter((one) => one !== 0);
  const rates = [
    ['Long form', 'rateLong'],
    ['Short form', 'rateShort'],
    ['Post', 'ratePost'],
    ['Usage rights', 'rateUsage'],
  ].filter(([, key = '']) => number(key));
  const taken = dayKey(text('statsAsOf'));
  const audience = [text('audienceAge'), text('audienceSplit'), text('topCountries')].filter(Boolean).join(' · ');
  return html`<div class="creator-card" data-crkit="${String(channel['id'])}">
    <h2>${text('name')}</h2>
    <p>${[text('platform'), text('handle'), text('niche'), text('postingCadence')].filter(Boolean).join(' · ')}</p>
    <div class="creator-figures">${figures.map(([value, label]) => html`<div><b>${value}</b><small>${label}</small></div>`)}</div>
    ${audience && html`<p>Audience: ${audience}</p>`}
    ${taken && html`<small>Figures of ${onDay.format(Date.parse(taken))}</small>`}
    ${top.length > 0 && html`<h3>Seen most</h3>${top.map(({ name, views, likes }) => html`<p>${name} — ${short(views)} views${likes > 0 && `, ${short(likes)} likes`}</p>`)}`}
    ${brands.length > 0 && html`<h3>Worked with</h3><p>${brands.join(', ')}</p>`}
    ${rates.length > 0 && html`<h3>Rates</h3>${rates.map(([label, key = '']) => html`<p>${label}: ${money(number(key))}</p>`)}`}
    <p>${[you.name, you.email].filter(Boolean).join(' · ')}</p>
    <div class="acts">
      ${button({ label: 'Copy as a page', small: true, kind: 'line', press: call('_crKitCopy', String(channel['id'])) })}
      ${button({ label: 'Open as a page', small: true, press: call('_crKitOpen', String(channel['id'])) })}
    </div>
  </div>`;
}

export function drawCuts(id: string, { cuts, parent }: Cuts): Html {
  const line = ({ id: cutId, name, platform, status = '', publishDate = '' }: Cut): Html =>
    row({
      title: name.replace(/^.*— */, ''),
      detail: dayLabel(dayKey(publishDate)),
      actions: html`${pill(platform, 'muted')}${statusPill(status)}`,
      press: call('_openEntityPage', 'content_piece', cutId),
    });
  return html`<div class="creator-card" data-crcuts="${id}">
    ${parent && row({ title: `Cut from ${parent.name}`, press: call('_openEntityPage', 'content_piece', parent.id) })}
    ${cuts.length ? cuts.map(line) : html`<p>No cuts planned from this piece yet.</p>`}
    <div class="acts">${button({ label: 'Plan five cuts', small: true, kind: 'line', press: call('_crCuts', id, event) })}
      <span class="hint">Two Shorts, a carousel, a newsletter issue and a post, filed as ideas pointing back here.</span></div>
  </div>`;
}

function drawDue(due: readonly (Deadline & { money?: DealMoney })[]): Html {
  if (!due.length) return empty({ text: 'Nothing is due or late.' });
  const listed = new Set<string>();
  return html`<div class="creator-card">${due.map(({ kind, label, rec, days, money: of }) => {
    const type = kind === 'unpublished' ? 'content_piece' : 'brand_deal';
    const line = row({
      title: String(rec['name'] ?? rec['brand'] ?? rec.id),
      detail: label,
      figure: figure(left(days), days < 0 ? 'late' : 'soon'),
      press: call('_openEntityPage', type, rec.id),
    });
    // A deal may owe on several days; what it is to deliver stands under the first.
    if (!of?.deliverables.length || listed.has(rec.id)) return line;
    listed.add(rec.id);
    return html`${line}<div data-crdue="${rec.id}">${of.deliverables.map((one) => deliverable(rec.id, one))}</div>`;
  })}</div>`;
}

const shown = <Answer>(section: string, read: Answer | string | undefined, draw: (answer: Answer) => Html, none = ''): Html =>
  typeof read === 'string' ? unreadFor(read, section) : read ? draw(read) : html`${none}`;

registerSection({
  type: 'creator_calendar',
  label: 'Content calendar',
  desc: 'What goes out when, week by week',
  defaultSize: { w: 8, h: 7 },
  fits: ['creator_channel', 'content_series'],
  tables: ['content_piece'],
  async loadEntity({ type, id }) {
    const answer = await ask(contentCalendar, { type: type as Anchor, id });
    return { creatorCalendar: answer.ok ? answer : answer.error };
  },
  renderEntity: ({ creatorCalendar }) => shown('creator_calendar', creatorCalendar, drawCalendar),
});
registerSection({
  type: 'creator_deal',
  label: 'Money and deliverables',
  desc: 'What is agreed, paid, owed and due',
  defaultSize: { w: 6, h: 5 },
  fits: ['brand_deal'],
  tables: ['brand_deal'],
  async loadEntity({ id }) {
    const answer = await ask(dealMoney, { id });
    return { creatorDeal: answer.ok ? answer.money : answer.error };
  },
  renderEntity: ({ id, creatorDeal }) => shown('creator_deal', creatorDeal, (deal) => drawDeal(id, deal)),
});
registerSection({
  type: 'creator_kit',
  label: 'Media kit',
  desc: 'The channel as a brand wants to see it',
  defaultSize: { w: 8, h: 6 },
  fits: ['creator_channel'],
  tables: ['creator_channel', 'content_piece', 'brand_deal'],
  async loadEntity({ id }) {
    const answer = await ask(mediaKit, { id });
    return { creatorKit: answer.ok ? answer : answer.error };
  },
  renderEntity: ({ creatorKit }) => shown('creator_kit', creatorKit, drawKit),
});
registerSection({
  type: 'creator_cuts',
  label: 'Cuts',
  desc: 'The smaller pieces made from this one',
  defaultSize: { w: 6, h: 4 },
  fits: ['content_piece'],
  tables: ['content_piece'],
  async loadEntity({ id }) {
    const answer = await ask(cutsOf, { id });
    return { creatorCuts: answer.ok ? answer : answer.error };
  },
  renderEntity: ({ id, creatorCuts }) => shown('creator_cuts', creatorCuts, (cuts) => drawCuts(id, cuts), 'No piece loaded.'),
});
registerSection({
  type: 'creator_due',
  label: 'Owed and due',
  desc: 'Drafts, posts and invoices that are due or late',
  defaultSize: { w: 4, h: 4 },
  fits: ['creator_channel', 'brand_deal'],
  tables: ['brand_deal', 'content_piece'],
  async loadEntity() {
    const answer = await ask(dueList, { within: '7' });
    return { creatorDue: answer.ok ? answer.due : answer.error };
  },
  renderEntity: ({ creatorDue }) => shown('creator_due', creatorDue, drawDue),
});
