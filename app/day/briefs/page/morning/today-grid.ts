/** The tasks of today. The home page draws them too, before most of the app is there. */
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { card, empty, figure, row } from '#core/page/kit.ts';
import { grouped } from '#core/shared/counted.ts';
import { clockText } from '#book/records/shared/time-of-day.ts';
import { dueLabel } from '#day/calendar/shared/due.ts';
import type { TodayTask } from '../../shared/morning-brief.ts';

export type ShownTask = Pick<TodayTask, 'id' | 'subject' | 'dueDate' | 'overdue'> & Partial<TodayTask>;

function taskRow(task: ShownTask, isBrief: boolean): Html {
  const { id, subject, dueDate, overdue, linkedName = '', company = '', detail = '', meetingTime = '', doneBy } = task;
  const words = subject || 'Task';
  const about = [linkedName, company !== linkedName && company, doneBy].filter(Boolean).join(' · ');
  return row({
    title: html`<span class="cut">${words}</span>`,
    detail: html`<span class="cut">${about || detail.slice(0, 180)}</span>${figure([dueLabel(dueDate), clockText(meetingTime)].filter(Boolean).join(' '), overdue ? 'late' : 'soon')}`,
    mark: html`<input type="checkbox" class="chk" aria-label="${`${words}: done`}" onchange="${call('_briefTodayDone', id, element)}" />`,
    press: call('_briefTaskOpen', id),
    more: { 'data-task': id, ...(isBrief && { id: `btd_${id}` }) },
  });
}

const shown = 6;
/** Nobody works off more at a time; the next ones come as these are done. */
const most = 100;

function rows(tasks: readonly ShownTask[], isBrief: boolean, total: number = tasks.length): Html {
  const [rest, later] = [tasks.slice(shown, most), total - most];
  const older = html`<details class="older"><summary>${grouped(total - shown)} more</summary>${rest.map((one) => taskRow(one, isBrief))}${later > 0 && html`<p class="muted">${grouped(later)} more when these are done</p>`}</details>`;
  return html`${tasks.slice(0, shown).map((one) => taskRow(one, isBrief))}${rest.length > 0 && older}`;
}

/** The tasks of today and of the days before, the first of them at once. */
export function _briefTodayGrid(tasks: readonly ShownTask[], actions?: Html): Html {
  const body = tasks.length ? rows(tasks, false) : empty({ text: 'Nothing is due.' });
  return card({ title: 'Due today', count: tasks.length || undefined, ...(actions && { actions }), body });
}

/** The same on the brief, where a task that is done leaves its row. */
export function todayCard(tasks: readonly ShownTask[], total: number = tasks.length): Html {
  const none = html`<div id="briefTodayEmpty" ${tasks.length > 0 && 'hidden'}>${empty({ text: 'Nothing is due.' })}</div>`;
  return card({
    title: 'Due today',
    count: total || undefined,
    body: html`<div id="briefTodayRows">${rows(tasks, true, total)}</div>${none}`,
  });
}
