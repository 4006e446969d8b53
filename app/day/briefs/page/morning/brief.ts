import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { card, empty, figure, row, tryAgain, waitingRows } from '#core/page/kit.ts';
import { dueLabel } from '#day/calendar/shared/due.ts';
import { shortMoney } from '#book/records/shared/short-money.ts';
import type { DueTask } from '#day/start/shared/tasks-due.ts';
import { type BriefItem, type BriefMeeting, type MorningBrief, morningBrief } from '../../shared/morning-brief.ts';
import { skinBrief } from '../skin/skin.ts';

/** The brief that was drawn last. */
export let _briefData: MorningBrief | undefined;

function item({ type, id, name, why, amount, day }: BriefItem): Html {
  const late = day !== undefined && dueLabel(day).endsWith('overdue');
  return row({
    title: html`<span class="cut">${name}</span>`,
    detail: html`<span class="cut">${why}</span>${day && figure(dueLabel(day), late ? 'late' : 'soon')}`,
    ...(amount && { figure: shortMoney(amount) }),
    press: call('_openEntityPage', type, id),
  });
}

function section(key: 'hot' | 'stalling' | 'closing', title: string, { [key]: items, summary }: MorningBrief): Html | '' {
  return (items.length > 0 && card({ title, count: summary[key], body: items.map(item), more: { 'data-zvbsec': key } })) || '';
}

function task({ id, subject, who, due, overdue, ref }: DueTask): Html {
  const words = subject || 'Task';
  return row({
    title: html`<span class="cut">${words}</span>`,
    detail: html`<span class="cut">${who}</span>${figure(dueLabel(due), overdue ? 'late' : 'soon')}`,
    mark: html`<input type="checkbox" class="chk" aria-label="${`${words}: done`}" onchange="${call('_activitySettle', id, 'complete', element)}" />`,
    ...(ref && { press: call('_openEntityPage', ref.type, ref.id) }),
  });
}

const shown = 6;
/** Nobody works off more at a time; the next ones come as these are done. */
const most = 100;

/** The tasks of today and of the days before, the first of them at once. */
export function _briefTodayGrid(tasks: readonly DueTask[], actions?: Html): Html {
  const [rest, later] = [tasks.slice(shown, most), tasks.length - most];
  const older = html`<details class="older"><summary>${tasks.length - shown} more</summary>${rest.map(task)}${later > 0 && html`<p class="muted">${later} more when these are done</p>`}</details>`;
  const rows = html`${tasks.slice(0, shown).map(task)}${rest.length > 0 && older}`;
  return card({
    title: 'Due today',
    count: tasks.length || undefined,
    ...(actions && { actions }),
    body: tasks.length ? rows : empty({ text: 'Nothing is due.' }),
  });
}

const clock = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });

function meeting({ title, start, ref }: BriefMeeting): Html {
  return row({
    title: html`<span class="cut">${title}</span>`,
    detail: figure(clock.format(new Date(start))),
    ...(ref && { press: call('_openEntityPage', ref.type, ref.id) }),
  });
}

const day = new Intl.DateTimeFormat(undefined, { weekday: 'long', month: 'long', day: 'numeric' });

function write(brief: MorningBrief, now = new Date()): Html {
  const { today, meetings } = brief;
  const work = [
    section('closing', 'Closing this week', brief),
    section('stalling', 'Deals that have gone quiet', brief),
    section('hot', 'Leads that fit', brief),
  ].filter(Boolean);
  return html`<div>
    <header data-zvb="head"><h1>${now.getHours() < 12 ? 'Morning Focus' : 'Mid-Day Reset'}</h1><span class="muted">${day.format(now)}</span></header>
    <p data-zvb="line">${today.length} due, ${meetings.length} meetings</p>
    <div id="briefQvlMount" hidden></div>
    <div data-zvb="lanes"><div data-zvb="main">${work.length > 0 ? work : empty({ text: 'No deal and no lead waits for you.' })}</div>
      <div data-zvb="side">${_briefTodayGrid(today)}
        ${card({ title: 'Meetings', count: meetings.length || undefined, body: meetings.length ? meetings.map(meeting) : empty({ text: 'No meetings today.' }) })}</div></div>
  </div>`;
}

/** Draws the brief anew from what is known of it. */
export function _briefRenderFromCache(): void {
  const body = document.getElementById('briefBody');
  if (!body || !_briefData) return;
  body.innerHTML = write(_briefData).text;
  skinBrief();
  void on._qvlWaitingInto('briefQvlMount');
}

/** Asks for the day's brief and draws it; one that shows stays until then. */
export async function _briefRenderPage(): Promise<void> {
  const body = document.getElementById('briefBody');
  if (!body) return;
  if (!body.firstElementChild) body.innerHTML = waitingRows({ title: 'Loading your brief…', rows: 6 }).text;
  const answer = await ask(morningBrief, {});
  if (!answer.ok)
    return void (body.innerHTML = empty({
      text: 'Could not load the brief.',
      action: tryAgain(call('_briefRenderPage')),
      alert: true,
    }).text);
  _briefData = answer;
  _briefRenderFromCache();
}

export async function openBrief(place: HTMLElement): Promise<void> {
  if (!place.querySelector('#briefBody')) place.innerHTML = '<div id="briefBody"></div>';
  await _briefRenderPage();
}
