import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { ownName } from '#core/shared/self.ts';
import { type Activity, isOver, type Rsvp } from '#book/notes/shared/activity.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { mailIndex, sending } from '#mail/mailbox/server/door.ts';
import type { IndexedMail } from '#mail/mailbox/shared/inbox-lists.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import {
  type Accepted,
  acceptedMeetings,
  type Answer,
  answerInvite,
  type AnswerResult,
  answerWords,
  type InviteState,
  inviteState,
} from '../../shared/invites.ts';
import { ownOnes } from '#team/sync/server/door.ts';
import { type Attendee, calendarUid } from '../../shared/meeting.ts';
import { offeredTime } from '../../shared/slot.ts';
import { calendarText } from '../events/from-ics.ts';
import { activitiesOf } from '../events/invitations.ts';
import { call, googleAccount, tokenOf } from '../google/api.ts';
import type { GoogleEvent, GoogleGuest } from '../google/events.ts';
import { eventPath } from '../google/write-events.ts';
import { parseCalendar } from '../ics/calendar.ts';
import { replyText, utc } from './calendar-text.ts';

const partstats = { accept: 'ACCEPTED', tentative: 'TENTATIVE', decline: 'DECLINED' } as const;
const googleWords = { accept: 'accepted', tentative: 'tentative', decline: 'declined' } as const;

const lower = (text: unknown): string => (typeof text === 'string' ? text.trim().toLowerCase() : '');

/** The addresses that the user may have been invited by, the main one first. */
function mineOf(config: Config): string[] {
  const { fromEmail, userEmail, gmailEmail, myEmails = [] } = config;
  const all = [fromEmail, userEmail, gmailEmail, ...[myEmails].flat(), ..._ownMailIdentity(config).emails];
  return [...new Set(all.map(lower))].filter(Boolean);
}

interface Environment {
  config: Config;
  googleOn: boolean;
  googleToken: string;
  method: string;
  /** The mailbox that an answer leaves from, for the address that was invited. */
  sendFrom(invitedAs: string): string;
}

async function environmentOf(app: App): Promise<Environment> {
  const config = app.loadConfig();
  const googleToken = googleAccount(config).on ? await tokenOf(app) : '';
  const { method } = app.use(sending)._resolveSendMethod(config);
  const sendFrom = (fromAccount: string): string => app.use(sending).leavesFrom(config, { fromAccount });
  return { config, googleOn: Boolean(googleToken), googleToken, method, sendFrom };
}

/** The invitation's own UID: the key of one of its dates ends with that start. */
export function uidOf(activity: Activity): string {
  return activity.icsUid?.startsWith('ics:') ? calendarUid(activity) : '';
}

const attendeesOf = ({ attendees }: Activity): Attendee[] =>
  (Array.isArray(attendees) ? (attendees as Partial<Attendee>[]) : []).map(({ email, name = '' }) => ({ email: lower(email), name }));

function whyNot(state: Pick<InviteState, 'fromInvite' | 'mineOrganizer' | 'invitedAs' | 'google' | 'canMail'>): string {
  if (!state.fromInvite) return 'This meeting did not come from an invite, so there is nobody to answer.';
  if (state.mineOrganizer) return 'You sent this invite, so there is nothing to answer.';
  if (!state.invitedAs) return 'Your own email address is not set (Settings → My Info), so the organizer could not tell who is answering.';
  return state.google || state.canMail
    ? ''
    : 'No way to send an answer is connected. Connect your mail or Google Calendar in Settings, or answer in your calendar.';
}

/** The user's own dates of an invitation. */
const datesOf = (app: App, activity: Activity): Activity[] => activitiesOf(app, uidOf(activity)).filter(ownOnes(app));

/** What an answer to a meeting is for: it and all other dates that are still ahead. One that was moved by itself has an invitation of its own. */
function datesAhead(app: App, activity: Activity): Activity[] {
  const dates = uidOf(activity) && !activity.seriesDate ? datesOf(app, activity) : [activity];
  return dates.filter(({ id, meetingStart = '' }) => id === activity.id || Date.parse(meetingStart) > app.now());
}

