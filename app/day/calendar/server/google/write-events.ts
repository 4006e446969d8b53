import { randomUUID } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { retries, type Retried } from '#core/server/retries.ts';
import { isUnreached, reasonOf } from '#core/server/trouble.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { tokens } from '#mail/mailbox/server/door.ts';
import type { EventToAdd } from '../../shared/google.ts';
import { _tzNormalize } from '../../shared/time-zones.ts';
import { endAfter, momentOf, readWhen, zoneIn } from '../../shared/written-time.ts';
import { googleCal, type GoogleCal, type GoogleStep, type Invitation, type InvitationSent } from '../door.ts';
import { type Asker, call, type Called, type Failed, googleAccount, tokenOf } from './api.ts';
import { type GoogleEvent, linkOf } from './events.ts';
import type { Fold } from './fold-back.ts';

export const eventPath = (id: string): string => `/calendars/primary/events/${encodeURIComponent(id)}`;

type Made = { ok: true; eventId: string; meetUrl: string; htmlLink: string } | Failed;

function eventOf({ subject, description = '', location = '', start, end, attendees }: Invitation): object {
  return {
    summary: (subject || 'Meeting').slice(0, 300),
    description: description.slice(0, 8000),
    ...(location && { location: location.slice(0, 300) }),
    start: { dateTime: start },
    end: { dateTime: end },
    attendees: attendees
      .filter(({ email }) => email.trim())
      .map(({ email, name }) => ({ email: email.trim(), ...(name && { displayName: name }) })),
  };
}

/** Google mails the guests. Where `id` is on the calendar already, its answer was lost: the guests have that event. */
async function createEvent(app: Asker, token: string, id: string, given: Invitation): Promise<Made> {
  const [event, options] = [eventOf(given), 'conferenceDataVersion=1&sendUpdates=all'];
  const conference = { createRequest: { requestId: `zv-${id}`, conferenceSolutionKey: { type: 'hangoutsMeet' } } };
  const body = { id, ...event, ...(given.meet !== false && { conferenceData: conference }) };
  let made = await call<GoogleEvent>(app, token, 'POST', `/calendars/primary/events?${options}`, body);
  if (!made.ok && made.status === 409) made = await call<GoogleEvent>(app, token, 'PATCH', `${eventPath(id)}?${options}`, event);
  if (!made.ok) return made;
  return { ok: true, eventId: made.json.id ?? id, meetUrl: linkOf(made.json), htmlLink: made.json.htmlLink ?? '' };
}

type Changes = Partial<Record<'subject' | 'description' | 'location' | 'start' | 'end', string>>;

async function patchEvent(
  app: Asker,
  token: string,
  id: string,
  { subject, description, location, start, end }: Changes,
): Promise<Called<GoogleEvent> | { ok: true; nothing: true }> {
  const body = {
    ...(subject !== undefined && { summary: subject.slice(0, 300) }),
    ...(description !== undefined && { description: description.slice(0, 8000) }),
    ...(location !== undefined && { location: location.slice(0, 300) }),
    ...(start !== undefined && { start: { dateTime: start } }),
    ...(end !== undefined && { end: { dateTime: end } }),
  };
  if (!Object.keys(body).length) return { ok: true, nothing: true };
  return call<GoogleEvent>(app, token, 'PATCH', `${eventPath(id)}?sendUpdates=all`, body);
}

/** Not yet over: by its end, or by its start when it has none. */
export function ahead({ meetingStart = '', meetingEnd = '' }: Activity, now: number): boolean {
  return (Date.parse(meetingEnd) || Date.parse(meetingStart)) > now;
}

const sameMoment = (one = '', other = ''): boolean => one === other || Date.parse(one) === Date.parse(other);

/** What Google holds of a meeting and is different now. */
function changesFor(before: Activity, after: Activity): Changes {
  const changes: Changes = {};
  const { subject = '', meetingStart, meetingEnd } = after;
  if (subject !== (before.subject ?? '')) changes.subject = subject || 'Meeting';
  if (meetingStart && !sameMoment(meetingStart, before.meetingStart)) changes.start = meetingStart;
  if (meetingEnd && (changes.start || !sameMoment(meetingEnd, before.meetingEnd))) changes.end = meetingEnd;
  return changes;
}

const justMade = 10 * 60_000;
const notConnected = { ok: false, notConnected: true, error: 'Google Calendar is not connected' } as const;

type Written = Pick<GoogleCal, 'takesInvite' | 'invite' | 'addEvent' | 'activityChanged' | 'activityRemoved' | 'catchUp'>;

