/** The meetings of the last days that are over, each once, from the calendars, the log and the transcripts of calls. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { meantType } from '#book/companies/server/door.ts';
import { nameKey } from '#book/contacts/shared/name-key.ts';
import type { Transcript } from '#book/memory/shared/transcript.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Attendee } from '#day/calendar/shared/meeting.ts';
import { isMeeting } from '#day/meetings/shared/log.ts';
import { DAY, dayFrom, HOUR } from '../../shared/days.ts';
import { addressesIn } from '../../shared/mail-book.ts';
import type { JobContext } from '../door.ts';
import { calendarRows } from './calendar-rows.ts';
import { madeAt, type Written } from './written.ts';

/** How far back meetings are looked for. */
export const WINDOW_DAYS = 3;

export interface Meeting {
  recType: string;
  recId: string;
  companyId: string;
  startMs: number;
  endMs: number;
  subject: string;
  attendees: { email: string }[];
  /** The addresses of the invited who declined: nobody thanks them for coming. */
  declined?: string[];
  transcriptIds: string[];
  /** Where it was found, its main source first. */
  sources: ('calendar' | 'logged' | 'transcript')[];
  prepped: boolean;
  /** The activities that it is on the log as. */
  logged: string[];
  /** Another was held there earlier that day. */
  isLater?: boolean;
}

const hasTrueTimes = ({ sources }: Meeting): boolean => sources[0] !== 'transcript';

const recordAndDay = ({ recType, recId, startMs }: Meeting): string => `${recType} ${recId} ${dayFrom(startMs)}`;

/** Sorts what was found of a record's day by meeting: two that don't overlap are two, with people of their own. */
function apart(all: readonly Meeting[]): Meeting[][] {
  const groups: [Meeting, ...Meeting[]][] = [];
  for (const one of all.toSorted((a, b) => Number(hasTrueTimes(b)) - Number(hasTrueTimes(a)))) {
    const away = ([first]: [Meeting, ...Meeting[]]): number => Math.abs(first.startMs - one.startMs);
    const same = hasTrueTimes(one)
      ? groups.find(([first]) => first.startMs < one.endMs && one.startMs < first.endMs)
      : groups.toSorted((a, b) => away(a) - away(b))[0];
    if (same) same.push(one);
    else groups.push([one]);
  }
  return groups;
}

/** Each meeting once, in however many places it was found. */
function merged(found: readonly Meeting[]): Meeting[] {
  const byDay = Map.groupBy(found, recordAndDay);
  const cameTo = (all: readonly Meeting[]): string[] => {
    const declined = new Set(all.flatMap((one) => one.declined ?? []));
    return [...new Set(all.flatMap(({ attendees }) => attendees.map(({ email }) => email)))].filter((email) => !declined.has(email));
  };
  return [...byDay.values()].flatMap(apart).map((all) => ({
    ...(all.find(hasTrueTimes) ?? all[0]!),
    attendees: cameTo(all).map((email) => ({ email })),
    transcriptIds: [...new Set(all.flatMap(({ transcriptIds }) => transcriptIds))],
    sources: [...new Set(all.flatMap(({ sources }) => sources))],
    prepped: all.some(({ prepped }) => prepped),
    logged: all.flatMap(({ logged }) => logged),
  }));
}

/** Of a row that was read in part, a list is its JSON. */
function declinedIn(row: object): string[] {
  const lists = ['attendees', 'gcalResponses'].map((field) => firstText(row, field)).filter((list) => list.includes('"declined"'));
  const answers = lists.flatMap((list) => JSON.parse(list) as Attendee[]);
  return answers.flatMap(({ email, response }) => (response === 'declined' ? email.toLowerCase() : []));
}

/** A call knows those who spoke by their names; this gives the ids of those on file at its account. */
async function speakersOf({ store }: App, { companyId = '', participants = [] }: Transcript): Promise<string[]> {
  const names = participants.map((one) => nameKey(typeof one === 'string' ? one : (one.name ?? ''))).filter(Boolean);
  const staff = companyId && names.length ? await store.findAny('contact', { companyId: [companyId], partnerId: [companyId] }) : [];
  return staff.filter((contact) => names.includes(nameKey(displayName('contact', contact)))).map(({ id }) => id);
}

const timeIn = (row: object, field: string): number => Date.parse(firstText(row, field));

