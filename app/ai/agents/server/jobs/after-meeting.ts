/** Proposes the recap of a meeting that has ended without one, with the tasks that came out of it. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { counted } from '#core/shared/counted.ts';
import { isTableName } from '#core/shared/records.ts';
import { meantType } from '#book/companies/server/door.ts';
import { nameKey } from '#book/contacts/shared/name-key.ts';
import type { Transcript } from '#book/memory/shared/transcript.ts';
import { itemTexts } from '#book/notes/shared/evaluation.ts';
import { isKeptToTeam, textOf, type Note } from '#book/notes/shared/note.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { localClock } from '#day/calendar/shared/activity-days.ts';
import type { Attendee } from '#day/calendar/shared/meeting.ts';
import { dueOf } from '#day/meetings/shared/due-of.ts';
import { isMeeting } from '#day/meetings/shared/log.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { calendarInvitation } from '#mail/mailbox/shared/reading/languages.ts';
import { calendarAnswer } from '#outreach/tracking/shared/intent.ts';
import { DAY, dayFrom, HOUR, workdays } from '../../shared/days.ts';
import { addressesIn, type MailBook } from '../../shared/mail-book.ts';
import type { Proposal } from '../../shared/proposal.ts';
import { tasksThenSend } from '../actions.ts';
import type { Job, JobContext } from '../door.ts';
import { calendarRows } from './calendar-rows.ts';
import { isExtract, madeAt, writtenSince, type Written } from './written.ts';

const [name, kind] = ['after_meeting', 'qvl.after_meeting'];
const WINDOW_DAYS = 3;
const MAX_PER_RUN = 5;
const mostTasks = 5;
/** Notes count from so long before a meeting's start. */
const margin = HOUR;
/** So long a meeting's notes are waited for; then a plain thank-you is proposed. */
const patience = 3 * HOUR;
const recapWords = /\b(?:recap|follow[- ]?up|next steps|summary|notes from|thank(?:s| you) for (?:your|the) time)\b/i;
/** An invitation to the follow-up meeting recaps nothing. */
const isRecap = (subject: string): boolean =>
  recapWords.test(subject) && !calendarInvitation.test(subject) && !calendarAnswer.test(subject);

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
export function merged(found: readonly Meeting[]): Meeting[] {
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

async function endedMeetings(ctx: JobContext, { transcripts }: Written): Promise<Meeting[]> {
  const { app, rows, now } = ctx;
  const [found, settled]: [Meeting[], Meeting[]] = [[], []];
  function take(source: Meeting['sources'][number], row: object, startMs: number, end: number, into: Meeting[] = found): void {
    const endMs = end > startMs ? end : startMs + HOUR;
    if (!(endMs <= now && endMs >= now - WINDOW_DAYS * DAY)) return;
    const [companyId = '', contactId = ''] = ['companyId', 'contactId'].map((field) => firstText(row, field));
    const [recType, recId] = companyId
      ? [meantType(app.store, 'company', companyId), companyId]
      : contactId
        ? ['contact', contactId]
        : [firstText(row, 'entityType'), firstText(row, 'entityId')];
    const contacts = [contactId, ...(firstText(row, 'contactIds').match(/(?<=[[,]")[^"]+/g) ?? [])].map(
      (id) => app.store.get('contact', id)?.email,
    );
    const invited = ['attendees', 'organizer', 'from'].map((field) => firstText(row, field));
    const attendees = addressesIn([...invited, ...contacts].join(' ')).map((email) => ({ email }));
    const transcriptIds = [firstText(row, source === 'transcript' ? 'id' : 'transcriptId')].filter(Boolean);
    const [subject, prepped] = [firstText(row, 'subject', 'title'), firstText(row, 'prepAt') !== ''];
    const logged = source === 'logged' ? [firstText(row, 'id')] : [];
    const [declined, sources] = [declinedIn(row), [source]];
    if (recId)
      into.push({ recType, recId, companyId, startMs, endMs, subject, attendees, declined, transcriptIds, sources, prepped, logged });
  }
  const fields = ['companyId', 'contactId', 'contactIds', 'entityType', 'entityId', 'subject', 'attendees', 'transcriptId', 'prepAt'];
  const timeIn = (row: object, field: string): number => Date.parse(firstText(row, field));
  for (const row of await calendarRows(ctx)) take('calendar', row, timeIn(row, 'startsAt'), timeIn(row, 'endsAt'));
  const ofLog = [
    'gcalResponses',
    'activityType',
    'status',
    'outcome',
    'rescheduleMail',
    'afterAt',
    'meetingStart',
    'meetingEnd',
    'syncedFromInstall',
  ];
  await eachInSteps(await rows('activity', [...fields, ...ofLog]), (row) => {
    // After a colleague's meeting they write themselves.
    const [activityType, meetingStart] = [text(row['activityType']), text(row['meetingStart'])];
    if (!isMeeting({ activityType, meetingStart }) || row['syncedFromInstall'] || /internal/.test(activityType)) return;
    const wasMoved = row['rescheduleMail'] || row['outcome'] === 'rescheduled';
    // After some the user has written the thank-you and made the tasks already.
    const isSettled = row['status'] === 'cancelled' || wasMoved || row['afterAt'];
    take('logged', row, timeIn(row, 'meetingStart'), timeIn(row, 'meetingEnd'), isSettled ? settled : found);
  });
  for (const call of transcripts) {
    const contactIds = JSON.stringify(await speakersOf(app, call));
    take('transcript', { ...call, contactIds }, madeAt(call) - (call.durationMs || HOUR), madeAt(call));
  }
  const known = new Set(settled.map(recordAndDay));
  const logged = [...found, ...settled].filter(hasTrueTimes);
  return merged(found.filter((one) => one.sources[0] !== 'calendar' || !known.has(recordAndDay(one)))).map((one) => ({
    ...one,
    isLater: logged.some((other) => other.endMs <= one.startMs && recordAndDay(other) === recordAndDay(one)),
  }));
}

const isPasted = (note: Note): boolean => Boolean(note.isTranscript || (note.aiEvaluation && note.aiHighlights?.length));
const listed = (head: string, items: unknown): string =>
  itemTexts(items)
    .map((item) => `${head}: ${item}`)
    .join('\n');

function notePart(note: Note): string {
  // A pasted transcript goes in as its read: its first minutes are greetings.
  const read = isPasted(note) ? [note.aiEvaluation, ...itemTexts(note.aiHighlights), note.aiOpenPricing].filter(Boolean).join('\n') : '';
  const head = `[${isPasted(note) ? 'Transcript' : 'Note'}, ${new Date(madeAt(note)).toISOString().slice(0, 16)}]`;
  const words = read.slice(0, 2200) || textOf(note).slice(0, 1800);
  return [head, words, listed('Next step', note.aiNextSteps), listed('They will', note.aiCustomerActions)].filter(Boolean).join('\n');
}

/** What was written about a meeting, how much of each kind, and the next steps in it. */
function material({ recType, recId, companyId, startMs, transcriptIds, logged }: Meeting, written: Written) {
  const isOnIt = (note: Note): boolean =>
    (companyId !== '' && note.companyId === companyId) || (note.entityType === recType && note.entityId === recId);
  const notes = written.notes
    .filter((note) => !note.activityId || !logged.length || logged.includes(note.activityId))
    .filter((note) => isOnIt(note) && !note.system && !isKeptToTeam(note) && madeAt(note) >= startMs - margin)
    .slice(-4);
  const calls = written.transcripts
    .filter(({ activityId }) => !activityId || !logged.length || logged.includes(activityId))
    .filter(
      (call) =>
        transcriptIds.includes(call.id) ||
        (companyId !== '' && call.companyId === companyId && Math.abs(madeAt(call) - startMs) <= 12 * HOUR),
    )
    .slice(0, 2);
  const ofCalls = calls.map(({ summary = '', commitments, next_steps }) =>
    [summary.slice(0, 1500), listed('Commitment', commitments), listed('Next step', next_steps)].filter(Boolean).join('\n'),
  );
  const pasted = notes.filter(isPasted).length;
  return {
    words: [...notes.map(notePart), ...ofCalls].filter(Boolean).join('\n\n'),
    read: [
      notes.length > pasted && counted(notes.length - pasted, 'note'),
      calls.length + pasted > 0 && counted(calls.length + pasted, 'transcript'),
    ].filter(Boolean),
    nextSteps: [
      ...new Set(
        [
          ...notes.map(({ aiNextSteps }) => aiNextSteps),
          ...calls.flatMap(({ commitments, next_steps }) => [commitments, next_steps]),
        ].flatMap(itemTexts),
      ),
    ],
  };
}

interface Saved {
  at: number;
  /** Its headers, and how it begins. */
  head: string;
}

/** The mails that were filed as documents since a time; older imports keep their text as a note. */
async function savedMails({ app, rows }: JobContext, { notes }: Written, since: number): Promise<Saved[]> {
  const saved = notes.filter(isExtract).map((note) => ({ at: madeAt(note), head: textOf(note).slice(0, 1200) }));
  await eachInSteps(await rows('document', ['filename', 'name', 'createdAt', 'uploadedAt']), (row) => {
    const at = Date.parse(firstText(row, 'uploadedAt', 'createdAt'));
    const isMail = at >= since && /\.(?:eml|msg)$/i.test(firstText(row, 'filename', 'name'));
    if (isMail) saved.push({ at, head: (app.store.get('document', row.id)?.extractedText ?? '').slice(0, 1200) });
  });
  return saved;
}

function recapped(addresses: readonly string[], startMs: number, mail: MailBook, savedOnes: readonly Saved[]): boolean {
  const heads = savedOnes.filter(({ at }) => at >= startMs).map(({ head }) => head);
  const saved = heads.filter((head) => isRecap(/^\s*subject:(.*)$/im.exec(head)?.[1] ?? '')).flatMap(addressesIn);
  return addresses.some((one) => saved.includes(one) || mail.with(one).some(({ at, row }) => at >= startMs && isRecap(row.subject ?? '')));
}

/** "By Friday" was said in the meeting; what should be done by now is due today. */
function dayOfStep(step: string, saidAt: number, now: number): string {
  const [named, today] = [dueOf(step, saidAt), dayFrom(now)];
  return named && named < today ? today : named || workdays(2, now);
}

/** Whether the user has followed up on what a recap is of, or says that it was not held, or was somebody else's. */
function isSettled({ store }: App, { action, entityId }: Proposal): boolean {
  const ids = (action?.['meetings'] ?? []) as string[];
  const standing = ids
    .flatMap((id) => store.get('activity', id) ?? [])
    .filter((meeting) => {
      const { afterAt, status, outcome, companyId, contactId, entityId: on } = meeting;
      return !afterAt && status !== 'cancelled' && outcome !== 'rescheduled' && (companyId || contactId || on) === entityId;
    });
  return ids.length > 0 && !standing.length;
}

export const afterMeeting: Job = {
  name,
  kind,
  forAccounts: true,
  async *propose(ctx) {
    const { app, now } = ctx;
    const since = now - (WINDOW_DAYS + 1) * DAY;
    const written = await writtenSince(ctx, since);
    const saved = await savedMails(ctx, written, since);
    const meetings = await endedMeetings(ctx, written);
    ctx.looked(meetings.length, counted(meetings.length, 'meeting that ended', 'meetings that ended'));
    const own = _ownMailIdentity(app.loadConfig());
    let tried = 0;
    for (const meeting of meetings) {
      const { recType: entityType, recId: entityId, startMs, endMs, subject, isLater } = meeting;
      const record = isTableName(entityType) && app.store.get(entityType, entityId);
      const { words, read, nextSteps } = material(meeting, written);
      const day = `${dayFrom(startMs)}${isLater ? `T${localClock(new Date(startMs))}` : ''}`;
      const stamp = `${name}:${entityId}:${day}:${words ? 'read' : 'bare'}`;
      if (!record || (!words && now - endMs < patience) || (await ctx.queue.seen(stamp)) || (await ctx.waits(kind, entityId))) continue;
      const addresses = meeting.attendees
        .map(({ email }) => email)
        .filter((one) => !own.emails.includes(one) && !own.domains.includes(_domainFromEmail(one)));
      const [recipients, tasks] = [
        ctx.people(addresses),
        nextSteps.slice(0, mostTasks).map((step) => ({ subject: step, date: dayOfStep(step, endMs, now) })),
      ];
      const mail = await ctx.mail();
      if (recapped(addresses, startMs, mail, saved) || (!recipients.length && !tasks.length)) continue;
      // Whoever wrote to them since has thanked them, whatever the subject says.
      if (!words && addresses.some((one) => mail.with(one).some(({ isIn, at }) => !isIn && at >= endMs))) continue;
      if (++tried > MAX_PER_RUN) return;

      const [who, on, about] = [displayName(entityType, record), nearDay(new Date(startMs)), { entityType, entityId }];
      const intent = words
        ? `the recap of our meeting on ${on}: thank them, say what was agreed and who does what next. Leave out the seller's private remarks. What was written about it:\n${words}`
        : `a short thank-you for our meeting on ${on}. Nothing was written down, so invent nothing that was said.`;
      const letter = { ...about, recipients, intent, subject: `Recap: ${subject || `our meeting on ${on}`}` };
      const filed = recipients.length ? await ctx.attempt(`${name} ${entityId}`, () => ctx.draft(letter)) : null;
      if (filed === undefined) continue;
      yield {
        kind,
        stamp,
        ...about,
        who,
        title: `${filed ? 'Send the recap' : 'Add the next steps'} of ${subject || `the meeting with ${who}`}`,
        why: [
          `You met on ${on}, and no recap has gone out`,
          words ? `Written from ${read.join(' and ')}` : 'Nothing was written down, so it only says thank you',
        ],
        preview: filed?.preview ?? { kind: 'text', text: 'Nobody in the meeting has an address on file.' },
        action: { ...filed?.action, type: name, tasks, ...about, job: name, meetings: meeting.logged },
      };
    }
  },
  async isOver(proposal, { app, mails }) {
    const isBare = proposal.stamp.endsWith(':bare');
    return isSettled(app, proposal) || (await mails()).some(({ subject, dir }) => isRecap(subject) || (isBare && dir === 'out'));
  },
  besidesMail(proposal, app) {
    const { title, action } = proposal;
    if (!action?.tasks?.length || isSettled(app, proposal)) return undefined;
    const text = 'There is no recap to send any more.';
    return {
      title: title.replace(/^Send the recap/, 'Add the next steps'),
      why: [],
      preview: { kind: 'text', text },
      action: { ...action, draftId: undefined },
    };
  },
  actionType: name,
  execute: tasksThenSend,
};
