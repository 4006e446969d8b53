import { ask } from '#core/page/ask.ts';
import { drawInto, show } from '#core/page/form-lines.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { takeDropped } from '#core/page/dropped-files.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, iconButton, pageHead, tryAgain } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import { counted } from '#core/shared/counted.ts';
import { activityList } from '../../shared/activity-routes.ts';
import { importCalendar } from '../../shared/events.ts';
import { calendarFeeds, type ShownEvent } from '../../shared/feeds.ts';
import { _actDateKeyLocal, daysAfter, daysAround, noonOf } from './days.ts';
import { _actBuildEvents, _actState, type View } from './entries.ts';
import { redrawDay } from './entry-windows.ts';
import {
  _actRenderAgenda,
  _actRenderLegend,
  _actRenderList,
  _actRenderMonth,
  _actRenderWeek,
  _actSelToggle,
  listFromToday,
  namePeriod,
} from './views.ts';

const views: View[] = ['month', 'week', 'list'];

function frame(): Html {
  const actions = html`${iconButton({ label: 'Previous', icon: 'left', press: call('_actStep', -1) })}
    <span id="actPeriodLabel" role="status"></span>
    ${iconButton({ label: 'Next', icon: 'right', press: call('_actStep', 1) })}
    <span class="cal-turn"></span>${button({ label: 'Today', press: call('_actToday') })}
    ${views.map((view) => button({ label: capital(view), press: call('_actSetView', view), more: { 'data-actview': view } }))}
    ${button({ label: 'Open only', press: call('_actToggleOpenOnly'), more: { id: 'actOpenOnlyBtn' } })}
    ${button({ label: 'Calendars', icon: 'calendar', press: call('_actOpenFeeds') })}
    ${button({ label: 'Add task', icon: 'plus', kind: 'primary', press: call('_actAddTask', '') })}`;
  return html`${pageHead({ title: 'Activities', actions })}
    <div id="actLegend" class="cal-bar"></div>
    <div id="actSelBar" class="cal-bar" hidden>
      <span id="actSelN" class="num"></span>${button({ label: 'Delete', icon: 'trash', kind: 'danger', small: true, press: call('_actDeleteSelected') })}
    </div>
    <div id="actCalWrap"><div id="actCalGrid"></div><aside id="actAgenda" aria-label="Agenda"></aside></div>
    <div id="actListWrap" hidden></div>`;
}

/** Calendar files that are dropped on the calendar: an invitation that came by another way than mail. */
async function takeFiles(files: readonly File[]): Promise<void> {
  for (const file of files) {
    const answer = await ask(importCalendar, { name: file.name, text: await file.text() });
    const { logged = 0, updated = 0 } = answer.ok ? answer : {};
    const news = [logged && `${counted(logged, 'meeting')} added`, updated && `${updated} brought up to date`].filter(Boolean).join(', ');
    on.showToast(answer.ok ? { kind: 'success', title: news } : { kind: 'error', title: 'Could not add that file', msg: answer.error });
  }
  await loadActivitiesPanel();
}

const daysOfKey: { readonly [key: string]: number } = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 };

/** The arrow keys go from day to day, and on into the next month or week. */
function walkDays(press: KeyboardEvent): void {
  const from = (press.target as Element).closest<HTMLElement>('.cal-day')?.dataset['day'];
  const step = daysOfKey[press.key];
  if (!from || !step || press.altKey || press.ctrlKey || press.metaKey) return;
  press.preventDefault();
  const day = daysAfter(noonOf(from), step);
  const numberOf = (): HTMLElement | null => document.querySelector(`[data-day="${_actDateKeyLocal(day)}"] .cal-date`);
  if (!numberOf()) {
    _actState.cursor = day;
    _actRender();
  }
  numberOf()?.focus();
}

let today = _actDateKeyLocal(Date.now());

/** The app stays open for days: who looked at today looks at the new one. */
function followToday(): void {
  const before = today;
  today = _actDateKeyLocal(Date.now());
  if (today !== before && _actDateKeyLocal(_actState.cursor) === before) _actState.cursor = new Date();
}

export function _actOpenPanel(place: HTMLElement): Promise<void> {
  followToday();
  if (!place.querySelector('#actCalWrap')) {
    place.innerHTML = frame().text;
    place.querySelector<HTMLElement>('#actCalGrid')?.addEventListener('keydown', walkDays);
    takeDropped(place, takeFiles);
  }
  return loadActivitiesPanel();
}

function daysShown(): { from: string; to: string } {
  const keys = daysAround(_actState.cursor, _actState.view === 'week').map(_actDateKeyLocal);
  return { from: keys[0] ?? '', to: keys.at(-1) ?? '' };
}

/** The days that the latest load asked for; an answer to an earlier one is dropped. */
let asked = { from: '', to: '' };