function stateOf(app: App, activity: Activity, { config, googleOn, method, sendFrom }: Environment): InviteState {
  const { id, subject = '', meetingStart, date = '', rsvp = {} } = activity;
  const [mine, attendees, organizer, uid] = [mineOf(config), attendeesOf(activity), lower(activity.icsOrganizer), uidOf(activity)];
  const listed = mine.find((email) => attendees.some((one) => one.email === email));
  const start = meetingStart || date;
  const known = {
    fromInvite: Boolean(uid),
    mineOrganizer: mine.includes(organizer),
    invitedAs: listed ?? mine[0] ?? '',
    google: googleOn,
    canMail: Boolean(method),
  };
  const why = whyNot(known);
  const from = sendFrom(known.invitedAs);
  return {
    ok: true,
    ...known,
    id: id.slice(0, 80),
    subject: subject.slice(0, 200),
    start: start.slice(0, 40),
    over: Date.parse(start) < app.now(),
    dates: datesAhead(app, activity).filter((one) => !isOver(one)).length,
    uid,
    organizer,
    onInvite: Boolean(listed),
    guests: attendees
      .filter(({ email }) => email && email !== organizer && !mine.includes(email))
      .slice(0, 25)
      .map(({ email, name }) => ({ email, name: name.slice(0, 120) })),
    answer: rsvp.answer ?? '',
    answeredAt: rsvp.at ?? '',
    via: rsvp.via ?? '',
    lastError: (rsvp.error ?? '').slice(0, 300),
    sendFrom: from,
    fromOther: Boolean(from && known.invitedAs && from !== known.invitedAs),
    can: !why,
    why,
  };
}

type Outcome = Pick<AnswerResult, 'ok' | 'via' | 'error' | 'tried' | 'needOrganizer'> & {
  /** Google may have taken the answer, though it did not say so. */
  isUnsure?: boolean;
};

interface Sent {
  given: Answer;
  activity: Activity;
  state: InviteState;
  organizer: string;
  /** The one date of a series that is answered, as its organizer knows it; empty for the whole invitation. */
  date: string;
}

/** Of the events with an invitation's UID the series, or its one date; Google names that by its start. */
function eventFor(items: readonly GoogleEvent[], date: string): GoogleEvent | undefined {
  const standing = items.filter(({ status }) => status !== 'cancelled');
  const series = standing.find(({ recurringEventId }) => !recurringEventId) ?? standing[0];
  if (!date || !series?.recurrence) return series;
  const id = `${series.id}_${utc(Date.parse(date)).slice(0, series.start?.date ? 8 : undefined)}`;
  return standing.find((one) => one.id === id) ?? { ...series, id };
}

/** Answers on the user's Google calendar, which tells the organizer. */
async function answerThroughGoogle(app: App, token: string, { given, state: { uid, invitedAs }, date }: Sent): Promise<Outcome> {
  const failed = (error: string, tried: boolean, isUnsure = false): Outcome => ({ ok: false, error, tried, isUnsure });
  const query = new URLSearchParams({ iCalUID: uid, maxResults: '5' });
  const found = await call<{ items?: GoogleEvent[] }>(app, token, 'GET', `/calendars/primary/events?${query}`);
  if (!found.ok) return failed(found.status ? `Google answered ${found.status}` : found.error.slice(0, 200), true);
  const event = eventFor(found.json.items ?? [], date);
  if (!event) return failed('not on the Google calendar', false);
  const isMe = ({ self, email }: GoogleGuest): boolean => self === true || lower(email) === invitedAs;
  if (!event.attendees?.some(isMe)) return failed('you are not a guest on the Google event', false);
  const attendees = event.attendees.map((guest) => (isMe(guest) ? { ...guest, responseStatus: googleWords[given] } : guest));
  const changed = await call(app, token, 'PATCH', `${eventPath(event.id ?? '')}?sendUpdates=all`, { attendees });
  if (changed.ok) return { ok: true, via: 'google', tried: true };
  return failed(changed.status ? `Google did not take the answer (${changed.status})` : changed.error.slice(0, 200), true, !changed.status);
}

