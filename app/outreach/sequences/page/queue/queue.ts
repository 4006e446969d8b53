/** The Scheduled Emails page: everything that waits, or has gone, in one table. */
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { ask } from '#core/page/ask.ts';
import { drawInto, rewriteInto, show, typed } from '#core/page/form-lines.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, chip, field, iconButton, openTable, pageHead, rowsOf, select, steady, tryAgain, type TableView } from '#core/page/kit.ts';
import { type HeldList, readAgain } from '#core/page/long-list.ts';
import { capital } from '#core/shared/capital.ts';
import { request } from '#core/shared/route.ts';
import { queueCounts, scheduledEmails, type QueuePeople, type QueueQuery, type QueueType } from '../../shared/queue-routes.ts';
import type { ScheduledEmail } from '../../shared/scheduled-email.ts';
import { byId, enable } from '../parts.ts';
import { queueColumns, type QueueRow } from './cells.ts';

export let _schedActiveTab: QueueType = 'sequence';
export let _scheduledPendingCount = 0;
export let _scheduledLastPoll = 0;
let table: TableView<QueueRow> | undefined;
let latestLoad = 0;

const tabNames: [QueueType, string][] = [
  ['sequence', 'Sequence steps'],
  ['followup', 'Follow-ups'],
];
const statuses = ['pending', 'paused', 'handed', 'sent', 'error', 'cancelled', 'stopped'];

export const selectedIds = (): string[] => [...(table?.selection ?? [])];
export const clearSelection = (): void => table?.clearSelection();

function showSelection(): void {
  const count = selectedIds().length;
  const status = typed('scheduleStatusFilter');
  const mayAct = count > 0 && ['', 'pending'].includes(status);
  for (const id of ['schedSendNowBtn', 'schedReschedBtn', 'schedCancelBtn']) enable(id, mayAct);
  show('schedResumeBtn', status === 'paused');
  enable('schedResumeBtn', count > 0);
  drawInto('schedSelected', count ? html`${count.toLocaleString('en-US')} selected` : '');
}

function tabHtml([key, label]: [QueueType, string]): Html {
  const own = { type: 'button', role: 'tab', class: 'view', id: `schedTab${capital(key)}`, onclick: call('switchSchedTab', key) };
  return html`<button${attributes(own)}>${steady(label)}</button>`;
}

function pageHtml(): Html {
  const change = call('loadScheduledQueue');
  const types = [...tabNames.map(([key, label]) => ({ value: key, label })), { value: '', label: 'Both kinds' }];
  const all = [{ value: '', label: 'All statuses' }, ...statuses.map((status) => ({ value: status, label: capital(status) }))];
  const pushToday = button({ label: 'Push out today’s', icon: 'calendarday', press: call('bulkSchedPushToday') });
  return html`${pageHead({ title: 'Scheduled Emails', actions: html`<span class="seq-acts" id="schedToday"></span>${pushToday}` })}
    <p id="schedWaitsFor" class="late seq-inset" role="status" hidden></p>
    <div class="tabs views seq-tabs" role="tablist" aria-label="Kind">${tabNames.map(tabHtml)}</div>
    <div class="tools seq-filters">
      ${select({ label: 'Kind', bare: true, choices: types, value: _schedActiveTab, change: call('switchSchedTab', value), more: { id: 'scheduleTypeFilter' } })}
      ${select({ label: 'Status', bare: true, choices: all, value: 'pending', change, more: { id: 'scheduleStatusFilter' } })}
      ${field({ label: 'Due on', bare: true, type: 'date', change, more: { id: 'schedDateFilter' } })}
      ${iconButton({ label: 'Every day', icon: 'close', small: true, press: call('_schedClearDay'), more: { id: 'schedClearDateBtn', hidden: true } })}
      <span class="grow"></span><span id="schedSelected" class="strong" role="status"></span>
      ${button({ label: 'Resume', icon: 'play', press: call('bulkSchedAction', 'resume'), more: { id: 'schedResumeBtn', hidden: true } })}
      ${button({ label: 'Send now', icon: 'send', press: call('bulkSchedAction', 'send-now'), more: { id: 'schedSendNowBtn' } })}
      ${button({ label: 'Reschedule', icon: 'clock', press: call('bulkSchedReschedule'), more: { id: 'schedReschedBtn' } })}
      ${button({ label: 'Cancel', icon: 'ban', kind: 'danger', press: call('bulkSchedAction', 'cancel'), more: { id: 'schedCancelBtn' } })}
    </div>
    <div id="schedTable"></div><div id="schedOthers"></div>`;
}

export async function _schedPanelOpen(place: HTMLElement): Promise<void> {
  if (!byId('schedTable')) {
    place.innerHTML = pageHtml().text;
    table = openTable<QueueRow>(byId('schedTable')!, {
      label: 'Scheduled emails',
      columns: queueColumns,
      rows: rowsOf([]),
      empty: html`<span id="schedEmpty">Loading…</span>`,
      selected: showSelection,
      open: ({ id }) => on.schedPreview(id),
    });
  }
  await reload();
}

