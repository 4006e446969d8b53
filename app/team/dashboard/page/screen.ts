// The Team page: what every rep did, in figures, tabs and lists.
import { ask } from '#core/page/ask.ts';
import { download } from '#core/page/download.ts';
import { drawInto, rewriteInto, typed } from '#core/page/form-lines.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import {
  button,
  card,
  empty,
  field,
  iconButton,
  onPressBeside,
  openDialog,
  pageHead,
  select,
  tabs,
  tryAgain,
  waitingRows,
} from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { showTogether } from '#core/page/show-together.ts';
import { counted } from '#core/shared/counted.ts';
import { _zvTodayLocal, inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { systemMark, toCsv } from '#book/records/shared/sheet-files.ts';
import { claimHub, pullJournal } from '#team/organization/shared/routes.ts';
import { pullFeed, syncNow } from '#team/sync/shared/routes.ts';
import type { CallRow } from '../shared/calls.ts';
import { counters, type Counter, type RepRow } from '../shared/reps.ts';
import { managerNumbers, type ManagerAnswer, type MonthPoint, type View } from '../shared/routes.ts';
import { ranges } from '../shared/windows.ts';
import * as activity from './activity.ts';
import { renewGrades } from './deals.ts';
import * as pipeline from './pipeline.ts';
import * as read from './read.ts';
import * as state from './state.ts';
import { _tdMoney, set, viewOf, type Tab } from './state.ts';

const tabNames: { readonly [Key in Tab]: string } = {
  reps: 'Reps',
  forecast: 'Forecast',
  calls: 'Calls',
  activity: 'Activity',
  qbr: 'Deal review',
};
const tell = (kind: 'success' | 'error' | 'info', title: string, msg?: string): void => void on.showToast({ kind, title, msg });

function head(): Html {
  const choices = [
    ...Object.entries(ranges).map(([key, { label }]) => ({ value: key, label })),
    { value: 'custom', label: state._tdRange === 'custom' ? `${state._tdFrom} to ${state._tdTo || 'today'}` : 'Custom…' },
  ];
  const range = select({ label: 'Time', bare: true, value: state._tdRange, choices, change: call('_tdSetRange', value) });
  const data = state._tdData;
  return pageHead({
    title: 'Team',
    actions: html`${range}${data?.paired && button({ label: 'Pull now', icon: 'refresh', press: call('_tdPullNow') })}
      ${button({ label: 'Your team', icon: 'users', press: call('_tdRosterOpen') })}${button({ label: 'Targets', icon: 'target', press: call('_tdTargetsOpen') })}
      ${iconButton({ label: 'Export as CSV', icon: 'download', press: call('_tdExport') })}`,
  });
}

const total = (counter: Counter): number => state._tdData?.reps.reduce((sum, row) => sum + row[counter], 0) ?? 0;

/** The whole team's, whoever is looked at below. */
function figures(): void {
  on.zvChart.tiles(document.getElementById('tdFigures'), [
    { label: 'Booked', value: _tdMoney(total('wonAmount')), sub: counted(total('won'), 'deal') },
    { label: 'New deals', value: String(total('opsNew')) },
    { label: 'Calls', value: String(total('calls')) },
    { label: 'Meetings held', value: String(total('meetingsHeld')) },
    { label: 'Emails', value: total('emails').toLocaleString('en-US') },
    { label: 'New contacts', value: String(total('contacts')) },
  ]);
}

/** One bar a month, because each total stands for itself. */
export function _tdMonthChart(months: readonly MonthPoint[]): Html | '' {
  if (!months.length) return '';
  const top = Math.max(1, ...months.map(({ amount }) => amount));
  const bar = ({ month, amount, count }: MonthPoint): Html => {
    const label = `${month.slice(5, 7)}/${month.slice(2, 4)}`;
    return html`<div title="${label} — ${_tdMoney(amount)} · ${counted(count, 'deal')}"><i style="height:${Math.max(2, (amount / top) * 96)}px"></i><small>${label}</small></div>`;
  };
  return html`<div class="td-months">${months.map(bar)}</div>`;
}

const lenses: { readonly [Key in state.Lens]: readonly Counter[] } = {
  closer: ['wonAmount', 'won', 'lost', 'opsNew', 'opsAdvanced', 'meetingsHeld', 'calls', 'emails'],
  opener: ['calls', 'callMinutes', 'callsBooked', 'meetingsHeld', 'emails', 'leadsNew', 'leadsConverted', 'contacts', 'notes', 'stops'],
};

function scoreboard({ reps, months, hasRoster, paired }: ManagerAnswer): Html {
  const columns = lenses[state.lens];
  const cell = (row: RepRow, counter: Counter): Html => {
    const shown = !row[counter] ? '–' : counter === 'wonAmount' ? _tdMoney(row[counter]) : row[counter].toLocaleString('en-US');
    return html`<td class="r num ${!row[counter] && 'muted'}">${shown}</td>`;
  };
  const line = (
    row: RepRow,
  ): Html => html`<tr><td><button type="button" class="td-open strong" onclick="${call('_tdOpenRep', row.name)}">${row.name}</button></td>
    ${columns.map((counter) => cell(row, counter))}<td class="r num muted">${row.lastAt ? state._tdAgo(row.lastAt) : ''}</td></tr>`;
  const views = tabs({
    label: 'Columns',
    look: 'caps',
    on: state.lens,
    tabs: [
      { key: 'closer', label: 'Closing' },
      { key: 'opener', label: 'Opening' },
    ],
    press: (key) => call('_tdLens', key as state.Lens),
  });
  const table = html`<div class="et td-table"><table><thead><tr><th>Rep</th>${columns.map((counter) => html`<th class="r">${counters[counter]}</th>`)}<th class="r td-ago">Last seen</th></tr></thead><tbody>${reps.map(line)}</tbody></table></div>`;
  const hint =
    !hasRoster && paired && html`<p class="hint td-pad">Everyone in your organization counts, until you say who is on your team.</p>`;
  const all = state._tdRep && button({ label: 'Clear filter', small: true, press: call('_tdSetRep', '') });
  return html`${card({ title: 'Reps', count: reps.length, actions: html`${all}${views}`, body: reps.length ? html`${table}${hint}` : empty({ text: 'Nobody is on the team yet.', action: button({ label: 'Build the team', small: true, press: call('_tdRosterOpen') }) }) })}
    ${card({ title: 'Closed won by month', body: _tdMonthChart(months) || empty({ text: 'Nothing yet.' }) })}`;
}

function callLog(data: ManagerAnswer): Html {
  const groups = [...Map.groupBy(data.calls, (each) => (state._tdCallGroup === 'rep' ? each.rep : each.company))];
  const byCount = groups.toSorted(([, a], [, b]) => b.length - a.length);
  const group = ([name, calls]: [string, CallRow[]]): Html =>
    card({ title: name || '(no account)', count: calls.length, body: lateRows(calls, read.callRow, 4) });
  const all = data.reps.reduce((sum, { calls, meetingsHeld }) => sum + calls + meetingsHeld, 0);
  const isCut = all > data.calls.length;
  return byCount.length
    ? html`${isCut && html`<p class="muted">The latest ${data.calls.length} of ${all.toLocaleString('en-US')} are listed.</p>`}${byCount.map(group)}`
    : empty({ text: 'No call or meeting in this time.' });
}

/** The answer as the tabs see it while one rep is looked at. */
export function _tdApplyRep(data: ManagerAnswer): ManagerAnswer {
  const { _tdRep: rep } = state;
  if (!rep) return data;
  const [reps, calls] = [data.reps.filter(({ name }) => name === rep), data.calls.filter((each) => each.rep === rep)];
  return { ...data, reps, calls, months: data.monthsOf[rep] ?? [] };
}

/** Everybody whose work the answer tells. */
export const _tdRepNames = ({ reps }: ManagerAnswer): string[] => reps.map(({ name }) => name);

export function _tdFilterBar(data: ManagerAnswer): Html | '' {
  const { _tdTab: tab, _tdRep: rep, _tdCallGroup: grouped } = state;
  // Whoever did nothing in this time stays on offer while they are looked at.
  const names = [...new Set([..._tdRepNames(data), rep])].filter(Boolean);
  if (tab === 'reps' || tab === 'forecast' || tab === 'qbr' || (names.length < 2 && tab !== 'calls')) return '';
  const choices = [{ value: '', label: 'All reps' }, ...names.map((name) => ({ value: name, label: name }))];
  const group = (key: typeof grouped, label: string): Html =>
    button({ label, small: true, kind: key === grouped ? 'primary' : 'line', press: call('_tdSetCallGroup', key) });
  return html`<div class="tools">${names.length > 1 && select({ label: 'Rep', value: rep, choices, change: call('_tdSetRep', value) })}
    ${tab === 'calls' && html`<span class="muted">Group by</span>${group('account', 'Account')}${group('rep', 'Rep')}`}
    ${rep && button({ label: 'Clear filter', small: true, press: call('_tdSetRep', '') })}</div>`;
}

function drawTab(): void {
  const data = state._tdData;
  const tab = state._tdTab;
  const strip = tabs({
    label: 'Team',
    on: tab,
    tabs: Object.entries(tabNames).map(([key, label]) => ({ key, label })),
    press: (key) => call('_tdOpenTab', key as Tab),
  });
  drawInto('tdTabs', strip);
  drawInto('tdFilter', html`${data && _tdFilterBar(data)}`);
  if (tab === 'forecast') return void pipeline._tdForecastLoad();
  if (tab === 'qbr') return void pipeline._tdQbrLoad();
  if (tab === 'activity') return void activity._tdActLoad();
  if (!data)
    return drawInto('tdTab', empty({ text: 'The team’s work could not be read.', action: tryAgain(call('_tdLoad')), alert: true }));
  const seen = _tdApplyRep(data);
  rewriteInto('tdTab', tab === 'calls' ? callLog(seen) : scoreboard(seen));
}

function offerHub(): Html | '' {
  if (!state._tdData?.mayClaimHub) return '';
  return html`<p class="td-hint">Your organization’s hub gathers everyone’s work. Is this the manager’s computer? ${button({ label: 'Make it the hub', small: true, kind: 'line', press: call('_tdClaimHub') })}</p>`;
}

export function _tdRender(): void {
  drawInto('tdHead', html`${head()}${offerHub()}`);
  if (state._tdData) figures();
  else drawInto('tdFigures', html``);
  drawTab();
}

function windowNow(): Omit<View, 'rep'> {
  const { rep: _rep, ...window } = viewOf();
  return window;
}

export async function _tdLoad(): Promise<void> {
  const window = windowNow();
  if (!state._tdData) drawInto('tdTab', waitingRows({ title: 'Reading the team journal…', rows: 8, marks: false }));
  const answer = await ask(managerNumbers, window);
  // Another rep is chosen from the same answer; another time has an answer of its own on the way.
  if (JSON.stringify(window) !== JSON.stringify(windowNow())) return;
  set({ data: answer.ok ? answer : null });
  activity.renewActivity();
  pipeline.renewPipeline();
  renewGrades();
  _tdRender();
}

export async function openTeam(place: HTMLElement): Promise<void> {
  const isNew = !place.querySelector('#tdTab');
  if (isNew) {
    place.innerHTML =
      html`<div class="td-page"><div id="tdHead">${head()}</div><div id="tdBelow"><div id="tdFigures"></div><div id="tdTabs"></div><div id="tdFilter"></div><div id="tdTab"></div></div></div>`.text;
  }
  const drawn = _tdLoad();
  if (isNew) void showTogether(document.getElementById('tdBelow'), drawn);
  await drawn;
}

export function _tdOpenTab(tab: Tab): void {
  set({ tab });
  drawTab();
}
export function _tdSetRep(rep: string): void {
  set({ rep });
  drawTab();
}
export function _tdOpenRep(rep: string): void {
  set({ rep, tab: 'activity' });
  drawTab();
}
export function _tdSetCallGroup(callGroup: 'account' | 'rep'): void {
  set({ callGroup });
  drawTab();
}
export function _tdLens(lens: state.Lens): void {
  set({ lens });
  drawTab();
}

export function _tdSetRange(range: string): unknown {
  if (range === 'custom') return _tdCustomOpen();
  set({ range, days: ranges[range as keyof typeof ranges].days });
  return _tdLoad();
}

const customId = 'tdCustom';

export function _tdCustomOpen(): void {
  document.querySelector<HTMLDialogElement>(`#${customId}`)?.close();
  const today = _zvTodayLocal();
  const isCustom = state._tdRange === 'custom';
  const from = (isCustom && state._tdFrom) || localDay(new Date(inDays(-90)));
  const day = (label: string, id: string, given: string): Html => field({ label, type: 'date', value: given, more: { id, max: today } });
  const dialog = openDialog({
    id: customId,
    title: 'Custom timeframe',
    body: html`${day('From', 'tdFrom', from)}${day('To', 'tdTo', (isCustom && state._tdTo) || today)}<p id="tdCustomMsg" class="late" role="alert"></p>`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Apply', kind: 'primary', press: call('_tdCustomApply') }),
    ],
    // Whoever leaves it sees the range that still holds.
    closed: () => drawInto('tdHead', html`${head()}${offerHub()}`),
  });
  onPressBeside(dialog, () => dialog.close());
  document.getElementById('tdFrom')?.focus();
}

