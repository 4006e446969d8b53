import { drawInto, rewriteInto, show } from '#core/page/form-lines.ts';
import { call, event } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, row, partHead, tryAgain } from '#core/page/kit.ts';
import { fillRows, lateRows } from '#core/page/late-rows.ts';
import { counted } from '#core/shared/counted.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import type { ShownFeed } from '../../shared/feeds.ts';
import { _ACT_MO, _ACT_WD, _actDateKeyLocal, _actFmtTime, daysAfter, daysAround, dayTitle, monthAndDay } from './days.ts';
import { _actBucket, _actState, _actVisible, type DayEntry, ownSource } from './entries.ts';

const mostChips = 3;
const mostOnAgenda = 30;

export const swatch = (color: string): Html => html`<span class="cal-swatch" style="--hue:${color}"></span>`;

export function timesOf({ allDay, startMs, endMs, _until }: DayEntry): string {
  if (_until) return `Until ${_actFmtTime(_until)}`;
  return allDay ? 'All day' : `${_actFmtTime(startMs)}${endMs ? ` – ${_actFmtTime(endMs)}` : ''}`;
}

export function entryRow(entry: DayEntry, before?: Html): Html {
  const { _i, title, done, color, calName, sub } = entry;
  return row({
    title: done ? html`<s class="cut muted">${title}</s><span class="unseen">, done</span>` : title,
    detail: [timesOf(entry), calName, sub].filter(Boolean).join(' · '),
    mark: html`${before}${swatch(color)}`,
    press: call('_actEventClick', _i),
  });
}

export function _actEvChip({ _i, title, allDay, startMs, color, done, calName, _spanIdx = 1, _spanLen = 1 }: DayEntry): Html {
  const first = allDay ? title : `${_actFmtTime(startMs)} ${title}`;
  const later = _spanIdx < _spanLen ? '… cont.' : '… ends';
  const given = {
    type: 'button',
    class: ['cal-chip', _spanIdx > 1 && 'later', _spanIdx < _spanLen && 'goes-on', done && 'done'].filter(Boolean).join(' '),
    style: `--hue:${color}`,
    title: [title, done && 'done', _spanLen > 1 && `day ${_spanIdx} of ${_spanLen}`, calName].filter(Boolean).join(' — '),
    onclick: call('_actEventClick', _i),
  };
  return html`<button${attributes(given)}>${_spanIdx > 1 ? later : first}</button>`;
}

/** Its number is a button, so that the keyboard reaches the day too. */
function cell(day: Date, head: string, content: Html, isOutside = false): Html {
  const key = _actDateKeyLocal(day);
  const press = call('_actCellClick', key, event);
  const classes = ['cal-day', key === _actDateKeyLocal(Date.now()) && 'today', isOutside && 'outside'].filter(Boolean).join(' ');
  return html`<div class="${classes}" data-day="${key}" onclick="${press}">
    <div class="cal-day-head">${head}<button type="button" class="cal-date num" aria-label="${dayTitle(key)}">${day.getDate()}</button></div>${content}
  </div>`;
}

/** Says which week or month shows, also where its entries could not be read. */
export function namePeriod(): void {
  const { cursor, view } = _actState;
  const week = (): string => weekWords(daysAfter(cursor, -cursor.getDay()), daysAfter(cursor, 6 - cursor.getDay()));
  rewriteInto('actPeriodLabel', html`${view === 'week' ? week() : `${_ACT_MO[cursor.getMonth()]} ${cursor.getFullYear()}`}`);
}

export function _actRenderMonth(): void {
  const [{ cursor }, byDay] = [_actState, _actBucket()];
  const cells = daysAround(cursor, false).map((day) => {
    const entries = byDay.get(_actDateKeyLocal(day)) ?? [];
    const more = entries.length > mostChips && html`<span class="cal-more">+${entries.length - mostChips} more</span>`;
    return cell(day, '', html`${entries.slice(0, mostChips).map(_actEvChip)}${more}`, day.getMonth() !== cursor.getMonth());
  });
  namePeriod();
  rewriteInto(
    'actCalGrid',
    html`<div class="cal-month">${_ACT_WD.map((name) => html`<div class="cal-weekday">${name.slice(0, 3)}</div>`)}${cells}</div>`,
  );
}

const dayOfYear = localFormat('en', { dateStyle: 'medium' });

/** With two years to name, the months are short: the heading must keep its line. */
function weekWords(start: Date, end: Date): string {
  if (start.getFullYear() !== end.getFullYear()) return `${dayOfYear.format(start)} – ${dayOfYear.format(end)}`;
  const until = end.getMonth() === start.getMonth() ? end.getDate() : monthAndDay(end);
  return `${monthAndDay(start)} – ${until}, ${end.getFullYear()}`;
}

export function _actRenderWeek(): void {
  const [{ cursor }, byDay] = [_actState, _actBucket()];
  const columns = daysAround(cursor, true).map((day) => {
    const chips = byDay.get(_actDateKeyLocal(day))?.map(_actEvChip) ?? html`<span class="cal-more">—</span>`;
    return cell(day, _ACT_WD[day.getDay()]?.slice(0, 3) ?? '', html`${chips}`);
  });
  namePeriod();
  rewriteInto('actCalGrid', html`<div class="cal-week">${columns}</div>`);
}

