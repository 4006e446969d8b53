// What a user has still to do never leaves their computer, so the one that replaces a lost one gets it apart from the records.
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { isOver, type Activity } from '#book/notes/shared/activity.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { packed, unpacked, type HandOver } from '#team/policy/server/door.ts';
import { recordSync } from '../door.ts';
import { _rsCfg } from '../view.ts';
import { _rsAudOf, isAboutNothing } from './audience.ts';

/** What a computer may leave is limited; the latest matter most. */
const mostTasks = 1000;
/** They share most of their words, and take less room together. */
const together = 50;

interface LeftTasks {
  /** Whose they were. */
  email: string;
  tasks: Activity[];
}

/** Those on accounts that reach colleagues: the others don't come back either. */
async function openTasks(app: App): Promise<Activity[]> {
  const { store, use } = app;
  const [view, sync] = [use(_rsCfg)(), use(recordSync)];
  const sides = await sync.sideMap();
  const rows = await store.findLiteSoon('activity', ['status', 'syncedFromInstall', 'updatedAt']);
  const open = rows.filter((row) => !row.syncedFromInstall && !isOver(row));
  const tasks: Activity[] = [];
  for (const { id } of open.toSorted((a, b) => String(b.updatedAt).localeCompare(String(a.updatedAt)))) {
    if (tasks.length === mostTasks) break;
    await pause();
    const task = store.get('activity', id) as (Activity & AnyRecord) | null;
    // What an AI put up for review is nobody's task yet; what is kept to oneself leaves no computer.
    const isTheirs = task && !task['_pendingConfirm'] && !task.teamSyncOff && sync.sideOk('activity', task, sides);
    if (isTheirs && (isAboutNothing('activity', task) ? view.enabled : _rsAudOf(app, 'activity', task, view))) tasks.push(task);
  }
  return tasks;
}

async function keep(app: App): Promise<string[]> {
  const [email, tasks, kept] = [comparable(app.loadConfig().userEmail), await openTasks(app), [] as string[]];
  for (let from = 0; from < tasks.length; from += together)
    kept.push(await packed({ email, tasks: tasks.slice(from, from + together) } satisfies LeftTasks));
  return kept;
}

/** A meeting's event stands on the calendar of whoever made it, and on no colleague's. */
function withoutEvent(task: Activity): Activity {
  return Object.fromEntries(Object.entries(task).filter(([field]) => !field.startsWith('gcal'))) as unknown as Activity;
}

export const handOver: HandOver = {
  kind: 'tasks',
  keep,
  async take({ store, loadConfig }, kept) {
    const { email, tasks } = await unpacked<LeftTasks>(kept);
    const isSameUser = email === comparable(loadConfig().userEmail);
    // What is about no record may be of the other's own life.
    const theirs = isSameUser ? tasks : tasks.filter((task) => !isAboutNothing('activity', task as AnyRecord));
    const missing = theirs.filter(({ id }) => !store.get('activity', id));
    for (const task of missing) await store.put('activity', isSameUser ? task : withoutEvent(task), { actor: 'sync' });
    return missing.length ? 'took' : 'have';
  },
};