async function answerByMail(
  app: App,
  { config }: Environment,
  { given, activity, state, organizer, date: seriesDate }: Sent,
): Promise<Outcome> {
  if (!organizer)
    return { ok: false, needOrganizer: true, error: 'The invite does not say who sent it. Choose the organizer, then answer again.' };
  const [name, word] = [ownName(config), answerWords[given]];
  const { meetingStart, meetingEnd: end, allDay, icsSequence: sequence, date } = activity;
  const when = { start: meetingStart || date, end, allDay, sequence };
  const text = replyText({
    partstat: partstats[given],
    uid: state.uid,
    organizer,
    attendee: state.invitedAs,
    name,
    subject: state.subject,
    seriesDate,
    ...when,
  });
  // Whoever reads the mail alone would take it for the whole series.
  const which = seriesDate && when.start ? ` This is only for ${allDay ? nearDay(when.start) : offeredTime(when.start)}.` : '';
  const sent = await app.use(sending)._sendEmailDirect(config, {
    purpose: 'personal',
    to: [organizer],
    subject: `${word}: ${state.subject || 'Meeting'}`,
    text: `${name || state.invitedAs} has answered this invitation: ${word.toLowerCase()}.${which}`,
    calendar: { method: 'REPLY', text },
    fromAccount: state.invitedAs,
    track: false,
  });
  return sent.ok ? { ok: true, via: 'email' } : { ok: false, error: sent.error };
}

/** A meeting that the user declined is off for them: it takes no time, rings no reminder and was never held. */
export function standingAfter(given: Answer, { status, rsvp }: Partial<Activity>, now: string): Partial<Activity> {
  if (given === 'decline') return status === 'cancelled' ? {} : { status: 'cancelled', cancelledAt: now };
  const wasDeclined = rsvp?.answer === 'decline' && status === 'cancelled';
  return wasDeclined ? ({ status: 'open', cancelledAt: undefined } as object) : {};
}

/** The other dates that were answered go and come back with this one: those on the calendar, and those that its mail gave. */
async function answerDates(
  app: App,
  { given, state, activity, date }: Sent,
  { cancelledAt, rsvp }: Partial<Activity>,
  now: string,
): Promise<void> {
  const { store } = app;
  for (const one of date ? [] : datesAhead(app, activity)) {
    // One that its organizer called off stays so.
    const isMeant = !isOver(one) || (given !== 'decline' && one.rsvp?.answer === 'decline');
    if (one.id === activity.id || !isMeant) continue;
    await store.patch('activity', one.id, { rsvp: { ...rsvp, error: '' }, ...standingAfter(given, one, now) });
  }
  for (const { id, emailId, startsAt = '', doneAt = '' } of state.uid ? await store.find('meeting', { uid: state.uid }) : []) {
    if (date && Date.parse(startsAt) !== Date.parse(activity.meetingStart ?? '')) continue;
    const changed = given === 'decline' ? !doneAt : doneAt !== '' && doneAt === cancelledAt;
    if (emailId && changed) await store.patch('meeting', id, { doneAt: given === 'decline' ? now : '' }, { actor: 'system' });
  }
}

const mailKeptMs = 60 * 86_400_000;

/** An invitation that was answered waits for no other reply: through Google no mail went out, and one that did is read from the Sent folder later. */
async function settleMail({ store, use, now }: App, { state: { uid }, organizer }: Sent): Promise<void> {
  const since = new Date(now() - mailKeptMs).toISOString();
  const theirs: IndexedMail[] = [];
  await eachInSteps(await use(mailIndex).mails(), (mail) => {
    if (mail.at >= since && mail.dir === 'in' && mail.addr === organizer) theirs.push(mail);
    return mail.at >= since;
  });
  for (const { tbl, id } of theirs) {
    await pause();
    const mail = store.get(tbl, id) as AnyMail | null;
    const isIts = (mail?.attachments ?? []).some((file) => parseCalendar(calendarText(file)).events.some((event) => event.uid === uid));
    if (isIts && !mail?.replied) await store.patch(tbl, id, { replied: true });
  }
}