function draw(): void {
  const { view, loaded, failure } = _actState;
  const focusAgain = rememberFocus();
  _actOpenOnlyPaint();
  _actSetViewButtons();
  _actRenderLegend();
  show('actCalWrap', view !== 'list' || failure !== '');
  show('actListWrap', view === 'list' && !failure);
  if (failure) {
    namePeriod();
    drawInto('actCalGrid', empty({ text: failure, action: tryAgain(call('loadActivitiesPanel')), alert: true }));
    drawInto('actAgenda', html``);
  } else if (!loaded) drawInto('actCalGrid', empty({ text: 'Loading activities…' }));
  else if (view === 'list') _actRenderList();
  else {
    drawInto('actListWrap', html``);
    (view === 'week' ? _actRenderWeek : _actRenderMonth)();
    _actRenderAgenda();
  }
  _actSelToggle();
  redrawDay();
  if (document.activeElement === document.body) focusAgain(document);
}

/** What the subscribed calendars last gave, and for which days. */
let lastGiven: { from: string; to: string; events: readonly ShownEvent[] } = { from: '', to: '', events: [] };

/** A slow calendar holds the user's own activities back for no longer than this. */
const patienceMs = 100;

/** Reads the days that show. A subscribed calendar that can't be read is left out; `force` has every subscribed calendar fetched anew. */
export async function loadActivitiesPanel(force = false): Promise<void> {
  _actState.view ||= 'month';
  const days = (asked = daysShown());
  if (!_actState.loaded) draw();
  const others = ask(calendarFeeds, { ...days, soon: '1', ...(force && { refresh: '1' }) });
  const own = await ask(activityList, { ...days, mode: on._zvUiMode() });
  const activities = own.ok ? own.activities : [];
  const take = (events: readonly ShownEvent[], isReading = false): void => {
    if (asked !== days) return;
    const failure = own.ok ? '' : own.error;
    Object.assign(_actState, { events: _actBuildEvents(activities, events), loaded: true, isReading, failure });
    draw();
  };
  const isSame = lastGiven.from === days.from && lastGiven.to === days.to;
  const meanwhile = setTimeout(take, patienceMs, isSame ? lastGiven.events : [], true);
  const show = (calendars: Awaited<typeof others>): boolean => {
    if (asked === days) _actState.feedFailure = calendars.ok ? '' : calendars.error;
    if (!calendars.ok) {
      take(isSame ? lastGiven.events : []);
      return false;
    }
    const { feeds, events } = calendars;
    const isReading = feeds.some((feed) => feed.isReading);
    if (asked === days) _actState.feeds = feeds;
    lastGiven = { ...days, events };
    take(events, isReading);
    return isReading;
  };
  const first = await others;
  clearTimeout(meanwhile);
  // Those that answer stand at once; one that doesn't follows, or says why not.
  if (show(first) && asked === days) show(await ask(calendarFeeds, days));
}

/** Draws at once what is known; days that were not read yet follow. */
export function _actRender(): void {
  void drawAndRead();
}

async function drawAndRead(): Promise<void> {
  draw();
  const { from, to } = daysShown();
  if (from !== asked.from || to !== asked.to) await loadActivitiesPanel();
}

async function fromToday(): Promise<void> {
  await drawAndRead();
  if (_actState.view === 'list') listFromToday();
}

function mark(control: Element, isOn: boolean): void {
  control.classList.toggle('on', isOn);
  control.ariaPressed = String(isOn);
}

export function _actSetViewButtons(): void {
  for (const one of document.querySelectorAll<HTMLElement>('[data-actview]')) mark(one, one.dataset['actview'] === _actState.view);
}

export function _actOpenOnlyPaint(): void {
  const control = document.getElementById('actOpenOnlyBtn');
  if (!control) return;
  mark(control, _actState.openOnly);
  control.title = _actState.openOnly
    ? 'Showing open activities only — click to include finished ones'
    : 'Hide activities you have already finished';
}

export function _actSetView(view: View): void {
  _actState.view = view;
  void fromToday();
}

export function _actStep(by: number): void {
  const { cursor, view } = _actState;
  _actState.cursor = view === 'week' ? daysAfter(cursor, 7 * by) : new Date(cursor.getFullYear(), cursor.getMonth() + by, 1, 12);
  document.getElementById('actListWrap')?.scrollTo(0, 0);
  _actRender();
}

export function _actToday(): void {
  _actState.cursor = new Date();
  void fromToday();
}

export function _actToggleOpenOnly(): void {
  _actState.openOnly = !_actState.openOnly;
  _actRender();
}

export function _actToggleSource(source: string): void {
  if (!_actState.hidden.delete(source)) _actState.hidden.add(source);
  _actRender();
}
