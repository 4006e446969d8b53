// The board: what readers did over a window of days, in all zones or in one.
import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, card, chip, empty, figure, iconButton, row, tryAgain, waitingRows } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { roomInbox, type ZoneEvent } from '#zones/hub/shared/room-inbox.ts';
import { byDay, persons, sectionMap, stack, stat, tally, typeOf, windowOf, type Day, type Stats } from '../../shared/board.ts';
import { boardCompanies, boardZone, type HomeRow, type Reader } from '../../shared/routes.ts';
import { _saRiWhen, paint, tiles } from '../drawing.ts';
import { kindMark, zoneTile } from '../kinds.ts';
import { actRow } from '../list/act-row.ts';
import { actTypes, allTypes, barList, cellsOf, ring, spark, stackedBars, strip, visitBars } from './charts.ts';
import { home } from './home.ts';

const windows = [7, 14, 30, 90];
const board = { days: 30, openId: '', acts: [] as ZoneEvent[], companies: {} as Record<string, string> };
const details = new Map<string, { sections: string[]; people: Reader[] }>();

export const boardActs = (): ZoneEvent[] => board.acts;

export async function readActs(): Promise<void> {
  const [inbox, companies] = await Promise.all([ask(roomInbox, {}), ask(boardCompanies, {})]);
  if (inbox.ok) board.acts = inbox.items ?? [];
  if (companies.ok) board.companies = companies.by;
}

function head(zone: HomeRow | undefined, subtitle: string, zones: HomeRow[] = []): Html {
  const failure = [zone, ...zones].find((one) => one?.syncError)?.syncError;
  const opener = zone?.entityId && call('_openEntityPage', zone.entityType || 'company', zone.entityId);
  const title = opener
    ? html`<button type="button" title="Open the account" onclick="${opener}">${zone.name}</button>`
    : (zone?.name ?? 'All zones');
  const edit =
    zone &&
    zone.kind !== 'shared' &&
    iconButton({ label: 'Edit the zone', icon: 'gear', press: call('_roomManage', zone.id, zone.entityId, zone.entityType, zone.variant) });
  return html`<div class="zone-board-head">${zone && iconButton({ label: 'All zones', icon: 'back', press: call('_zvZbZone', '') })}
    ${zone ? zoneTile(zone.name, board.companies[zone.id], 44) : kindMark('all')}
    <div class="grow">${zone && html`<div class="row sm muted">${kindMark(zone.kind)}${zone.kindLabel}</div>`}<h2 class="strong">${title}</h2><p class="sm muted">${subtitle}</p>${failure && html`<p class="sm late">Not up to date: ${failure}</p>`}</div>
    ${edit}${windows.map((days) => chip({ label: `${days} days`, on: days === board.days, press: call('_zvZbDays', days) }))}
    ${button({ label: 'Refresh', icon: 'refresh', small: true, press: call('_zvZbLoad'), more: { id: 'zvZbRefresh' } })}</div>`;
}

function overview(about: string, stats: Stats, days: Day[]): Html {
  const numbers = allTypes.map((type) => ({ label: actTypes[type].name, value: stats[type] }));
  const span = html`<span class="sm muted cut">${about} · ${days[0]?.label} to ${days.at(-1)?.label}</span>`;
  return html`${tiles([...numbers, { label: 'People', value: stats.people }])}<div class="zone-pair">
    ${card({ title: 'Visits by day', actions: span, body: visitBars(stats.days, days) })}${card({ title: 'What they did', body: ring(stats) })}</div>`;
}

/** Readers get in; one that has expired is still published. */
const isOpen = ({ live, expired }: HomeRow): boolean => live && !expired;

function zoneTable(zones: HomeRow[], days: Day[]): Html {
  const byZone = Map.groupBy(board.acts, ({ roomId }) => roomId);
  const all = zones.map((zone) => ({ zone, stats: stat(byZone.get(zone.id) ?? [], days) }));
  const active = all.filter(({ stats }) => allTypes.some((type) => stats[type])).sort((a, b) => b.stats.visits - a.stats.visits);
  const quiet = all.filter(({ zone, stats }) => isOpen(zone) && !stats.visits).map(({ zone }) => zone.name);
  const quietLine =
    quiet.length > 0 &&
    `No visits in these days: ${quiet.slice(0, 8).join(', ')}${quiet.length > 8 ? ` and ${quiet.length - 8} more` : ''}.`;
  const most = Math.max(1, ...active.flatMap(({ stats }) => cellsOf(stats.days)));
  const line = ({ zone, stats }: (typeof all)[number]): Html => html`<tr onclick="${call('_zvZbZone', zone.id)}">
    <td><span class="row">${zoneTile(zone.name, board.companies[zone.id])}<button type="button" class="two"><span><span class="cut">${zone.name}</span></span>
      <span>${zone.kindLabel}${zone.needs > 0 && html`<span>·</span><span class="soon">${zone.needs} waiting</span>`}</span></button></span></td>
    <td><span class="row">${strip(stats.days, most)}<span class="sm muted cut" title="Last activity">${_saRiWhen(stats.last)}</span></span></td>
    ${allTypes.map((type) => html`<td class="r">${stats[type] ? figure(stats[type]) : figure('–', 'muted')}</td>`)}</tr>`;
  const table = html`<div class="et zone-table zone-by-zone"><table><thead><tr><th>Zone</th><th>Visits, last ${days.length} days</th>
    ${allTypes.map((type) => html`<th class="r">${actTypes[type].name}</th>`)}</tr></thead><tbody>${active.map(line)}</tbody></table></div>`;
  return card({
    title: 'Zone by zone',
    actions: html`<span class="sm muted">most visited first · click a row to go into it</span>`,
    body: active.length
      ? html`${table}${quietLine && html`<p class="zone-note">${quietLine}</p>`}`
      : empty({ text: quietLine || 'No visits in these days.' }),
  });
}