export function _tdCustomApply(): unknown {
  const [from, to] = [typed('tdFrom'), typed('tdTo')];
  if (!from) return drawInto('tdCustomMsg', html`Pick a start date.`);
  if (to && to < from) return drawInto('tdCustomMsg', html`The end date is before the start date.`);
  set({ range: 'custom', from, to });
  document.querySelector<HTMLDialogElement>(`#${customId}`)?.close();
  return _tdLoad();
}

export async function _tdClaimHub(): Promise<void> {
  const answer = await ask(claimHub, {});
  if (!answer.ok) return tell('error', 'Could not claim the hub', answer.error || 'claim failed');
  tell('success', 'Hub claimed', 'Pulling the org journal now.');
  await ask(pullJournal, { force: true });
  await _tdLoad();
}

export async function _tdPullNow(): Promise<void> {
  tell('info', 'Pulling the org journal…');
  // A deal that is on file here counts as its record says.
  const records = await ask(syncNow, {});
  const others: { ok: boolean; error?: string }[] = [await ask(pullJournal, { force: true }), await ask(pullFeed, { force: true })];
  // Some go only to the hub, or to who shares records.
  const all = [...(records.ok ? [records.push, records.pull] : [records]), ...others];
  if (all.every(({ ok }) => !ok)) tell('error', 'Nothing could be pulled', all.find(({ error }) => error)?.error);
  await _tdLoad();
}

/** A recording stays on its rep's computer; this asks them for it. */
export function _tdAskRecording(eid: string): unknown {
  const asked = [...(state._tdData?.calls ?? []), ...activity.callsOnScreen()].find((each) => each.eid === eid);
  if (!asked) return undefined;
  const { title, company, at, repEmail } = asked;
  const body = `Could you send me the recording for "${title}"${company && ` with ${company}`} from ${state._tdAgo(at)}?`;
  return on._mailCompose({ mode: 'new', to: repEmail, subject: `Recording — ${title}`, body });
}

const columns: readonly Counter[] = Object.keys(counters) as Counter[];

export function _tdExport(): void {
  const data = state._tdData;
  if (!data?.reps.length) return;
  const heads = ['Rep', 'Email', ...columns.map((counter) => counters[counter])];
  const rows = data.reps.map((row) => [row.name, row.email, ...columns.map((counter) => Math.round(row[counter] || 0))]);
  const name = (data.rangeLabel || state._tdRange).replace(/[^a-z0-9]+/gi, '-');
  const text = toCsv({ name, headings: heads, rows }, systemMark());
  void download(`team-${name}.csv`, new Blob([text], { type: 'text/csv' }));
}