const others: ((place: HTMLElement) => unknown)[] = [];
/** Other features show below the queue what they send by themselves. */
export function _schedAlso(show: (place: HTMLElement) => unknown): void {
  others.push(show);
}
async function showOthers(): Promise<void> {
  const place = byId('schedOthers');
  if (!place) return;
  while (place.children.length < others.length) place.append(document.createElement('div'));
  await Promise.all(others.map((show, at) => show(place.children[at] as HTMLElement)));
}

export async function reload(): Promise<void> {
  await Promise.all([loadScheduledQueue(), loadScheduledStats(), showOthers()]);
}

function read(path: string, before?: HeldList<QueueRow>): Promise<HeldList<QueueRow>> {
  const named = (row: ScheduledEmail, { names, leads }: QueuePeople): QueueRow => ({
    ...row,
    who: names[row.contactId ?? ''] || '(deleted)',
    isLead: leads.includes(row.contactId ?? ''),
  });
  return readAgain(path, 'scheduled', named, before);
}

const addressOf = (query: QueueQuery): string => request(scheduledEmails, query).path;

/** Throws a sentence when the rows can't be had. */
export async function readQueue(query: QueueQuery): Promise<QueueRow[]> {
  return (await read(addressOf(query))).rows;
}

/** The rows that the page showed last, and where they came from: they come again only once something in them has changed. */
let held: { path: string; list: HeldList<QueueRow> } | undefined;

async function readForPage(query: QueueQuery): Promise<QueueRow[]> {
  const path = addressOf(query);
  const list = await read(path, held?.path === path ? held.list : undefined);
  held = { path, list };
  return list.rows;
}

function markFilters(type: string, day: string): void {
  show('schedClearDateBtn', day !== '');
  for (const [key] of tabNames) {
    const tab = byId(`schedTab${capital(key)}`);
    tab?.classList.toggle('on', key === type);
    tab?.setAttribute('aria-selected', String(key === type));
  }
}

export async function loadScheduledQueue(): Promise<void> {
  if (!byId('schedTable')) return;
  const [type, status, day] = [typed('scheduleTypeFilter') as QueueType | '', typed('scheduleStatusFilter'), typed('schedDateFilter')];
  markFilters(type, day);
  const turn = ++latestLoad;
  const rows = await readForPage({ type: type || undefined, status, day }).catch((error: Error) => error);
  if (turn !== latestLoad || !table) return;
  const shown = rows instanceof Error ? [] : rows;
  // An action must never reach a row that the filters hide.
  const ids = new Set(shown.map(({ id }) => id));
  for (const id of table.selection) if (!ids.has(id)) table.selection.delete(id);
  table.show(rowsOf(shown));
  showSelection();
  // The other tab may well have some.
  const kind = type === 'sequence' ? 'No sequence step' : type === 'followup' ? 'No follow-up' : 'Nothing';
  const none = html`${kind} ${status ? `is ${status}` : 'is in the queue'}${day && ' on that day'}. Enroll people in a sequence, or schedule a follow-up from their page.`;
  rewriteInto(
    'schedEmpty',
    rows instanceof Error ? html`<span class="late">${rows.message}</span> ${tryAgain(call('loadScheduledQueue'))}` : none,
  );
}

export function switchSchedTab(tab: string): Promise<void> {
  if (tab === 'followup' || tab === 'sequence') _schedActiveTab = tab;
  Object.assign(byId('scheduleTypeFilter') ?? {}, { value: tab });
  return loadScheduledQueue();
}

export function schedFilterToday(type: QueueType): Promise<void> {
  Object.assign(byId('schedDateFilter') ?? {}, { value: _zvTodayLocal() });
  Object.assign(byId('scheduleStatusFilter') ?? {}, { value: 'pending' });
  return switchSchedTab(type);
}

/** Opens the page with the mails that are held for the user's review. */
export async function _schedHeld(): Promise<void> {
  await on.goPanel('scheduled');
  Object.assign(byId('scheduleStatusFilter') ?? {}, { value: 'paused' });
  Object.assign(byId('schedDateFilter') ?? {}, { value: '' });
  return switchSchedTab('');
}

export function _schedClearDay(): Promise<void> {
  Object.assign(byId('schedDateFilter') ?? {}, { value: '' });
  return loadScheduledQueue();
}

export async function loadScheduledStats(): Promise<void> {
  const answer = await ask(queueCounts, {});
  if (!answer.ok) return;
  _updateScheduledNavCount(answer.pending);
  const ofToday = ([type, label]: (typeof tabNames)[number]): Html =>
    chip({ label: `${label} today`, figure: answer.today[type], press: call('schedFilterToday', type) });
  rewriteInto('schedWaitsFor', html`${answer.waitsFor}`);
  show('schedWaitsFor', Boolean(answer.waitsFor));
  // The list opens with what is pending, and these would wait unseen.
  const held = answer.paused > 0 && chip({ label: 'Paused', figure: answer.paused, press: call('_schedHeld') });
  rewriteInto('schedToday', html`${held}${tabNames.map(ofToday)}`);
}

export function _updateScheduledNavCount(count: number): void {
  _scheduledPendingCount = count;
  on._navSetCount('scheduled', count);
}

export function _refreshScheduledNavBadge(): Promise<void> {
  _scheduledLastPoll = Date.now();
  return loadScheduledStats();
}
