import type { App } from '#core/server/app.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _emailThreadSegments } from '#mail/mailbox/shared/reading/segments.ts';
import type { Activity } from '../shared/activity.ts';
import { _isAiNote } from '../shared/ai-note.ts';
import { followUpDay } from '../shared/follow-up.ts';
import { _detectNextSteps } from '../shared/next-steps.ts';
import { _classifyNoteActivity, type ActivityClass } from '../shared/note-activity.ts';
import { noteTime } from '../shared/note-when.ts';
import { mentionsOf, taggedPeople, type Note } from '../shared/note.ts';
import { extractDate } from '../shared/parse/day.ts';
import { loggedActivityId, promisedActivityId } from '../shared/promise.ts';
import { _zvActLabel } from '../shared/row.ts';
import { sentencesOf, unquoted } from '../shared/sentence-end.ts';
import { _notesLooksLikeTranscript } from '../shared/speech.ts';
import { notes } from './door.ts';
import { idFields } from './with-people.ts';

export async function followNote(app: App, note: Note): Promise<void> {
  for (const step of [_deriveActivitiesFromNote, _noteMentionsToOpp]) {
    await step(app, note).catch((error: Error) => app.log(`[note] ${note.id}: ${error.message}`));
  }
}

/** What is derived from a note is about the same records and people. */
function about({ entityType = '', entityId = '', text, companyId, contactId, opportunityId, ...note }: Note): Partial<Activity> {
  const contactIds = taggedPeople(note);
  const own = idFields[entityType];
  return {
    companyId,
    contactId,
    opportunityId,
    ...(contactIds.length && { contactIds }),
    ...(own && { [own]: entityId }),
    notes: text,
    source: 'note',
  };
}

/** A note's text without the mails that were pasted into it. */
function ownWords({ text = '' }: Pick<Note, 'text'>): string {
  const [own, ...pasted] = _emailThreadSegments(text);
  return unquoted(pasted.length ? (own?.text ?? '') : text);
}

function taskSubject(note: Note): string {
  const people = taggedPeople(note);
  const who = mentionsOf(note).filter(({ id = '' }) => people.includes(id));
  if (who.length === 1 && who[0]?.label) return `Follow up with ${who[0].label}`;
  return _detectNextSteps(ownWords(note)).find(({ subject }) => subject.startsWith('Follow up with'))?.subject ?? 'Follow up';
}

const talk = /call|meet|demo|visit|on-?site/i;

const noAnswer = 'No answer';

/**
 * Whether the same talk was logged already, by the calendar or by hand. An attempt that reached nobody is none, one with
 * other people is another, and so are two notes that are each of a call.
 */
async function isLogged({ store }: App, note: Note, day: string): Promise<boolean> {
  const { entityId = '', noteType = '' } = note;
  const [place, people] = [[entityId], taggedPeople(note)];
  const known = await store.findAny('activity', { entityId: place, companyId: place, contactId: place, opportunityId: place });
  return known.some(({ activityType = '', status, outcome, source, contactId = '', contactIds = [], meetingStart, completedAt, date }) => {
    const at = meetingStart || completedAt || date;
    const others = [contactId, ...contactIds].filter(Boolean);
    const withOthers = people.length > 0 && others.length > 0 && !others.some((id) => people.includes(id));
    const isOther = outcome === noAnswer || withOthers || (source === 'note' && talk.test(noteType));
    return !isOther && talk.test(activityType) && status !== 'open' && status !== 'cancelled' && localDay(new Date(at ?? '')) === day;
  });
}

/** The call or meeting that is still to come, with the words that plan it. */
const planned = new RegExp(
  rawLines`
    (?:
      \b(?:set ?up|schedul|book|arrang|plan|need|want|propos|request|ask(?:s|ed)?(?: us| me)? for)\w*(?:\s+[\w'’-]+){0,3}?|
      (?:\b(?:will|to|should|must|let['’]?s|please|not)|['’]ll|n['’]t)(?:\s+(?:have|do|hold|(?:get|jump|hop) on)(?:\s+an?(?:other)?)?)?
    )\s+(?:call|meeting|demo|visit|on-?site)\b
  `,
  'gi',
);

