import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { firstAddress, isFullAddress } from '#core/shared/header-addresses.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { addressIndex } from '#book/search/server/door.ts';
import {
  addGoogleEvent,
  changeGoogleGuests,
  googleGuests,
  googleStatus,
  type GuestsChanged,
  type GuestsView,
  type Invited,
} from '../../shared/google.ts';
import type { Attendee } from '../../shared/meeting.ts';
import { googleCal } from '../door.ts';
import { call, tokenOf } from './api.ts';
import { type GoogleEvent, guestsOf } from './events.ts';
import { guestChanges } from './fold-back.ts';
import { ahead, eventPath } from './write-events.ts';

interface Loaded {
  activity: Activity;
  token: string;
  event: GoogleEvent;
}

async function guestsLoad(app: App, activityId: string): Promise<Loaded | string> {
  const activity = app.store.get('activity', activityId);
  if (!activity) return 'That meeting is not here any more.';
  if (!activity.gcalEventId) return 'This meeting has no Google invite.';
  const token = await tokenOf(app);
  if (!token) return 'Google is not connected';
  const found = await call<GoogleEvent>(app, token, 'GET', eventPath(activity.gcalEventId));
  if (!found.ok) return found.error;
  return found.json.status === 'cancelled' ? 'This meeting was cancelled in Google Calendar.' : { activity, token, event: found.json };
}

const shown = ({ email, name, response = 'waiting' }: Attendee): Attendee => ({ email, name, response });
const mostPeople = 40;

async function guestsView({ store, now }: App, { activity, event }: Loaded): Promise<GuestsView> {
  const { id, subject = '', meetingStart = '', gcalLink = '', companyId } = activity;
  const guests = guestsOf(event);
  const invited = new Set(guests.map(({ email }) => email));
  const contacts = companyId ? await store.findAny('contact', { companyId: [companyId], partnerId: [companyId] }) : [];
  const people = contacts
    .map((contact) => ({ contactId: contact.id, email: firstAddress(contact.email ?? ''), name: displayName('contact', contact) }))
    .filter(({ email }) => isFullAddress(email) && !invited.has(email))
    .toSorted((a, b) => a.name.localeCompare(b.name));
  return {
    ok: true,
    activityId: id,
    subject: subject.slice(0, 200),
    startsAt: meetingStart,
    link: (event.htmlLink || gcalLink).slice(0, 600),
    over: !ahead(activity, now()),
    guests: guests.filter(({ self }) => !self).map(shown),
    people: people.slice(0, mostPeople),
  };
}

/** One change of the whole list: Google mails whoever came on it or was taken off. */
async function changeGuests(app: App, activityId: string, add: Invited[], remove: string[]): Promise<GuestsChanged | string> {
  const loaded = await guestsLoad(app, activityId);
  if (typeof loaded === 'string') return loaded;
  const { event, token, activity } = loaded;
  const attendees = event.attendees ?? [];
  const emailOf = ({ email = '' }: { email?: string }): string => email.trim().toLowerCase();
  const known = new Set(attendees.map(emailOf));
  const gone = new Set(remove.map((email) => email.trim().toLowerCase()));
  const onFile = await app.use(addressIndex)();
  /** Whoever is typed by their address may be on file: the meeting is theirs too. */
  function asPicked(one: Invited): Invited {
    const person = one.contactId ? undefined : onFile.withAddress(emailOf(one)).find(({ type }) => type === 'contact');
    const contact = person && app.store.get('contact', person.id);
    return contact ? { ...one, contactId: contact.id, name: displayName('contact', contact) } : one;
  }
  const wanted = [...new Map(add.map((one) => [emailOf(one), one])).values()];
  const added = wanted.filter((one) => !known.has(emailOf(one))).map(asPicked);
  const wrong = added.find((one) => !isFullAddress(emailOf(one)));
  if (wrong) return `“${wrong.email}” is not an email address.`;
  const removed = attendees.filter((one) => !one.self && gone.has(emailOf(one)));
  if (!added.length && !removed.length) return { ...(await guestsView(app, loaded)), nothing: true };

  const list = [
    ...attendees.filter((one) => !removed.includes(one)),
    ...added.map((one) => ({ email: emailOf(one), ...(one.name && { displayName: one.name }) })),
  ];
  const changed = await call<GoogleEvent>(app, token, 'PATCH', `${eventPath(event.id ?? '')}?sendUpdates=all`, { attendees: list });
  if (!changed.ok) return changed.error;
  const fresh = app.store.get('activity', activity.id) ?? activity;
  const picked = added.flatMap(({ contactId }) => contactId || []);
  await app.store.patch('activity', activity.id, guestChanges(app.store, fresh, changed.json, picked));
  return {
    ...(await guestsView(app, { ...loaded, event: changed.json })),
    added: added.map((one) => ({ email: emailOf(one), name: one.name })),
    removed: removed.map((one) => ({ email: emailOf(one), name: one.displayName ?? '' })),
  };
}

const orRefusal = <Answer>(found: Answer | string): Answer | Reply => (typeof found === 'string' ? refuse(409, found) : found);
const text = z.string().optional();

export const googleRoutes: Answered[] = [
  answer(googleStatus, {}, (_, app) => {
    const google = app.use(googleCal);
    const { on, email } = google.account();
    return { ok: true, connected: on, invites: google.takesInvite(undefined, 1), email };
  }),
  answer(
    addGoogleEvent,
    {
      subject: z.string().default(''),
      start: z.string().default(''),
      description: text,
      location: text,
      end: text,
      timezone: text,
      when: text,
    },
    (event, app) => app.use(googleCal).addEvent(event),
  ),
  answer(googleGuests, { activityId: z.string() }, async ({ activityId }, app) => {
    const loaded = await guestsLoad(app, activityId);
    return typeof loaded === 'string' ? refuse(409, loaded) : guestsView(app, loaded);
  }),
  answer(
    changeGoogleGuests,
    {
      activityId: z.string(),
      add: z.array(z.object({ email: z.string(), name: z.string().default(''), contactId: text })).optional(),
      remove: z.array(z.string()).optional(),
    },
    async ({ activityId, add = [], remove = [] }, app) => orRefusal(await changeGuests(app, activityId, add, remove)),
  ),
];
