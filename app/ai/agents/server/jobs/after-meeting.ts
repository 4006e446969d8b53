/** Proposes the recap of a meeting that has ended without one, with the tasks that came out of it. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { counted } from '#core/shared/counted.ts';
import { isTableName } from '#core/shared/records.ts';
import { itemTexts } from '#book/notes/shared/evaluation.ts';
import { isKeptToTeam, textOf, type Note } from '#book/notes/shared/note.ts';
import { onTheClock } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { localClock } from '#day/calendar/shared/activity-days.ts';
import { dueOf } from '#day/meetings/shared/due-of.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { calendarInvitation } from '#mail/mailbox/shared/reading/languages.ts';
import { calendarAnswer } from '#outreach/tracking/shared/intent.ts';
import { DAY, dayFrom, HOUR, workdays } from '../../shared/days.ts';
import { addressesIn, type MailBook } from '../../shared/mail-book.ts';
import type { Proposal, Wish } from '../../shared/proposal.ts';
import { tasksThenSend } from '../actions.ts';
import type { Job, JobContext } from '../door.ts';
import { isExtract, madeAt, writtenSince, type Written } from './written.ts';
import { endedMeetings, type Meeting, WINDOW_DAYS } from './ended-meetings.ts';

const [name, kind] = ['after_meeting', 'qvl.after_meeting'];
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

const isPasted = (note: Note): boolean => Boolean(note.isTranscript || (note.aiEvaluation && note.aiHighlights?.length));
const listed = (head: string, items: unknown): string =>
  itemTexts(items)
    .map((item) => `${head}: ${item}`)
    .join('\n');

function notePart(note: Note): string {
  // A pasted transcript goes in as its read: its first minutes are greetings.
  const read = isPasted(note) ? [note.aiEvaluation, ...itemTexts(note.aiHighlights), note.aiOpenPricing].filter(Boolean).join('\n') : '';
  const head = `[${isPasted(note) ? 'Transcript' : 'Note'}, ${onTheClock(new Date(madeAt(note)).toISOString())}]`;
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
    ].filter((part) => part !== false),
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

interface Recap {
  who: string;
  stamp: string;
  /** What was written about the meeting, and how much of each kind. */
  words: string;
  read: string[];
  recipients: ReturnType<JobContext['people']>;
  tasks: { subject: string; date: string }[];
}

/** What a meeting's recap is written from and whom it goes to, where one is due. */
async function recapDue(ctx: JobContext, meeting: Meeting, written: Written, saved: readonly Saved[]): Promise<Recap | undefined> {
  const { app, now } = ctx;
  const { recType, recId, startMs, endMs, isLater } = meeting;
  const record = isTableName(recType) && app.store.get(recType, recId);
  const { words, read, nextSteps } = material(meeting, written);
  const day = `${dayFrom(startMs)}${isLater ? `T${localClock(new Date(startMs))}` : ''}`;
  const stamp = `${name}:${recId}:${day}:${words ? 'read' : 'bare'}`;
  if (!record || (!words && now - endMs < patience) || (await ctx.queue.seen(stamp)) || (await ctx.waits(kind, recId))) return undefined;

  const own = _ownMailIdentity(app.loadConfig());
  const isOther = (one: string): boolean => !own.emails.includes(one) && !own.domains.includes(_domainFromEmail(one));
  const addresses = meeting.attendees.map(({ email }) => email).filter(isOther);
  const recipients = ctx.people(addresses);
  const tasks = nextSteps.slice(0, mostTasks).map((step) => ({ subject: step, date: dayOfStep(step, endMs, now) }));
  const mail = await ctx.mail();
  if (recapped(addresses, startMs, mail, saved) || (!recipients.length && !tasks.length)) return undefined;
  // Whoever wrote to them since has thanked them, whatever the subject says.
  const wasThanked = (one: string): boolean => mail.with(one).some(({ isIn, at }) => !isIn && at >= endMs);
  return !words && addresses.some(wasThanked) ? undefined : { who: displayName(recType, record), stamp, words, read, recipients, tasks };
}

/** Has the recap written; nothing where that failed, so that the next run tries again. */
async function wishFor(
  ctx: JobContext,
  meeting: Meeting,
  { who, stamp, words, read, recipients, tasks }: Recap,
): Promise<Wish | undefined> {
  const { recType: entityType, recId: entityId, startMs, subject, logged } = meeting;
  const [on, about] = [nearDay(new Date(startMs)), { entityType, entityId }];
  const intent = words
    ? `the recap of our meeting on ${on}: thank them, say what was agreed and who does what next. Leave out the seller's private remarks. What was written about it:\n${words}`
    : `a short thank-you for our meeting on ${on}. Nothing was written down, so invent nothing that was said.`;
  const letter = { ...about, recipients, intent, subject: `Recap: ${subject || `our meeting on ${on}`}` };
  const filed = recipients.length ? await ctx.attempt(`${name} ${entityId}`, () => ctx.draft(letter)) : null;
  if (filed === undefined) return undefined;
  return {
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
    action: { ...filed?.action, type: name, tasks, ...about, job: name, meetings: logged },
  };
}

export const afterMeeting: Job = {
  name,
  kind,
  forAccounts: true,
  async *propose(ctx) {
    const since = ctx.now - (WINDOW_DAYS + 1) * DAY;
    const written = await writtenSince(ctx, since);
    const saved = await savedMails(ctx, written, since);
    const meetings = await endedMeetings(ctx, written);
    ctx.looked(meetings.length, counted(meetings.length, 'meeting that ended', 'meetings that ended'));
    let tried = 0;
    for (const meeting of meetings) {
      const recap = await recapDue(ctx, meeting, written, saved);
      if (!recap) continue;
      if (++tried > MAX_PER_RUN) return;
      const wish = await wishFor(ctx, meeting, recap);
      if (wish) yield wish;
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
