import type { App } from '#core/server/app.ts';
import type { Store } from '#core/server/store.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { localClock } from '../../shared/activity-days.ts';
import type { Attendee } from '../../shared/meeting.ts';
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
      if (!activity || !event) continue;
      const changes = { ...changesOf(activity, event, isNewerHere(activity, askedAt), now()), ...guestChanges(store, activity, event) };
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
    // Whoever takes up a meeting that was called off has their reasons.
    const isSettled = activity.status === 'cancelled' || activity.status === 'done' || Boolean(activity.gcalCancelledAt);
    return isSettled ? {} : { status: 'cancelled', gcalCancelledAt: new Date(now).toISOString() };
  }
  const changes: Partial<Activity> = isNewerHere ? {} : { ...timeChanges(activity, event) };
  const subject = (event.summary ?? '').slice(0, 300);
  if (!isNewerHere && subject && subject !== activity.subject) changes.subject = subject;

  const meetingUrl = linkOf(event);
  if (meetingUrl && meetingUrl !== activity.meetingUrl) changes.meetingUrl = meetingUrl;
  return changes;
}

const addressOf = (guest: unknown): string =>
  firstAddress(typeof guest === 'string' ? guest : String((Object(guest) as Partial<Attendee>).email ?? ''));

/** The guests and their answers as Google has them. Prep and the thank-you go by who is on the meeting: it follows, with the contacts `picked` now. */
export function guestChanges(store: Store, activity: Activity, event: GoogleEvent, picked: readonly string[] = []): Partial<Activity> {
  if (event.status === 'cancelled') return {};
  const { attendees, contactId = '', contactIds = [], gcalResponses: before = [] } = activity;
  const gcalResponses = guestsOf(event)
    .filter(({ self }) => !self)
    .map(({ email, name, response }) => ({ email, name, response }));
  if (JSON.stringify(gcalResponses) === JSON.stringify(before)) return {};
  const invited = new Set(gcalResponses.map(({ email }) => email));
  const gone = new Set(before.flatMap(({ email }) => (invited.has(email) ? [] : email)));
  const listed = Array.isArray(attendees) ? (attendees as unknown[]) : [];
  const known = new Set(listed.map(addressOf));
  const added = gcalResponses.filter(({ email }) => !known.has(email)).map(({ email, name }) => ({ email, name }));
  const earlier = contactIds.length ? contactIds : [contactId].filter(Boolean);
  const staying = store.findLeanIds('contact', earlier).flatMap(({ id, email = '' }) => (gone.has(firstAddress(email)) ? [] : id));
  const people = [...new Set([...staying, ...picked])];
  return {
    gcalResponses,
    attendees: [...listed.filter((guest) => !gone.has(addressOf(guest))), ...added],
    // The last of them keeps the meeting on a page.
    ...(people[0] && (gone.size || picked.length) && { contactIds: people, contactId: people.includes(contactId) ? contactId : people[0] }),
  };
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
