// Zones home: what waits across all zones, and one line a zone with what can be done to many at once.
import { ask } from '#core/page/ask.ts';
import { copyText } from '#core/page/copy-text.ts';
import { gliding } from '#core/page/gliding.ts';
import { call, checked, element, event, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, card, chip, empty, field, figure, pill, select } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { answerQuestion, markZoneSeen, replyInZone } from '#zones/hub/shared/zone.ts';
import { KINDS, type Kind } from '../../shared/kinds.ts';
import { statePill } from '../kinds.ts';
import { changeZones, zonesHome, type BulkOp, type BulkReport, type HomeRow, type Need, type ZonesHome } from '../../shared/routes.ts';
import { _saRiWhen, boxOf, clearBox, paint, pressing, sayDone, sayFailed } from '../drawing.ts';

const columns = {
  name: 'Zone',
  kindLabel: 'Kind',
  live: 'Page',
  needs: 'Needs you',
  look: 'Look',
  lastActivityAt: 'Last activity',
  updatedAt: 'Updated',
} as const;
type Column = keyof typeof columns;
const verbs: Record<BulkOp, string> = { update: 'updated', look: 'restyled', archive: 'archived', unarchive: 'brought back' };

/** The last good answer, which the board and the page's numbers read too. */
export const home: { answer?: ZonesHome; error: string; isSyncing: boolean; syncedAt: number } = {
  error: '',
  isSyncing: false,
  syncedAt: 0,
};
const view = { kind: 'all', archived: false, sort: 'needs' as Column, direction: -1, look: '' };
const picked = new Set<string>();
/** The needs as they are numbered on the screen, which may be behind the answer. */
let shownNeeds: Need[] = [];

export async function readHome(sync = false): Promise<void> {
  if (sync && home.isSyncing) return;
  if (sync) home.isSyncing = true;
  const answer = await ask(zonesHome, sync ? { sync: '1' } : {});
  if (sync) home.isSyncing = false;
  home.error = answer.ok ? '' : answer.error || 'The zones could not be read.';
  if (!answer.ok) return;
  if (sync) home.syncedAt = Date.now();
  home.answer = answer;
  for (const id of picked) if (!answer.rows.some((row) => row.id === id)) picked.delete(id);
}

/** The page in one line of numbers; empty until they are known. */
export function inNumbers(): string {
  const summary = home.answer?.summary;
  if (!summary) return '';
  const { total, live, people, needs } = summary;
  return `${counted(total, 'zone')}, ${live} live, ${counted(people, 'reader')}, ${counted(needs, 'thing')} waiting for the user`;
}

function sentence({ type, name, text, label, did: done }: Need): Html {
  if (done) return html`<b>${name || 'Someone'}</b> ${done}${text && `: “${text}”`}`;
  const did: { [Type in Need['type']]?: string } = {
    pricing: ' asked for a quote.',
    task: ` ticked ${label ? `“${label}”` : 'a step'}.`,
    form: ` sent ${label || 'a form'}.`,
    file: ` added a file${phrase(': ', label)}.`,
  };
  // What a request is about may be told beside its words alone.
  const about = type === 'request' && text ? phrase(', ', label) : '';
  return html`<b>${name || 'Someone'}</b>${did[type] ?? (text || label ? `${about}: “${text || label}”` : '')}`;
}

/** It waits until it is dealt with, and not only until the user has looked. */
const staysOpen = ({ type }: Need): boolean => type === 'question' || type === 'pricing';

function needCard(need: Need, at: number): Html {
  const { type, roomId, roomName, did } = need;
  const isQuestion = type === 'question';
  const hint = isQuestion ? 'Answer on the zone…' : 'Reply on the zone…';
  const end = button({
    label: isQuestion ? 'Answer' : 'Send',
    small: true,
    kind: 'line',
    press: call(isQuestion ? '_zvZhAnswer' : '_zvZhReply', at),
  });
  const more = { id: `zhN${at}`, placeholder: hint, 'data-draft': `${roomId}|${need.at}`, onkeydown: call('_zvZhKey', at, event) };
  return html`<article class="zone-need" ${at === 0 && 'data-first'}>
    <div class="row">${pill(did && type === 'form' ? 'note' : type, staysOpen(need) ? 'amber' : 'muted')}<button type="button" class="mid cut" onclick="${call('_zvZhOpen', roomId)}">${roomName || 'Zone'}</button>
      <span class="grow"></span><span class="num sm muted">${_saRiWhen(need.at)}</span></div>
    <p class="grow">${sentence(need)}</p>${(isQuestion || type === 'note' || type === 'mention') && field({ label: hint, bare: true, end, more })}
    <footer>${button({ label: type === 'pricing' ? 'Price it on the zone' : 'Open the zone', small: true, kind: 'quiet', press: call('_zvZhOpen', roomId) })}
      ${!staysOpen(need) && button({ label: 'Seen', small: true, kind: 'quiet', press: call('_zvZhSeen', roomId), more: { title: 'Marks everything new on this zone as seen' } })}</footer>
  </article>`;
}