/** "We haven't met with them yet" tells of no meeting. */
const notHeld = /\b(?:(?:has|have|had)(?:n['’]?t| not)|never)(?: yet| ever| actually| even)? (?:met|had|held|spoken?|talked)\b/gi;

/** "Follow up if no answer" tells of no attempt yet, and a mail without an answer of no call. */
const notTried = new RegExp(
  rawLines`
    \b(?:if|in case)(?: [\w'’]+){0,4}? no (?:answer|response)\b|
    (?<!\b(?:call|phone|rang)[^.!?\n]*)\b(?:e-?mail|sent|wrote)(?:(?!\b(?:call|phone))[^.!?\n])*?\bno (?:answer|response)\b|
    \bno (?:answer|response) (?:to|on) (?:(?:my|our|the|last) ){0,2}(?:e-?mail|message|offer|proposal|quote)
  `,
  'gi',
);

const meeting = '(?:call|meeting|demo|visit)';
const off = '(?:cancell?ed|postponed|rescheduled|called off|moved)';
/** One that was called off, with the words that say so. */
const calledOff = new RegExp(
  rawLines`
    \b${meeting}(?: [\w'’-]+){0,4}? (?:(?:was|got|is|has been) )?${off}\b|
    \b${off} (?:(?:the|our|my|his|her|their|this) )?${meeting}\b
  `,
  'gi',
);
const wasHeld = /\b(?:had|met|was|went|held|gave|done|completed|spoke|talked|got|jumped|hopped|good|great|productive|demoed)\b/i;

/** The talks of a note that had taken place when it was written: "Call with Dana on Friday" is still to come. */
function soFar(text: string, written: Date): string {
  const today = localDay(written);
  const isAhead = (clause: string): boolean => (extractDate(clause, written)?.date ?? '') > today;
  return sentencesOf(text.replace(calledOff, ' '))
    .flatMap((sentence) => (wasHeld.test(sentence) ? sentence : sentence.split(/[,:;]|\s[–—-]\s/).filter((clause) => !isAhead(clause))))
    .join('\n');
}

/** What the user says a note is of counts before its words, but those of an attempt that reached nobody. */
function talkIn({ text = '', noteType = '' }: Note, written: Date, { loadConfig }: App): ActivityClass | null {
  if (/^internal/i.test(noteType)) return null;
  const said = ownWords({ text }).replace(planned, ' ').replace(notHeld, ' ').replace(notTried, ' ');
  const told = _classifyNoteActivity(said);
  if (told?.kind === 'outreach') return told;
  if (!talk.test(noteType)) return _classifyNoteActivity(soFar(said, written));
  return { kind: 'connect', activityType: noteType, subject: _zvActLabel(noteType, loadConfig().activityTypes) };
}

const writtenAt = (note: Note, { now }: App): Date => new Date(noteTime(note, now()) || now());

function promisedIn(note: Note, written: Date): Pick<Activity, 'subject' | 'dueDate'> | undefined {
  const dueDate = followUpDay(ownWords(note), written);
  return dueDate ? { subject: taskSubject(note), dueDate } : undefined;
}

/**
 * A note that promises to follow up by some day becomes a task for that day, and one that tells of a talk, or of an
 * attempt at one, logs that: once, however often the note is saved.
 */
async function _deriveActivitiesFromNote(app: App, note: Note): Promise<void> {
  const { entityType = '', entityId = '', text = '' } = note;
  // In a conversation people say such things of anybody; what was agreed on is told by its evaluation.
  const isTalk = note.isTranscript || _notesLooksLikeTranscript(text);
  if (isTalk || note.system || note.imported || _isAiNote(note)) return;
  const write = async (id: string, activity: Partial<Activity>): Promise<void> => {
    if (app.store.get('activity', id)) return;
    await app.use(notes).addActivityToEntity(entityType, entityId, { ...about(note), id, ...activity });
  };
  const written = writtenAt(note, app);
  const promise = promisedIn(note, written);
  if (promise) await write(promisedActivityId(note), { activityType: 'follow_up', status: 'open', ...promise });

  const told = talkIn(note, written, app);
  if (!told || (told.kind === 'connect' && (await isLogged(app, note, localDay(written))))) return;
  await write(loggedActivityId(note), { status: 'done', ...logged(told, written) });
}

function logged({ kind, activityType, subject }: ActivityClass, written: Date): Partial<Activity> {
  const at = written.toISOString();
  return { activityType, subject, date: at, completedAt: at, ...(kind === 'outreach' && { outcome: noAnswer }) };
}

/** Brings what was derived from a note in line with the note; what the user changed on the activity itself stays. */
async function bringInLine({ store }: App, stored: Activity, was: Partial<Activity> | null, now: Partial<Activity>): Promise<void> {
  const isOwn = (field: string): boolean => !was || Reflect.get(stored, field) === Reflect.get(was, field);
  const change = Object.fromEntries(Object.entries(now).filter(([field]) => isOwn(field)));
  await store.patch('activity', stored.id, change as Partial<Activity>);
}

/** The open task that a note promised is due when the corrected note says. It stays where that promises nothing any more. */
async function correctPromised(app: App, note: Note, before: Note): Promise<void> {
  const task = app.store.get('activity', promisedActivityId(note));
  const [was, now] = [before, note].map((one) => {
    const promise = promisedIn(one, writtenAt(one, app));
    return promise && { notes: one.text, ...promise };
  });
  // One that was given an hour has its place in the calendar.
  if (task?.status === 'open' && !task.meetingStart && was && now) await bringInLine(app, task, was, now);
}

/** The talk that was logged from a note says what the corrected note says, and goes where that tells of none. */
async function correctLogged(app: App, note: Note, before: Note): Promise<void> {
  const stored = app.store.get('activity', loggedActivityId(note));
  if (!stored) return;
  const [was = null, now] = [before, note].map((one) => {
    const written = writtenAt(one, app);
    const told = talkIn(one, written, app);
    return told && { outcome: undefined, notes: one.text, ...logged(told, written) };
  });
  if (now) await bringInLine(app, stored, was, now);
  else await app.store.remove('activity', stored.id, { reason: 'its note tells of no talk any more' });
}

/** What was derived from a note follows its correction. */
export async function correctDerived(app: App, note: Note, before: Note): Promise<void> {
  await correctPromised(app, note, before);
  await correctLogged(app, note, before);
}

export interface DealJoin {
  oppId: string;
  oppName: string;
  /** Who was joined now. */
  linked: { id: string; name: string }[];
}

/** People tagged in a note about a deal join the deal; a tag that goes takes nobody off it. Never fails. */
export async function _noteMentionsToOpp({ store, log }: App, note: Note): Promise<DealJoin> {
  const dealId = note.opportunityId || (note.entityType === 'opportunity' && note.entityId) || '';
  const people = taggedPeople(note);
  const deal = dealId && people.length ? store.get('opportunity', dealId) : null;
  const joined: DealJoin = { oppId: deal?.id ?? '', oppName: deal ? displayName('opportunity', deal) || deal.id : '', linked: [] };
  if (!deal) return joined;
  try {
    // Whoever is set on the deal itself takes part already.
    const known = new Set([deal.contactId, ...(Array.isArray(deal.people) ? deal.people : []), ...store.getLinked(deal.id)]);
    for (const id of people) {
      const contact = known.has(id) ? null : store.get('contact', id);
      if (!contact) continue;
      await store.link(deal.id, id);
      joined.linked.push({ id, name: contact.name || displayName('contact', contact) || id });
    }
  } catch (error) {
    log(`[note] mentions-to-deal failed: ${(error as Error).message}`);
  }
  const names = joined.linked.map(({ name }) => name).join(', ');
  if (names) log(`[note] ${note.id}: ${joined.linked.length} tagged contact(s) joined deal ${joined.oppName} — ${names}`);
  return joined;
}
