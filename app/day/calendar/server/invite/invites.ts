import { randomUUID } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { request, type Refused } from '#core/shared/route.ts';
import { ownName } from '#core/shared/self.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { sending } from '#mail/mailbox/server/door.ts';
import { mailProgram } from '#mail/message-files/server/door.ts';
import { sendReady } from '#mail/mailbox/shared/sending.ts';
import {
  callOffMeeting,
  guestsAhead,
  inviteFileAt,
  type InviteMade,
  type InviteRequest,
  mailedGuests,
  makeInvite,
  openInvite,
  whenOf,
} from '../../shared/invites.ts';
import { turns } from '#zones/hub/server/door.ts';
import { googleCal } from '../door.ts';
import { ahead } from '../google/write-events.ts';
import { _bookingIcs, type MeetingText, type Person } from './calendar-text.ts';

/** The files of this run's invitations, by the name in their address; the oldest go. */
const files = new WeakMap<App, Map<string, string>>();
const mostFiles = 50;

function keepFile(app: App, text: string): string {
  const kept = files.get(app) ?? new Map<string, string>();
  files.set(app, kept);
  const file = randomUUID();
  kept.set(file, text);
  for (const old of [...kept.keys()].slice(0, -mostFiles)) kept.delete(old);
  return request(inviteFileAt, { file }).path;
}

/** Each by name where they are on file; of several with one address the one who was picked. */
async function guestsOf({ store, use }: App, { emails, contactIds = [] }: InviteRequest): Promise<Person[]> {
  const addresses = await use(addressIndex)();
  return [...new Set(emails.map((email) => email.trim().toLowerCase()))].map((email) => {
    const people = addresses.withAddress(email);
    const known = people.find(({ id }) => contactIds.includes(id)) ?? people[0];
    return { email, name: known ? displayName(known.type, store.get(known.type, known.id) ?? {}) : '' };
  });
}

/** Whose name and address stand on the app's own invitations: calendars take a change only from the one who invited. */
export async function organizerOf(app: App): Promise<Pick<MeetingText, 'organizerName' | 'organizerEmail'>> {
  const [ready, config] = [await app.api(sendReady, {}), app.loadConfig()];
  const organizerEmail = ('from' in ready && ready.from) || config.userEmail || '';
  return { organizerName: ownName(config) || organizerEmail, organizerEmail };
}

/** The app's own invitation: a file that the mail carries. It takes the place of the last one. */
async function inviteByFile(app: App, asked: InviteRequest, guests: Person[], earlier: Activity | null): Promise<InviteMade> {
  const { subject, start, end, allDay, description = '', location = '', video, activityId = '' } = asked;
  const isAgain = wasInvitedByFile(earlier);
  const inviteSequence = isAgain ? (earlier?.inviteSequence ?? 0) + 1 : 0;
  if (earlier && guests.length) await app.store.patch('activity', activityId, { inviteSequence });
  const teams = video ? await app.use(sending)._graphTeamsMeeting({ subject, start, end }) : undefined;
  // The next invitation takes the place of the last one whole: without its link nobody could join.
  const joinUrl = teams?.ok ? teams.joinUrl : (isAgain && earlier?.joinUrl) || '';
  if (teams?.ok && earlier) await app.store.patch('activity', activityId, { meetingUrl: joinUrl, joinUrl });
  const text = _bookingIcs(
    {
      uid: `${activityId || randomUUID()}@zovira`,
      start: Date.parse(start),
      end: Date.parse(end),
      subject,
      description: [description, joinUrl && `Join: ${joinUrl}`].filter(Boolean).join('\n\n'),
      location: location || joinUrl,
      ...(await organizerOf(app)),
      attendees: guests,
      allDay,
      method: guests.length ? 'REQUEST' : 'PUBLISH',
      product: 'meetings',
      sequence: inviteSequence,
    },
    app.now(),
  );
  return { ok: true, url: keepFile(app, text), ...(teams && !teams.ok && { teamsError: teams.error }) };
}

/** Whoever has the meeting from the app's own invitation gets the next one so too: one from Google would stand beside it. */
const wasInvitedByFile = (earlier: Activity | null): boolean =>
  earlier !== null && !earlier.gcalEventId && (earlier.inviteSequence !== undefined || earlier.source === 'booking');