const rowsOf = (kind: string): HomeRow[] =>
  (home.answer?.rows ?? []).filter((row) => row.archived === view.archived && (kind === 'all' || row.kind === kind));

function shownRows(): HomeRow[] {
  const { kind, sort, direction } = view;
  const order = (a: HomeRow, b: HomeRow): number =>
    sort === 'needs'
      ? (a.needs - b.needs) * direction || b.lastActivityAt.localeCompare(a.lastActivityAt)
      : String(a[sort]).localeCompare(String(b[sort])) * direction;
  return rowsOf(kind).sort(order);
}

function tick(label: string, id: string, isOn: boolean): Html {
  return html`<input${attributes({ type: 'checkbox', class: 'chk', 'aria-label': label, checked: isOn, onchange: call('_zvZhPick', id, checked) })} />`;
}

function tableRow(row: HomeRow): Html {
  return html`<tr class="${picked.has(row.id) && 'selected'}"><td>${tick(`Pick ${row.name}`, row.id, picked.has(row.id))}</td>
    <td><button type="button" class="mid cut" onclick="${call('_zvZhOpen', row.id)}">${row.name}</button></td><td class="muted">${row.kindLabel}</td>
    <td title="${row.stillOpen || row.syncError}">${statePill({ isUp: row.live, hasExpired: row.expired, stillOpen: row.stillOpen, colour: row.syncError ? 'red' : 'green' })}</td>
    <td>${row.needs ? figure(row.needs, 'soon') : figure('–', 'muted')}</td><td class="${!row.lookPicked && 'muted'}">${row.look}</td>
    <td>${_saRiWhen(row.lastActivityAt)}<span class="muted">${phrase(' · ', row.lastActivityName)}</span></td><td class="muted">${_saRiWhen(row.updatedAt)}</td></tr>`;
}

function toolbar({ summary, looks }: ZonesHome): Html {
  const bulk = (label: string, op: BulkOp): Html => button({ label, small: true, press: call('_zvZhBulk', op, element) });
  if (picked.size) {
    const choices = [{ value: '', label: 'A look…' }, ...looks.map(({ key, label }) => ({ value: key, label }))];
    return html`<b>${picked.size} picked</b>${bulk('Update', 'update')}${button({ label: 'Copy links', small: true, press: call('_zvZhLinks') })}
      ${view.archived ? bulk('Bring back', 'unarchive') : bulk('Archive', 'archive')}<span class="vr"></span>
      ${select({ label: 'Look', bare: true, value: view.look, choices, change: call('_zvZhLook', value), more: { id: 'zhLook' } })}${bulk('Give this look', 'look')}`;
  }
  const filter = (kind: string, label: string): Html =>
    chip({ label, figure: rowsOf(kind).length, on: view.kind === kind, press: call('_zvZhShow', kind, view.archived) });
  const kinds = (Object.keys(KINDS) as Kind[]).filter((kind) => rowsOf(kind).length || view.kind === kind);
  return html`${filter('all', 'All')}${kinds.map((kind) => filter(kind, KINDS[kind]))}<span class="grow"></span>
    ${chip({ label: 'Archived', figure: summary.archived, on: view.archived, press: call('_zvZhShow', view.kind, !view.archived) })}`;
}

function zonesTable(answer: ZonesHome): Html {
  const rows = shownRows();
  const head = ([key, label]: [string, string]): Html => {
    const sorted = key === view.sort && (view.direction > 0 ? 'ascending' : 'descending');
    return html`<th${attributes({ class: sorted && 'sorted', 'aria-sort': sorted })}><button type="button" onclick="${call('_zvZhSort', key as Column)}">${label}</button></th>`;
  };
  const table = html`<div class="et zone-table zone-picks"><table><thead><tr><th>${tick(
    'Pick all',
    '',
    rows.every(({ id }) => picked.has(id)),
  )}</th>${Object.entries(columns).map(head)}</tr></thead>
    <tbody>${rows.map(tableRow)}</tbody></table></div>`;
  return card({
    title: 'Your zones',
    actions: html`${answer.summary.live > 0 && button({ label: 'Update all', small: true, press: call('_zvZhUpdateAll', element), more: { title: 'Publishes every live zone again' } })}`,
    body: html`<div class="zone-bar">${toolbar(answer)}</div>${rows.length ? table : empty({ text: 'No zone of this kind here.' })}`,
  });
}

export function paintHome(): void {
  const { answer } = home;
  if (!answer || document.querySelector('#zvZonesHome :is(input:not(.chk), select):enabled:focus')) return;
  shownNeeds = answer.needs;
  const body = shownNeeds.length
    ? html`<div class="zone-needs">${shownNeeds.map(needCard)}</div>`
    : empty({ text: 'Nothing waits on you.' });
  paint(
    'zvZonesHome',
    html`${answer.rows.length > 0 && [card({ title: 'Needs you', count: shownNeeds.length, body }), zonesTable(answer)]}`,
  );
}

/** An empty id stands for all that show. */
export function _zvZhPick(id: string, isOn: boolean): void {
  for (const one of id ? [id] : shownRows().map((row) => row.id)) picked[isOn ? 'add' : 'delete'](one);
  paintHome();
}

