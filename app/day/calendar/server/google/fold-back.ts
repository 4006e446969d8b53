import type { App } from '#core/server/app.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { localClock } from '../../shared/activity-days.ts';
import { type GoogleEvent, guestsOf, linkOf } from './events.ts';

/** An edit made here may not have reached Google yet. */
const settledMs = 120_000;

/** Writes what Google says onto the meetings that were sent through it. Its own writes are no edits of the user's. */
export interface Fold {
  foldBack(items: readonly GoogleEvent[], askedAt?: number): Promise<number>;
  /** Notes on a meeting how its event in Google stands. */
  note(id: string, fields: Partial<Activity>): Promise<void>;
}

export function makeFold({ store, now }: Pick<App, 'store' | 'now'>): Fold {
  /** When each meeting was last written here, by its id. */
  const ownWrites = new Map<string, string | undefined>();
  async function write(id: string, fields: Partial<Activity>): Promise<void> {
    const written = await store.patch('activity', id, fields, { actor: 'system' });
    ownWrites.set(id, written?.updatedAt);
  }

  /** Whether what stands here is newer than what Google said when it was asked. */
  function isNewerHere({ id, gcalError, updatedAt = '', gcalSyncedAt = '' }: Activity, askedAt: number): boolean {
    if (gcalError || Date.parse(gcalSyncedAt) > askedAt) return true;
    const isOwnWrite = updatedAt === gcalSyncedAt || ownWrites.get(id) === updatedAt;
    return !isOwnWrite && now() - Date.parse(updatedAt) < settledMs;
  }

  async function foldBack(items: readonly GoogleEvent[], askedAt = now()): Promise<number> {
    const events = new Map(items.flatMap((event) => (event.id ? [[event.id, event] as const] : [])));
    if (!events.size) return 0;
    const sent = await store.findAny('activity', { gcalEventId: [...events.keys()] });
    let count = 0;
    for (const { id } of sent) {
      // Read anew, for the user may have changed it while the others were written.
      const activity = store.get('activity', id);
      const event = events.get(activity?.gcalEventId ?? '');
      const changes = activity && event ? changesOf(activity, event, isNewerHere(activity, askedAt), now()) : {};
      if (!Object.keys(changes).length) continue;
      const written = await write(id, { ...changes, gcalSyncedAt: new Date(now()).toISOString() }).then(
        () => true,
        () => false,
      );
      if (written) count++;
    }
    return count;
  }
  return { foldBack, note: write };
}

function changesOf(activity: Activity, event: GoogleEvent, isNewerHere: boolean, now: number): Partial<Activity> {
  if (event.status === 'cancelled') {
    const isOver = activity.status === 'cancelled' || activity.status === 'done';
    return isOver ? {} : { status: 'cancelled', gcalCancelledAt: new Date(now).toISOString() };
  }
  const changes: Partial<Activity> = isNewerHere ? {} : { ...timeChanges(activity, event) };
  const subject = (event.summary ?? '').slice(0, 300);
  if (!isNewerHere && subject && subject !== activity.subject) changes.subject = subject;

  const meetingUrl = linkOf(event);
  if (meetingUrl && meetingUrl !== activity.meetingUrl) changes.meetingUrl = meetingUrl;
  const answers = guestsOf(event)
    .filter(({ self }) => !self)
    .map(({ email, name, response }) => ({ email, name, response }));
  if (JSON.stringify(answers) !== JSON.stringify(activity.gcalResponses ?? [])) changes.gcalResponses = answers;
  return changes;
}

function timeChanges({ meetingStart = '', meetingEnd = '' }: Activity, { start, end }: GoogleEvent): Partial<Activity> {
  const [from, to] = [Date.parse(start?.dateTime ?? ''), Date.parse(end?.dateTime ?? '')];
  const changes: Partial<Activity> = {};
  if (from && from !== Date.parse(meetingStart)) {
    const at = new Date(from);
    Object.assign(changes, { meetingStart: at.toISOString(), dueDate: localDay(at), meetingTime: localClock(at) });
  }
  if (to && to !== Date.parse(meetingEnd)) changes.meetingEnd = new Date(to).toISOString();
  if (from && to && Object.keys(changes).length) changes.meetingDurationMin = Math.max(1, Math.round((to - from) / 60_000));
  return changes;
}
