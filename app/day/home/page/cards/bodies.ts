import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { cellText } from '#book/records/shared/cell-value.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { shortMoney } from '#book/records/shared/short-money.ts';
import { unreadUpdates } from '#team/sharing/shared/received.ts';
import { currentWeather, feedItems, type CardData, type CardRow, type HomeCard } from '../../shared/cards.ts';
import { _dpRenderQuote } from './quote.ts';

const noData = html`<p class="muted">(no data)</p>`;
const muted = (text: string): Html => html`<p class="muted">${text}</p>`;
/** Figures that an AI wrote come as "$1,200" and "45%" too. */
const numberOf = (value: unknown): number =>
  readAmount(typeof value === 'string' ? value.replace(/\s*%$/, '') : value) ?? (Number(value) || 0);

function figureText(value: unknown, money = false): string {
  if (typeof value !== 'number') return cellText(value);
  return money ? shortMoney(value) : value.toLocaleString();
}

const plot = { left: 28, top: 8, width: 224, height: 54 };

export function _dashRenderLine(rows: readonly CardRow[] = []): Html {
  if (!rows.length) return noData;
  const { left, top, width, height } = plot;
  const [most, bottom] = [Math.max(...rows.map(({ value }) => numberOf(value))) || 1, top + height];
  const points = rows.map(({ label, value }, at) => ({
    x: (left + (width * at) / Math.max(1, rows.length - 1)).toFixed(1),
    y: (bottom - (height * numberOf(value)) / most).toFixed(1),
    label: cellText(label).slice(0, 8),
  }));
  const line = points.map(({ x, y }) => `${x},${y}`).join(' ');
  const labelled = [
    [points[0], 'start'],
    [rows.length > 1 && points.at(-1), 'end'],
    [rows.length > 2 && points[Math.floor(rows.length / 2)], 'middle'],
  ] as const;
  return html`<svg class="dc-line" viewBox="0 0 260 80" role="img" aria-label="A line chart, up to ${most}">
    <path d="M${left} ${top}V${bottom}h${width}" />
    <polygon points="${left},${bottom} ${line} ${points.at(-1)?.x},${bottom}" /><polyline points="${line}" />
    ${points.map(({ x, y }) => html`<circle cx="${x}" cy="${y}" r="2.5" />`)}
    <text x="${left - 4}" y="${top + 4}" text-anchor="end">${most}</text>
    ${labelled.map(([point, anchor]) => point && html`<text x="${point.x}" y="76" text-anchor="${anchor}">${point.label}</text>`)}
  </svg>`;
}

export function _dashRenderTable(rows: readonly CardRow[] = [], columns: readonly string[] = ['Label', 'Value']): Html {
  if (!rows.length) return noData;
  const cells = (row: CardRow): Html =>
    'label' in row || 'value' in row
      ? html`<td>${cellText(row.label)}</td><td><b>${figureText(row.value)}</b></td>${'extra' in row && html`<td>${cellText(row['extra'])}</td>`}`
      : html`${columns.map((column) => html`<td>${cellText(row[column])}</td>`)}`;
  return html`<div class="dc-table" tabindex="0"><table>
    <thead><tr>${columns.map((column) => html`<th>${column}</th>`)}</tr></thead>
    <tbody>${rows.map((row) => html`<tr>${cells(row)}</tr>`)}</tbody>
  </table></div>`;
}

/** One line of a bar chart; `share` is in percent. */
export function barRow(
  label: string,
  share: number,
  end: Html | string,
  { colour = 'var(--accent)', inside = '' }: { colour?: string; inside?: string } = {},
): Html {
  return html`<div class="dc-bar"><span class="cut">${label}</span><span><i style="width:${Math.round(share)}%;background:${colour}">${inside}</i></span><span class="num">${end}</span></div>`;
}

function bars({ rows = [], money }: CardData): Html {
  const most = Math.max(1, ...rows.map(({ value }) => numberOf(value)));
  return rows.length
    ? html`${rows.map(({ label, value }) => barRow(cellText(label), (100 * numberOf(value)) / most, figureText(value, money)))}`
    : noData;
}

function listRow({ label, value, type, id }: CardRow): Html {
  const words = html`<span class="cut grow">${cellText(label)}</span><span class="num">${figureText(value)}</span>`;
  if (!id) return html`<div class="dc-item">${words}</div>`;
  return html`<button type="button" class="dc-item" onclick="${call('_dashOpenRecord', { type: cellText(type), id: cellText(id) })}">${words}</button>`;
}

async function weather(): Promise<Html> {
  const answer = await ask(currentWeather, {});
  if (!answer.ok) return muted('Weather unavailable');
  const [now, area] = [answer.weather.current_condition?.[0], answer.weather.nearest_area?.[0]];
  if (!now) return muted('Unavailable');
  return html`<p class="dc-figure">${now.temp_F}°F / ${now.temp_C}°C</p><p>${now.weatherDesc?.[0]?.value}</p>
    ${area && muted(`${area.areaName?.[0]?.value ?? ''}, ${area.country?.[0]?.value ?? ''}`)}`;
}

async function feed({ id, data: { url } = {} }: HomeCard): Promise<Html> {
  if (!url) return button({ label: 'Set the feed’s address', small: true, kind: 'line', press: call('_dashConfigCard', id) });
  const answer = await ask(feedItems, { url });
  if (!answer.ok) return muted(answer.error);
  const items = answer.items.map(({ title, url: href }) =>
    href
      ? html`<a class="dc-item" href="${href}" target="_blank" rel="noopener noreferrer">${title}</a>`
      : html`<p class="dc-item">${title}</p>`,
  );
  return items.length ? html`${items}` : noData;
}

async function sharedUpdates(): Promise<Html | undefined> {
  const answer = await ask(unreadUpdates, {});
  if (!answer.ok) return undefined;
  const { unread = 0 } = answer;
  return html`<p class="dc-figure ${unread > 0 && 'some'}">${unread}</p>${muted(`${unread} unread`)}`;
}

function bodyOf(card: HomeCard): Html | Promise<Html | undefined> {
  const { data = {} } = card;
  switch (card.cardType) {
    case 'stat':
      return html`<p class="dc-figure">${figureText(data.value ?? '—', data.money)}</p>`;
    case 'bar':
      return bars(data);
    case 'line':
      return _dashRenderLine(data.rows);
    case 'table':
      return _dashRenderTable(data.rows, data.columns);
    case 'list':
      return data.rows?.length ? html`${data.rows.map(listRow)}` : noData;
    case 'weather':
      return weather();
    case 'feed':
      return feed(card);
    case 'shared_updates':
      return sharedUpdates();
    case 'room_chat':
      return on._rcCardHtml(card.id, data);
    case 'action':
      return button({ label: data.text || 'Open', icon: 'next', small: true, kind: 'line', press: call('_dashRunAction', card.id) });
    default:
      return html`<p class="dc-note">${data.text}</p>`;
  }
}

const shown = new WeakMap<HTMLElement, string>();

/** Draws a card's body. One that would read as it does already is left alone. */
export async function fillBody(body: HTMLElement, card: HomeCard): Promise<void> {
  if (card.cardType === 'quote') return _dpRenderQuote(body, card);
  const made = bodyOf(card);
  const content = made instanceof Promise ? await made : made;
  if (!content || shown.get(body) === content.text) return;
  shown.set(body, content.text);
  body.innerHTML = content.text;
}