export function _zvZhShow(kind: string, archived: boolean): void {
  Object.assign(view, { kind, archived });
  paintHome();
}

export function _zvZhSort(sort: Column): void {
  Object.assign(view, { sort, direction: sort === view.sort ? -view.direction : 1 });
  paintHome();
}

export function _zvZhLook(look: string): void {
  view.look = look;
}

async function readAgain(): Promise<void> {
  void on._roomBadgeRefresh();
  await on._zvSharesRefresh(true);
}

async function send(at: number, isAnswer: boolean): Promise<void> {
  const [need, box] = [shownNeeds[at], boxOf(`zhN${at}`)];
  if (!need || !box || box.disabled) return;
  const [id, text] = [need.roomId, box.value.trim()];
  if (!text) return box.focus();
  box.disabled = true;
  const answer = await (isAnswer
    ? ask(answerQuestion, { id, at: need.at, a: text, first: true })
    : ask(replyInZone, { id, text, at: need.at }));
  box.blur();
  box.disabled = false;
  if (!answer.ok) return sayFailed('Could not send it', answer);
  clearBox(box, text);
  sayDone(isAnswer ? 'Answered' : 'Replied', need.roomName);
  // What else is new there still waits for the user.
  const isLast = !home.answer?.needs.some((other) => other.roomId === id && other.at !== need.at && !staysOpen(other));
  if (!isAnswer && isLast) await ask(markZoneSeen, { id });
  await readAgain();
}
export const _zvZhAnswer = (at: number): Promise<void> => send(at, true);
export const _zvZhReply = (at: number): Promise<void> => send(at, false);

export function _zvZhKey(at: number, { key }: KeyboardEvent): void {
  if (key === 'Enter') void send(at, shownNeeds[at]?.type === 'question');
}

export async function _zvZhSeen(id: string): Promise<void> {
  const answer = await ask(markZoneSeen, { id });
  if (!answer.ok) sayFailed('Could not do that', answer);
  await readAgain();
}

export async function _zvZhOpen(id: string): Promise<void> {
  on._saZonePref('kind', 'all');
  if (home.answer?.rows.some((row) => row.id === id && row.archived)) on._saZonePref('arch', '1');
  await on._zvSharesTab('main');
  if (on._saRoomOpenId !== id) on._saRoomToggle(id);
  document.querySelector(`[data-zone="${CSS.escape(id)}"]`)?.scrollIntoView({ behavior: gliding(), block: 'start' });
}

export async function _zvZhLinks(): Promise<void> {
  const open = (home.answer?.rows ?? []).filter(({ id, url, live, expired }) => picked.has(id) && url && live && !expired);
  const lines = open.map(({ name, url }) => `${name}: ${url}`);
  if (!lines.length) on.showToast({ kind: 'info', title: 'No links', msg: 'None of the zones picked is published.' });
  else if (await copyText(lines.join('\n')))
    sayDone(`${counted(lines.length, 'link')} copied`, 'Each person still signs in or uses their own link to open a zone.');
  else sayFailed('Could not do that', { error: 'The clipboard did not take the links.' });
}

/** Why a look passed over some of the zones; empty where that is plain. */
function whyNotRestyled(results: BulkReport['results']): string {
  const left = new Set(results.flatMap(({ id, skipped }) => (skipped ? id : [])));
  const isWork = ({ id, entityType }: HomeRow): boolean => entityType === 'work_zone' && left.has(id);
  return home.answer?.rows.some(isWork) ? 'Work, Partner and Sales Zones follow your default look, once that is a website’s' : '';
}

function report({ done, skipped, failed, results }: BulkReport, op: BulkOp): Promise<void> {
  const title = [`${done} ${verbs[op]}`, skipped && `${skipped} left as they are`, failed && `${failed} failed`].filter(Boolean).join(', ');
  const reasons = [...new Set(results.flatMap(({ error }) => error || []))].slice(0, 3);
  const left = op === 'look' && whyNotRestyled(results);
  on.showToast({ kind: failed ? 'error' : 'success', title, msg: [...reasons, ...(left ? [left] : [])].join('; ') });
  return readAgain();
}

export async function _zvZhBulk(op: BulkOp, pressed: HTMLButtonElement): Promise<void> {
  if (!picked.size) return;
  if (op === 'look' && !view.look) return void on.showToast({ kind: 'info', title: 'Pick a look first' });
  const answer = await pressing(pressed, 'Working…', () => ask(changeZones, { op, ids: [...picked], look: view.look }));
  if (!answer.ok) return sayFailed('Could not do that', answer);
  if (op !== 'update') picked.clear();
  await report(answer, op);
}

export async function _zvZhUpdateAll(pressed: HTMLButtonElement): Promise<void> {
  const ids = (home.answer?.rows ?? []).filter(({ live, archived }) => live && !archived).map(({ id }) => id);
  if (!ids.length) return;
  const answer = await pressing(pressed, 'Updating…', () => ask(changeZones, { op: 'update', ids }));
  return answer.ok ? report(answer, 'update') : sayFailed('Could not update', answer);
}