/** A meeting that was changed, called off or deleted while Google could not be asked: its guests hear of it once it can be. */
export const untold: Retried<{ meeting: Activity }> = {
  kind: 'meetings that Google has to hear of',
  attempt: ({ meeting }, app) => app.use(googleCal).catchUp(meeting),
};
/** Whoever has signed in again need not wait for the next try, which may be an hour away. */
export async function tellWaiting(app: App): Promise<void> {
  const { waiting, ensure } = app.use(retries);
  for (const { key, details } of await waiting(untold)) await ensure(untold, key, details as { meeting: Activity });
}

/** With these Google has judged the change, and would say the same the next time. */
const judged = new Set([400, 403, 404, 409, 410, 412]);
const isUnheard = (step: GoogleStep): step is Extract<GoogleStep, { error?: string }> =>
  !step.ok && !('status' in step && judged.has(step.status ?? 0));

/** What this app writes to the user's Google calendar. */
export function makeEvents(app: App, account: GoogleCal['account'], { note }: Fold): Written {
  const { store, now, log } = app;
  const stamp = (): string => new Date(now()).toISOString();

  /** Screens store the meeting before they send its invitation, and may not know its id. */
  async function meetingOf({ activityId, subject, start }: Invitation): Promise<Activity | undefined> {
    if (activityId) return store.get('activity', activityId) ?? undefined;
    const moment = new Date(start).toISOString();
    const found = await store.findAny('activity', { meetingStart: [start, moment, moment.replace('.000Z', 'Z')] });
    const madeAt = ({ createdAt, date = '' }: Activity): number => Date.parse(createdAt ?? date);
    return found
      .filter((one) => !one.gcalEventId && one.subject?.toLowerCase() === subject.toLowerCase() && now() - madeAt(one) < justMade)
      .toSorted((a, b) => madeAt(b) - madeAt(a))[0];
  }

  async function tie(given: Invitation, made: Extract<Made, { ok: true }>): Promise<string> {
    const short = given.subject.slice(0, 80);
    try {
      const meeting = await meetingOf(given);
      if (!meeting) {
        log(`[gcal] invite sent for "${short}" but no meeting here was found to tie it to`);
        return '';
      }
      await note(meeting.id, {
        gcalEventId: made.eventId,
        gcalLink: made.htmlLink,
        gcalAt: stamp(),
        ...(meeting.gcalCancelledAt && { gcalCancelledAt: '' }),
        meetingUrl: meeting.meetingUrl || made.meetUrl,
        gcalResponses: given.attendees
          .filter(({ email }) => email)
          .map(({ email, name = '' }) => ({ email: email.toLowerCase(), name: name.slice(0, 120), response: 'waiting' })),
      });
      return meeting.id;
    } catch (error) {
      log(`[gcal] invite sent; tying it to the meeting failed: ${reasonOf(error)}`);
      return '';
    }
  }

  /** The ids of events that Google has not confirmed, by meeting. A second try is for the same event. */
  const unconfirmed = new Map<string, string>();

  async function createOnce(token: string, given: Invitation): Promise<Made> {
    const meeting = given.activityId || JSON.stringify(given);
    const id = unconfirmed.get(meeting) ?? randomUUID().replaceAll('-', '');
    const made = await createEvent(app, token, id, given);
    if (made.ok) unconfirmed.delete(meeting);
    else unconfirmed.set(meeting, id);
    return made;
  }

  async function invite(given: Invitation): Promise<InvitationSent> {
    const token = await tokenOf(app);
    if (!token) return { ok: false, error: 'Google is not connected' };
    const made = await createOnce(token, given);
    if (!made.ok) return made;
    const { eventId, meetUrl, htmlLink } = made;
    return { ok: true, meetUrl, eventId, htmlLink, activityId: await tie(given, made) };
  }

  async function cancelEvent(token: string, id: string): Promise<Called<unknown>> {
    const answer = await call(app, token, 'DELETE', `${eventPath(id)}?sendUpdates=all`);
    // What is gone already is cancelled.
    return answer.ok || !answer.gone ? answer : { ok: true, status: answer.status, json: {} };
  }

  /** Tells Google, and notes on the meeting whether it took it. */
  async function tell(activity: Activity, what: string, done: Partial<Activity>, answer: { ok: boolean; error?: string }): Promise<void> {
    const { id, subject = '' } = activity;
    if (!answer.ok) log(`[gcal] could not ${what.replace('%', `"${subject.slice(0, 80)}"`)}: ${answer.error}`);
    await note(id, answer.ok ? { ...done, gcalError: '' } : { gcalError: answer.error ?? 'Google did not take the change' });
  }

  /** The way to the event of a meeting; a sentence or a reason when there is none. */
  async function reach({ gcalEventId }: Activity): Promise<{ token: string; eventId: string } | GoogleStep> {
    if (!gcalEventId) return { ok: true, skipped: 'not a Google meeting' };
    if (!account().on) return { ok: true, skipped: 'Google not connected' };
    try {
      return { token: await app.use(tokens)._googleToken(), eventId: gcalEventId };
    } catch (error) {
      return { ok: false, error: isUnreached(error) ? reasonOf(error) : 'Google is not connected' };
    }
  }

  async function activityChanged(before: Activity, after: Activity): Promise<GoogleStep> {
    const way = await reach(after);
    if (!('token' in way)) {
      // What Google still shows must not take its place.
      if (!way.ok) await note(after.id, { gcalError: way.error ?? '' });
      return way;
    }
    const { token, eventId } = way;
    if (after.status === 'cancelled' && before.status !== 'cancelled') {
      if (!ahead(after, now())) return { ok: true, skipped: 'already over' };
      const answer = await cancelEvent(token, eventId);
      await tell(after, 'cancel %', { gcalCancelledAt: stamp() }, answer);
      return { did: 'cancel', ...answer };
    }
    const changes = changesFor(before, after);
    if (!Object.keys(changes).length) return { ok: true, skipped: 'nothing Google holds changed' };
    const answer = await patchEvent(app, token, eventId, changes);
    await tell(after, 'change % in Google', { gcalSyncedAt: stamp() }, answer);
    return { did: 'change', changed: Object.keys(changes), ...answer };
  }

  async function activityRemoved(meeting: Activity): Promise<GoogleStep> {
    const { gcalEventId, gcalCancelledAt, status, subject = '' } = meeting;
    if (gcalEventId && (status === 'cancelled' || gcalCancelledAt)) return { ok: true, skipped: 'already cancelled' };
    if (gcalEventId && !ahead(meeting, now())) return { ok: true, skipped: 'already over' };
    const way = await reach(meeting);
    if (!('token' in way)) return way;
    const answer = await cancelEvent(way.token, way.eventId);
    if (!answer.ok) log(`[gcal] could not cancel "${subject.slice(0, 80)}" in Google: ${answer.error}`);
    return { did: 'cancel', ...answer };
  }

  const safely = (step: Promise<GoogleStep>): Promise<GoogleStep> =>
    step.catch((error: unknown) => {
      log(`[gcal] ${reasonOf(error)}`);
      return { ok: false, error: reasonOf(error) };
    });

  async function orLater(meeting: Activity, telling: Promise<GoogleStep>): Promise<GoogleStep> {
    const step = await safely(telling);
    if (isUnheard(step)) await app.use(retries).ensure(untold, meeting.gcalEventId ?? '', { meeting });
    return step;
  }

  return {
    takesInvite(config = app.loadConfig(), guests) {
      const { on, invites } = googleAccount(config);
      return on && invites && guests > 0 && !config.outlookOAuth?.refreshToken;
    },
    invite,
    activityChanged: (before, after) => orLater(after, activityChanged(before, after)),
    activityRemoved: (meeting) => orLater(meeting, activityRemoved(meeting)),
    async catchUp(meeting) {
      // It may have gone into another row, which has its event now.
      const kept = store.get('activity', meeting.id) ?? (await store.find('activity', { gcalEventId: meeting.gcalEventId ?? '' }))[0];
      if (!ahead(kept ?? meeting, now())) return;
      // Google is given the whole of it anew, whatever it was told before.
      const before = { subject: '', meetingStart: '', meetingEnd: '', status: '' };
      const step = await (kept ? activityChanged({ ...kept, ...before } as Activity, kept) : activityRemoved(meeting));
      if (isUnheard(step)) throw new Error(step.error);
    },

    async addEvent(given) {
      if (!account().on) return notConnected;
      const times = resolveTimes(given, new Date(now()));
      if (!times) return { ok: false, error: 'This event has no date and time.' };
      const token = await tokenOf(app);
      if (!token) return notConnected;
      const { subject, description = '', location = '' } = given;
      const event = { subject: subject || 'Event', description, location, ...times, attendees: [], meet: false };
      const made = await createOnce(token, event);
      if (!made.ok) return { ok: false, error: made.error };
      log(`[gcal] event added to Google Calendar: ${event.subject.slice(0, 80)}`);
      return { ok: true, eventId: made.eventId, htmlLink: made.htmlLink, ...times };
    },
  };
}

/** The moments that an event's times mean: the zone written beside them decides. */
function resolveTimes(
  { start, end = '', timezone = '', when = '' }: EventToAdd,
  now: Date,
): Record<'start' | 'end' | 'zone', string> | null {
  const written = start ? { startsAt: start, endsAt: end, timezone: '' } : readWhen(when, now);
  const zone = _tzNormalize(timezone) || zoneIn(timezone) || zoneIn(when) || (written?.timezone ?? '');
  const from = written && written.startsAt.includes('T') ? momentOf(written.startsAt, zone) : '';
  if (!written || !from) return null;
  const begins = Date.parse(from);
  const ends = endAfter(begins, Date.parse(momentOf(written.endsAt, zone)));
  return { start: from, end: new Date(ends > begins ? ends : begins + 3_600_000).toISOString(), zone };
}