/** Whatever happened is kept on the meeting; an earlier answer stands until another has gone out. */
async function keep(app: App, sent: Sent, outcome: Outcome, sendFrom: string): Promise<void> {
  const { given, activity, state, organizer } = sent;
  const fresh = app.store.get('activity', activity.id);
  const now = new Date(app.now()).toISOString();
  const { ok, via = 'email', error = '' } = outcome;
  const from = via === 'email' ? sendFrom : '';
  const rsvp: Rsvp = ok
    ? { ...fresh?.rsvp, answer: given, at: now, via, as: state.invitedAs, from, organizer, error: '' }
    : { ...fresh?.rsvp, error: error.slice(0, 300), triedAt: now };
  const changes = { icsOrganizer: organizer || (fresh?.icsOrganizer ?? ''), rsvp, ...(ok && standingAfter(given, fresh ?? {}, now)) };
  await app.store.patch('activity', activity.id, changes).catch(() => {});
  if (ok) await answerDates(app, sent, { ...fresh, rsvp }, now);
  if (ok && state.uid) await settleMail(app, sent).catch((error: unknown) => app.log(`[rsvp] ${reasonOf(error)}`));
  const title = `"${state.subject.slice(0, 80)}"`;
  app.log(
    ok ? `[rsvp] ${answerWords[given].toLowerCase()} ${title} by ${via}` : `[rsvp] could not answer ${title}: ${error.slice(0, 200)}`,
  );
}

const missing = 'That meeting is not here any more.';

interface Wanted {
  activityId: string;
  answer: Answer;
  organizer?: string | undefined;
  onlyDate?: boolean | undefined;
}

async function sendAnswer(app: App, { activityId, answer: given, organizer = '', onlyDate = false }: Wanted): Promise<AnswerResult> {
  const named = organizer.trim();
  const activity = app.store.get('activity', activityId);
  if (!activity) return { ok: false, error: missing, answer: '' };
  const environment = await environmentOf(app);
  const state = stateOf(app, activity, environment);
  if (!state.can) return { ok: false, error: state.why, answer: state.answer };
  if (named && !isFullAddress(named)) return { ok: false, error: `“${named}” is not an email address.`, answer: state.answer };

  const date = activity.seriesDate || (onlyDate && datesOf(app, activity).length > 1 ? (activity.meetingStart ?? '') : '');
  const sent: Sent = { given, activity, state, organizer: lower(named) || state.organizer, date };
  let outcome: Outcome = { ok: false };
  if (environment.googleOn) outcome = await answerThroughGoogle(app, environment.googleToken, sent);
  if (!outcome.ok && !outcome.isUnsure && state.canMail)
    outcome = { ...(await answerByMail(app, environment, sent)), ...(outcome.tried !== undefined && { tried: outcome.tried }) };
  await keep(app, sent, outcome, state.sendFrom);
  const { isUnsure: _, ...told } = outcome;
  const { sendFrom, invitedAs, fromOther } = state;
  return { ...told, answer: told.ok ? given : state.answer, fromOther: told.via === 'email' && fromOther, sendFrom, invitedAs };
}

/** Of all meetings, or of the one that is asked about. */
async function accepted(app: App, activityId: string | undefined): Promise<Accepted[]> {
  const { store, now } = app;
  const fields = ['rsvp', 'meetingStart', 'date', 'subject', 'status', 'syncedFromInstall'] as const;
  const rows = activityId ? await store.findAny('activity', { id: [activityId] }) : await store.findLiteSoon('activity', [...fields]);
  const isOwn = ownOnes(app);
  return rows.flatMap((row) => {
    const { id, rsvp, meetingStart, date, subject, status } = row;
    // Of one that its organizer called off nobody has to be told, nor of a colleague's.
    const isOff = status === 'cancelled' || !isOwn(row);
    if (!rsvp || isOff || !(Date.parse(String(meetingStart || date)) > now())) return [];
    const { answer: given } = typeof rsvp === 'string' ? (JSON.parse(rsvp) as Rsvp) : (rsvp as Rsvp);
    if (given !== 'accept' && given !== 'tentative') return [];
    return [{ id: id.slice(0, 80), subject: String(subject ?? '').slice(0, 200), answer: given }];
  });
}

export const rsvpRoutes: Answered[] = [
  answer(acceptedMeetings, { activityId: z.string().optional() }, async ({ activityId }, app) => ({
    ok: true,
    meetings: await accepted(app, activityId),
  })),
  answer(inviteState, { activityId: z.string() }, async ({ activityId }, app) => {
    const activity = app.store.get('activity', activityId);
    return activity ? stateOf(app, activity, await environmentOf(app)) : { ok: false, error: missing };
  }),
  answer(
    answerInvite,
    {
      activityId: z.string(),
      answer: z.enum(['accept', 'tentative', 'decline']),
      organizer: z.string().optional(),
      onlyDate: z.boolean().optional(),
    },
    (wanted, app) => sendAnswer(app, wanted),
  ),
];