async function invite(app: App, asked: InviteRequest): Promise<InviteMade | { ok: false; error: string }> {
  const { subject, start, end, description = '', location = '', meet, activityId = '' } = asked;
  const guests = await guestsOf(app, asked);
  const wrong = guests.find(({ email }) => !isFullAddress(email));
  if (wrong) return { ok: false, error: `“${wrong.email}” is not an email address.` };
  if (!(Date.parse(end) > Date.parse(start))) return { ok: false, error: 'The meeting needs a start and a later end.' };

  const earlier = app.store.get('activity', activityId);
  // A second press, after an answer that was lost, sends no second invitation.
  if (earlier?.gcalEventId && !earlier.gcalCancelledAt) return { ok: true, gcal: true, meetUrl: earlier.meetingUrl ?? '' };
  // Prep, the meeting log and the thank-you ask the meeting who is there.
  const attendees = guests.map(({ email, name = '' }) => ({ email, name }));
  const invitation = { ...earlier?.invitation, description, location };
  if (earlier && guests.length) await app.store.patch('activity', activityId, { attendees, invitation });
  // Where an Outlook is connected, Google takes none; without one it gives a meeting by video its link.
  const google = app.use(googleCal);
  if (wasInvitedByFile(earlier) || !google.takesInvite(undefined, guests.length)) return inviteByFile(app, asked, guests, earlier);
  const sent = await google.invite({ subject, start, end, description, location, attendees, meet, activityId });
  return sent.ok ? { ok: true, gcal: true, meetUrl: sent.meetUrl } : sent;
}

/** Whom the end of a meeting concerns: nobody once it is over. */
function concerned({ now }: App, meeting: Activity | null): Person[] {
  return meeting && ahead(meeting, now()) ? mailedGuests(meeting) : [];
}

async function callOff(app: App, activityId: string): Promise<{ ok: true; told: number } | Refused> {
  const meeting = app.store.get('activity', activityId);
  const guests = concerned(app, meeting);
  if (!meeting || !guests.length) return { ok: true, told: 0 };
  const { meetingStart = '', meetingEnd = '', inviteSequence = 0, invitation } = meeting;
  const subject = invitation?.subject || meeting.subject || 'Meeting';
  const start = Date.parse(meetingStart);
  const file = _bookingIcs(
    {
      uid: `${activityId}@zovira`,
      start,
      end: Date.parse(meetingEnd) || start + 3_600_000,
      subject,
      ...(await organizerOf(app)),
      attendees: guests,
      method: 'CANCEL',
      product: 'meetings',
      sequence: inviteSequence + 1,
    },
    app.now(),
  );
  const sent = await app.use(sending)._sendEmailDirect(app.loadConfig(), {
    purpose: 'service',
    to: guests.map(({ email }) => email),
    subject: `Called off: ${subject}`,
    text: `${subject}\n${whenOf(start, 'en-US')}\n\nThis meeting will not take place. The attached update takes it off your calendar.`,
    calendar: { method: 'CANCEL', text: file },
    attachments: [{ name: 'cancel.ics', mime: 'text/calendar; method=CANCEL; charset=UTF-8', data: Buffer.from(file).toString('base64') }],
    track: false,
  });
  if (!sent.ok) return { ok: false, error: sent.error };
  await app.store.patch('activity', activityId, { inviteSequence: inviteSequence + 1 });
  return { ok: true, told: guests.length };
}

const gone = 'This invitation is not here any more. Make it again.';
const text = z.string().optional();

export const inviteRoutes: Answered[] = [
  answer(
    makeInvite,
    {
      subject: z.string(),
      start: z.string(),
      end: z.string(),
      allDay: z.boolean().optional(),
      contactIds: z.array(z.string()).optional(),
      emails: z.array(z.string()),
      description: text,
      location: text,
      video: text,
      meet: z.boolean().optional(),
      activityId: text,
    },
    // Two presses, in two windows too, are one invitation.
    (asked, app) => app.use(turns)(`invitation ${asked.activityId || randomUUID()}`, () => invite(app, asked)),
  ),
  answer(guestsAhead, { activityId: z.string() }, ({ activityId }, app) => {
    const meeting = app.store.get('activity', activityId);
    return { ok: true, subject: meeting?.subject ?? '', guests: concerned(app, meeting).length };
  }),
  answer(callOffMeeting, { activityId: z.string() }, ({ activityId }, app) => callOff(app, activityId)),
  answer(inviteFileAt, { file: z.string() }, ({ file }, app) => {
    const found = files.get(app)?.get(file);
    if (!found) return refuse(404, gone);
    const headers = { 'content-type': 'text/calendar; charset=utf-8', 'content-disposition': 'attachment; filename="invite.ics"' };
    return new Reply(200, headers, found);
  }),
  answer(openInvite, { file: z.string() }, async ({ file }, app) => {
    const found = files.get(app)?.get(file);
    if (!found) return refuse(404, gone);
    const folder = join(app.dataDir, 'out', 'invites', file.replace(/[^\w-]/g, ''));
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeFile(join(folder, 'invite.ics'), found);
    return { ok: true, opened: app.use(mailProgram).open(join(folder, 'invite.ics')) };
  }),
];