function allZones(rows: HomeRow[], days: Day[]): Html {
  const zones = rows.filter(({ archived }) => !archived);
  const ids = new Set(zones.map(({ id }) => id));
  const stats = stat(
    board.acts.filter(({ roomId = '' }) => ids.has(roomId)),
    days,
  );
  return html`${head(undefined, `${counted(zones.length, 'zone')}, ${zones.filter(isOpen).length} live`, zones)}${overview('All zones', stats, days)}${zoneTable(zones, days)}`;
}

function peopleList(acts: ZoneEvent[], invited: Reader[], days: Day[]): Html {
  const came = persons(acts, days).map(({ name, stats }) =>
    row({
      mark: avatar({ name }),
      title: name,
      detail: `${counted(stats.visits, 'visit')} · ${stats.read} read · last ${_saRiWhen(stats.last)}`,
      actions: spark(stats.days),
    }),
  );
  const absent = invited
    .filter(({ lastAt, ownSide }) => !lastAt && !ownSide)
    .map(({ name }) => row({ mark: avatar({ name }), title: name, detail: 'Has not opened their own link' }));
  return came.length + absent.length ? html`${came}${absent}` : empty({ text: 'Nobody has been here yet.' });
}

function oneZone(zone: HomeRow, days: Day[]): Html {
  const acts = board.acts.filter(({ roomId }) => roomId === zone.id);
  const [stats, detail] = [stat(acts, days), details.get(zone.id)];
  const asked = byDay(acts, days)
    .flat()
    .filter((act) => typeOf(act) === 'ask' && act.threadTail !== false)
    .sort((a, b) => b.at.localeCompare(a.at));
  const sections =
    detail && barList(sectionMap(detail.sections, tally(acts, ['tab'], days)), 'read', 'No section was read in these days.', 20);
  // The head names the zone's kind; a row would look it up in the zones list, which this tab doesn't read.
  const askedRows = asked.map((act) => actRow({ ...act, variant: '' }));
  const askedList = html`<div class="zone-asked" onpointerleave="${call('_zvZbDays', board.days)}">${asked.length ? askedRows : empty({ text: 'Nothing was asked in these days.' })}</div>`;
  return html`${head(zone, phrase('Last activity ', _saRiWhen(stats.last)) || 'No activity yet')}${overview(zone.name, stats, days)}<div class="zone-pair">
    <div>${card({ title: 'What they asked', count: asked.length, body: askedList })}${card({ title: 'The page, top to bottom', body: sections ?? waitingRows({ rows: 3, marks: false }) })}
      ${card({ title: 'Documents and videos', body: barList(tally(acts, ['doc', 'media'], days), 'click', 'Nothing was opened in these days.') })}</div>
    <div>${card({ title: 'People', body: peopleList(acts, detail?.people ?? [], days) })}${card({ title: 'All activity', body: stackedBars(stack(acts, days)) })}</div></div>`;
}

/** News don't move what the user is reading or answering; `byUser` tells their own acts from news. */
export function paintBoard(byUser = false): void {
  const place = document.getElementById('zvZonesBoard');
  if (!place || (!byUser && place.querySelector('.zone-asked:hover, textarea:focus'))) return;
  const [rows, days] = [home.answer?.rows, windowOf(board.days)];
  const zone = rows?.find(({ id }) => id === board.openId);
  const failure = home.error && empty({ text: home.error, action: tryAgain(call('_zvZbLoad')), alert: true });
  const none = 'No zones yet. Make one with + Customer Zone above, and see here who reads it.';
  const content = zone ? oneZone(zone, days) : rows && (rows.length ? allZones(rows, days) : empty({ text: none }));
  place.parentElement?.classList.toggle('zvzb-in', Boolean(zone));
  paint(place.id, html`${failure}${content ?? (!failure && waitingRows({ rows: 6 }))}`);
}

export function _zvZbDays(days: number): void {
  board.days = days;
  paintBoard();
}

/** Goes into one zone; an empty id leads back to all. */
export async function _zvZbZone(id: string): Promise<void> {
  board.openId = id;
  paintBoard(true);
  document.getElementById('sharedAccountsMount')?.scrollTo(0, 0);
  if (!id) return;
  const answer = await ask(boardZone, { id });
  details.set(id, answer.ok ? answer : { sections: [], people: [] });
  // What was asked may have come to stand under the pointer that went in here, and it stays as it is.
  paintBoard(board.openId === id);
}
