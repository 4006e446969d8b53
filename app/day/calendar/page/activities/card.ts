import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, figure, row } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import type { CardContext } from '#core/page/sections.ts';
import { type Activity, isDone, isToDo } from '#book/notes/shared/activity.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { clockText } from '#book/records/shared/time-of-day.ts';
import { clockOf, daysOf, dueOn } from '../../shared/activity-days.ts';
import { typeLabel } from '../../shared/activity-types.ts';
import { addForm } from './add-form.ts';
import type { Person } from './cache.ts';
import { daysUntil, dueLabel } from '../../shared/due.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    activities?: Activity[];
    /** The people who can be tagged on an account's activity. */
    activityContacts?: Person[];
  }
}

export function labelOfType(key = ''): string {
  return typeLabel(key, on._activityTypes) || 'Activity';
}
export function subjectOf({ subject, activityType }: Activity): string {
  return subject?.trim() || labelOfType(activityType);
}

/** A task to prepare for a meeting leads to that prep; "Prepare the quote" is none. */
const isPrep = ({ subject = '' }: Activity): boolean =>
  /^\s*(?:prep\b|prepare\s*(?:$|:|for\b|.*\b(?:meeting|call|demo|visit)\b))/i.test(subject);
const prepOf = ({
  subject,
  entityType,
  entityId,
  companyId,
  contactId,
  meetingStart,
  source,
  sourceMeetingId,
}: Activity): Partial<Activity> =>
  ({ subject, entityType, entityId, companyId, contactId, meetingStart, source, sourceMeetingId }) as Partial<Activity>;

type Tone = 'late' | 'soon' | 'muted';

function oneRow(activity: Activity, tone: Tone): Html {
  const { id, activityType, notes = '', assignee } = activity;
  const [subject, open] = [subjectOf(activity), isToDo(activity)];
  const tick = {
    type: 'checkbox',
    class: 'chk',
    'aria-label': `${subject}: done`,
    checked: !open,
    onchange: call('_activitySettle', id, open ? 'complete' : 'reopen', element),
  };
  const [told = ''] = notes.split('\n');
  // One that was taken from a note holds its sentence again.
  const more = told.replace(/[.!]+$/, '') === subject ? '' : told;
  const about = [more || labelOfType(activityType), assignee].filter(Boolean).join(' · ');
  const when = [open && dueLabel(dueOn(activity, _zvTodayLocal())), clockText(clockOf(activity))].filter(Boolean).join(' ');
  return row({
    title: html`<span class="cut">${subject}</span>`,
    detail: html`<span class="cut">${about}</span>${when && figure(when, tone)}`,
    mark: html`<input${attributes(tick)} />`,
    press: call('_activityDetailModal', id),
    ...(open &&
      isPrep(activity) && { actions: button({ label: 'Prepare', small: true, press: call('_zvOpenPrepTask', prepOf(activity)) }) }),
  });
}

/** A row that begins a group has its heading. */
interface Line {
  activity: Activity;
  tone: Tone;
  heading: string;
}

function group(title: string, tone: Tone, activities: readonly Activity[]): Line[] {
  return activities.map((activity, at) => ({ activity, tone, heading: at ? '' : `${title} (${activities.length})` }));
}

function line({ activity, tone, heading }: Line): Html {
  return html`${heading && html`<h3 class="group ${tone}">${heading}</h3>`}${oneRow(activity, tone)}`;
}

const mostDone = 20;
const placeOf = (activity: Activity): string => `${daysOf(activity).dateKey || '9'} ${clockOf(activity)}`;

/** What is to be done, the most pressing first, and what was done last behind its count. */
export function drawActivities(context: CardContext): Html {
  const { activities = [] } = context;
  const open = activities.filter(isToDo).toSorted((a, b) => placeOf(a).localeCompare(placeOf(b)));
  const done = activities.filter(isDone).toSorted((a, b) => (b.completedAt ?? b.date ?? '').localeCompare(a.completedAt ?? a.date ?? ''));
  const due = (fits: (days: number) => boolean): Activity[] => open.filter((one) => fits(daysUntil(dueOn(one, _zvTodayLocal()))));
  const first = button({ label: 'Add a task', small: true, press: call('_actAddOpen', element) });
  const [overdue, today, next] = [due((days) => days < 0), due((days) => days === 0), due((days) => days > 0 || Number.isNaN(days))];
  const lines = [...group('Overdue', 'late', overdue), ...group('Today', 'soon', today), ...group('Next', 'muted', next)];
  const latest = lateRows(done.slice(0, mostDone), (one) => oneRow(one, 'muted'), 3);
  return html`${addForm(context)}${lateRows(lines, line)}
    ${!open.length && empty({ text: 'Nothing is planned.', action: first })}
    ${done.length > 0 && html`<details class="older"><summary>Done (${done.length})</summary>${latest}</details>`}`;
}
