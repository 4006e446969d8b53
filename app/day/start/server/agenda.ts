/** The activities by what the start page asks of them: what is to be done, what is held when, what was done. */
import type { App } from '#core/server/app.ts';
import { provide, service, type Provided, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import type { Lite, Store } from '#core/server/store.ts';
import { isTableName } from '#core/shared/records.ts';
import { isOver } from '#book/notes/shared/activity.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { type Fields, firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { daysOf, dueOn } from '#day/calendar/shared/activity-days.ts';
import { typeLabel } from '#day/calendar/shared/activity-types.ts';
import { dueDay as dayOfDue } from '#day/calendar/shared/due.ts';
import { isMeeting } from '#day/meetings/shared/log.ts';
import { wall } from '#mail/filing/server/door.ts';
import { doneByOther, ownTasks, teammates } from '#team/sync/server/door.ts';
import type { RecordRef } from '../shared/view.ts';

const fields = [
  'subject',
  'status',
  'dueDate',
  'endDate',
  'meetingStart',
  'meetingEnd',
  'allDay',
  'contactId',
  'companyId',
  'opportunityId',
  'entityType',
  'entityId',
  'activityType',
  'meetingUrl',
  'joinUrl',
  'completedAt',
  'outcome',
  'afterAt',
  'prepAt',
  'transcriptId',
  'readerName',
  'assignee',
  'syncedFromInstall',
  'space',
] as const;
export type Task = Readonly<Lite<(typeof fields)[number]>>;

export interface Agenda {
  /** Open tasks that have a day, by that day; the earliest first. Errands of the user's own life are none. */
  tasks: readonly Task[];
  /** By the day on which they begin; also those of the user's own life, for their hours are taken. */
  meetings: ReadonlyMap<string, readonly Task[]>;
  /** Those of them that run over several days. */
  long: readonly Task[];
  /** How many tasks were done on a day. */
  done: ReadonlyMap<string, number>;
}
export const agenda: Service<() => Promise<Agenda>> = service('the agenda');

/** The day on which a task is due. */
export const dueDay = ({ dueDate }: Pick<Task, 'dueDate'>): string => dayOfDue(dueDate);

/** A task's own words; one that was planned without any goes by what it is, such as "Call". */
export const titleOf = ({ subject, activityType }: Partial<Task>): string => String(subject ?? '') || typeLabel(String(activityType ?? ''));

/** Whether a row is a meeting, and not a task that was given an hour. */
export function isHeld({ meetingStart, activityType }: Lite<'meetingStart' | 'activityType'>): boolean {
  return isMeeting({ meetingStart: String(meetingStart ?? ''), activityType: String(activityType ?? '') });
}

/** A task that is still to do by a day. */
function isUndone(task: Task): boolean {
  return Boolean(task.dueDate) && !isHeld(task) && !isOver(task);
}

/** Whether a task is to be done by today. */
export function isOpenTask(task: Task, today: string): boolean {
  return isUndone(task) && dueDay(task) <= today;
}

async function read(store: Store, isOwn: (task: Task) => boolean, isErrand: (task: Task) => boolean): Promise<Agenda> {
  const tasks: { due: string; task: Task }[] = [];
  const meetings = new Map<string, Task[]>();
  const long: Task[] = [];
  const done = new Map<string, number>();
  await eachInSteps(await store.findLiteSoon('activity', fields), (row) => {
    // What colleagues did and whom they met is on their agenda.
    if (!isOwn(row)) return;
    if (isUndone(row)) {
      if (!isErrand(row)) tasks.push({ due: dueDay(row), task: row });
    } else if (isHeld(row) && row.status !== 'cancelled') {
      const { dateKey: day, endKey } = daysOf(row);
      if (endKey) long.push(row);
      const held = meetings.get(day);
      if (held) held.push(row);
      else meetings.set(day, [row]);
    }
    // What the reader of a page logged there was not done by the user.
    if (row.status !== 'done' || !row.completedAt || isHeld(row) || row.readerName) return;
    const day = _cfDayOf(String(row.completedAt));
    done.set(day, (done.get(day) ?? 0) + 1);
  });
  const sorted = tasks.toSorted((a, b) => (a.due < b.due ? -1 : Number(a.due > b.due)));
  return { tasks: sorted.map(({ task }) => task), meetings, long, done };
}

export const agendaService: Provided = provide(agenda, (app: App) => {
  const { store } = app;
  const own = (): ReadonlySet<string> => app.use(teammates).ownInstalls();
  return keptBy(
    app,
    'the agenda',
    () => [store.tableVersion('activity'), app.use(wall).version(), ...own()].join(' '),
    async () => read(store, ownTasks(app), await app.use(wall).errands()),
  );
});

/** The tasks that are due by today, the oldest first. One that runs over several days is due on each of them, after that day's own. */
export async function dueTasks(app: App): Promise<{ today: string; tasks: Task[] }> {
  const today = localDay(new Date(app.now()));
  const { tasks } = await app.use(agenda)();
  const later = tasks.findIndex((task) => !isOpenTask(task, today));
  const due = tasks.slice(0, later < 0 ? undefined : later);
  const long = due.flatMap((task) => {
    const { dueDate, endDate } = task;
    return endDate ? { ...task, dueDate: dueOn({ dueDate, endDate }, today) } : [];
  });
  if (!long.length) return { today, tasks: due };
  const all = [...due.filter(({ endDate }) => !endDate), ...long];
  return { today, tasks: all.toSorted((a, b) => dueDay(a).localeCompare(dueDay(b))) };
}

/** The record that an activity is about. */
export function refOf({ entityType, entityId, contactId, opportunityId, companyId }: Partial<Task>): RecordRef | undefined {
  if (entityType && entityId) return { type: String(entityType), id: String(entityId) };
  const [type, id] = contactId ? ['contact', contactId] : opportunityId ? ['opportunity', opportunityId] : ['company', companyId];
  return id ? { type, id: String(id) } : undefined;
}

/** The records that a task is about, each empty where there is none. With one `memo` for several tasks each is read once. */
export function aboutOf(store: Store, task: Partial<Task>, memo: Map<string, Fields>): Record<'other' | 'person' | 'company', Fields> {
  const read_ = (type: string, id: unknown): Fields => {
    if (!id || !isTableName(type)) return {};
    const key = `${type}:${String(id)}`;
    const known = memo.get(key) ?? { ...store.get(type, String(id)) };
    memo.set(key, known);
    return known;
  };
  const ref = refOf(task);
  const isAtAccount = ref !== undefined && isAccount(ref.type);
  const other = ref && ref.type !== 'contact' && !isAtAccount ? read_(ref.type, ref.id) : {};
  const person = read_('contact', ref?.type === 'contact' ? ref.id : task.contactId || other['contactId']);
  const accountId = isAtAccount
    ? ref.id
    : task.companyId || firstText(other, 'companyId', 'partnerId') || firstText(person, 'companyId', 'partnerId');
  const company = read_('company', accountId);
  return { other, person, company: company['id'] ? company : read_('partner', accountId) };
}

/** The line under a task: whose it is, and who does it in the user's place. */
export function linesOfTasks(app: App, memo: Map<string, Fields> = new Map()): (task: Task) => string {
  const doer = doneByOther(app);
  return (task) => [actWho(app.store, task, memo), doer(task)].filter(Boolean).join(' · ');
}

/** Whose a task is: the person, another record it is about, and the company, without what the subject says already. */
export function actWho(store: Store, task: Partial<Task> | null | undefined, memo: Map<string, Fields> = new Map()): string {
  if (!task) return '';
  const { other, person, company } = aboutOf(store, task, memo);
  const names = [
    displayName('contact', person),
    firstText(other, 'name', 'title', 'subject', 'companyName'),
    firstText(company, 'companyName', 'name') || firstText(person, 'company'),
  ];
  const said = String(task.subject ?? '').toLowerCase();
  return [...new Set(names)].filter((name) => name && !said.includes(name.toLowerCase())).join(' · ');
}