/** The record that a row is about: its account before its person. */
function aboutIn({ store }: App, row: object): Pick<Meeting, 'recType' | 'recId' | 'companyId'> {
  const [companyId, contactId] = [firstText(row, 'companyId'), firstText(row, 'contactId')];
  if (companyId) return { recType: meantType(store, 'company', companyId), recId: companyId, companyId };
  if (contactId) return { recType: 'contact', recId: contactId, companyId };
  return { recType: firstText(row, 'entityType'), recId: firstText(row, 'entityId'), companyId };
}

/** The addresses of everybody who is named on a row. */
function addressesOn({ store }: App, row: object): string[] {
  const ids = [firstText(row, 'contactId'), ...(firstText(row, 'contactIds').match(/(?<=[[,]")[^"]+/g) ?? [])];
  const contacts = ids.map((id) => store.get('contact', id)?.email);
  return addressesIn([...['attendees', 'organizer', 'from'].map((field) => firstText(row, field)), ...contacts].join(' '));
}

/** A meeting as one of its sources has it; nothing unless it ended in these days and is about a record. */
function meetingIn({ app, now }: JobContext, source: Meeting['sources'][number], row: object, startMs: number, end: number): Meeting[] {
  const endMs = end > startMs ? end : startMs + HOUR;
  if (!(endMs <= now && endMs >= now - WINDOW_DAYS * DAY)) return [];
  const about = aboutIn(app, row);
  if (!about.recId) return [];
  return [
    {
      ...about,
      startMs,
      endMs,
      subject: firstText(row, 'subject', 'title'),
      attendees: addressesOn(app, row).map((email) => ({ email })),
      declined: declinedIn(row),
      transcriptIds: [firstText(row, source === 'transcript' ? 'id' : 'transcriptId')].filter(Boolean),
      sources: [source],
      prepped: firstText(row, 'prepAt') !== '',
      logged: source === 'logged' ? [firstText(row, 'id')] : [],
    },
  ];
}

const ofLog =
  `companyId contactId contactIds entityType entityId subject attendees transcriptId prepAt gcalResponses activityType status outcome
  rescheduleMail afterAt meetingStart meetingEnd syncedFromInstall`.split(/\s+/);

/** The user's own meetings of the log. After some they have written the thank-you and made the tasks already, and some were not held: these are settled. */
async function loggedMeetings(ctx: JobContext): Promise<{ open: Meeting[]; settled: Meeting[] }> {
  const [open, settled]: [Meeting[], Meeting[]] = [[], []];
  await eachInSteps(await ctx.rows('activity', ofLog), (row) => {
    // After a colleague's meeting they write themselves.
    const [activityType, meetingStart] = [text(row['activityType']), text(row['meetingStart'])];
    if (!isMeeting({ activityType, meetingStart }) || row['syncedFromInstall'] || /internal/.test(activityType)) return;
    const wasMoved = row['rescheduleMail'] || row['outcome'] === 'rescheduled';
    const isSettled = row['status'] === 'cancelled' || wasMoved || row['afterAt'];
    (isSettled ? settled : open).push(...meetingIn(ctx, 'logged', row, timeIn(row, 'meetingStart'), timeIn(row, 'meetingEnd')));
  });
  return { open, settled };
}

export async function endedMeetings(ctx: JobContext, { transcripts }: Written): Promise<Meeting[]> {
  const onCalendars = (await calendarRows(ctx)).flatMap((row) =>
    meetingIn(ctx, 'calendar', row, timeIn(row, 'startsAt'), timeIn(row, 'endsAt')),
  );
  const { open, settled } = await loggedMeetings(ctx);
  const recorded: Meeting[] = [];
  for (const call of transcripts) {
    const contactIds = JSON.stringify(await speakersOf(ctx.app, call));
    recorded.push(...meetingIn(ctx, 'transcript', { ...call, contactIds }, madeAt(call) - (call.durationMs || HOUR), madeAt(call)));
  }
  const known = new Set(settled.map(recordAndDay));
  const unsettled = onCalendars.filter((one) => !known.has(recordAndDay(one)));
  const timed = [...onCalendars, ...open, ...settled];
  return merged([...unsettled, ...open, ...recorded]).map((one) => ({
    ...one,
    isLater: timed.some((other) => other.endMs <= one.startMs && recordAndDay(other) === recordAndDay(one)),
  }));
}