/** What these days hold, in their order; a run of days stands once, on the first of them. */
function entriesOn(days: readonly Date[]): DayEntry[] {
  const [byDay, seen] = [_actBucket(), new Set<number>()];
  return days.flatMap((day) => byDay.get(_actDateKeyLocal(day)) ?? []).filter(({ _i }) => !seen.has(_i) && seen.add(_i));
}

function underDays(entries: readonly DayEntry[], draw: (entry: DayEntry) => Html, none: string): Html {
  if (!entries.length) return empty({ text: none, action: button({ label: 'Add a task', small: true, press: call('_actAddTask', '') }) });
  const lines = entries.map((entry, at) => ({ entry, isFirst: entry.dateKey !== entries[at - 1]?.dateKey }));
  return lateRows(lines, ({ entry, isFirst }) => html`${isFirst && partHead({ title: dayTitle(entry.dateKey) })}${draw(entry)}`);
}

/** What is still to come on the days shown; all of it once they have passed. */
export function _actRenderAgenda(): void {
  const days = daysAround(_actState.cursor, _actState.view === 'week');
  const coming = days.filter((day) => _actDateKeyLocal(day) >= _actDateKeyLocal(Date.now()));
  const entries = entriesOn(coming.length ? coming : days);
  const rows = underDays(entries.slice(0, mostOnAgenda), (entry) => entryRow(entry), 'Nothing scheduled.');
  const more = entries.length - mostOnAgenda;
  const toList = more > 0 && button({ label: `${more} more in the list`, small: true, press: call('_actSetView', 'list') });
  rewriteInto('actAgenda', html`${rows}${toList}`);
}

export const tickedIds = (): string[] =>
  [...document.querySelectorAll<HTMLElement>('[data-actsel]:checked')].map(({ dataset }) => dataset['actsel'] ?? '');

export function _actSelToggle(): void {
  const count = tickedIds().length;
  show('actSelBar', count > 0);
  show('actLegend', count === 0);
  rewriteInto('actSelN', html`${count} selected`);
}

const entriesOfMonth = ({ cursor } = _actState): DayEntry[] =>
  entriesOn(daysAround(cursor, false).filter((day) => day.getMonth() === cursor.getMonth()));

/** Brings today, or the next day that holds something, to the top of the list. */
export function listFromToday(): void {
  const place = document.getElementById('actListWrap');
  const days = [...new Set(entriesOfMonth().map(({ dateKey }) => dateKey))];
  const at = days.findIndex((day) => day >= _actDateKeyLocal(Date.now()));
  if (!place) return;
  if (at > 0) fillRows(place);
  const head = place.querySelectorAll('h2')[Math.max(0, at)];
  place.scrollTop += (head?.getBoundingClientRect().top ?? 0) - place.getBoundingClientRect().top;
}

/** The month of the cursor. What was ticked stays so when somebody else's change draws it anew. */
export function _actRenderList(): void {
  const ticked = new Set(tickedIds());
  const box = ({ ref, title }: DayEntry): Html => {
    if (!ref) return html`<span class="cal-no-box"></span>`;
    const given = { 'data-actsel': ref.id, 'aria-label': `Select ${title}`, checked: ticked.has(ref.id), onchange: call('_actSelToggle') };
    return html`<input type="checkbox" class="chk"${attributes(given)} />`;
  };
  namePeriod();
  drawInto(
    'actListWrap',
    underDays(entriesOfMonth(), (entry) => entryRow(entry, box(entry)), 'Nothing scheduled this month.'),
  );
  if (ticked.size) fillRows(document.getElementById('actListWrap') ?? document);
}

function legendItem({ id, name, color, error }: ShownFeed): Html {
  const given = {
    class: 'btn small',
    title: 'Click to show/hide',
    'aria-pressed': String(!_actState.hidden.has(id)),
    onclick: call('_actToggleSource', id),
  };
  return html`<button type="button"${attributes(given)}>${swatch(color)}<span class="${error && 'late'}">${name}${error && ' (error)'}</span></button>`;
}

export function _actRenderLegend(): void {
  const { feeds, isReading, view, failure, feedFailure } = _actState;
  const items = [ownSource, ...feeds].map(legendItem);
  // Around its month, the grid also shows days of the months beside it.
  const shown = view === 'list' ? entriesOfMonth() : _actVisible();
  const unread =
    !failure &&
    feedFailure &&
    html`<span class="late" role="alert">Your calendars could not be read</span>${tryAgain(call('loadActivitiesPanel', true))}`;
  const count = !failure && html`<span class="num muted">${counted(shown.length, 'event')}</span>`;
  rewriteInto(
    'actLegend',
    html`${items}${isReading && html`<span class="muted" role="status">Reading your calendars…</span>`}${unread}<span class="grow"></span>${count}`,
  );
}
