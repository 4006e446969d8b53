/** Ties transcripts that came as notes to the recent meetings that they record. */
import type { App } from '#core/server/app.ts';
import type { Store } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { _zvNoteIsTx } from '#book/notes/shared/row.ts';
import { _notesLooksLikeTranscript } from '#book/notes/shared/speech.ts';
import { instantOf, localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _isMeetingType } from '#day/calendar/shared/activity-types.ts';
import { isMeeting } from '../../shared/log.ts';
import { accountOf } from './log.ts';

const hour = 3_600_000;
const LOOK_DAYS = 14;
/** A transcript may be filed the day after its meeting. */
const latest = 36 * hour;

const timeOfNote = ({ meetingDate, date, createdAt }: Partial<Note>): number => instantOf(meetingDate || date || createdAt || '');
/** One without an hour is on the day for which it was planned, however early it was written down. */
const timeOfMeeting = ({ meetingStart, dueDate, completedAt, date, createdAt }: Partial<Activity>): number =>
  instantOf(meetingStart || dueDate || completedAt || date || createdAt || '');
const accountOfNote = ({ companyId, entityType, entityId = '' }: Partial<Note>): string =>
  companyId || (entityType === 'company' ? entityId : '');

export const isMeetingAct = (activity: Activity): boolean =>
  activity.status !== 'cancelled' && (isMeeting(activity) || _isMeetingType(activity.activityType || activity.type || ''));
const isMeetingNote = (note: Note): boolean => _zvNoteIsTx(note) || _notesLooksLikeTranscript(textOf(note));

/** Which note may go with which meeting, the likeliest first: of one account or person, and near in time. */
export function pairs(notes: readonly Partial<Note>[], meetings: readonly Activity[]): [noteId: string, meetingId: string][] {
  const found: { ids: [string, string]; apart: number }[] = [];
  const ofAccount = Map.groupBy(meetings, accountOf);
  // Whoever is of no account, such as a lead, has notes and meetings of their own.
  const ofPerson = Map.groupBy(meetings, ({ contactId, entityId = '' }) => contactId || entityId);
  for (const note of notes) {
    if (note.system || note.activityId || !note.id) continue;
    const [at, account] = [timeOfNote(note), accountOfNote(note)];
    const person = note.contactId || note.entityId;
    const theirs = account ? ofAccount.get(account) : person && ofPerson.get(person);
    for (const meeting of theirs || []) {
      const start = timeOfMeeting(meeting);
      // Nobody writes down what is yet to be said.
      if (instantOf(note.createdAt ?? '') < start) continue;
      const isSameDay = localDay(new Date(at)) === localDay(new Date(start));
      if (!isSameDay && !(at > start && at - start <= latest)) continue;
      // Colleagues may meet an account on one day, each with notes of their own.
      const isOthers = (note.syncedFromInstall ?? '') !== (meeting.syncedFromInstall ?? '');
      found.push({ ids: [note.id, meeting.id], apart: Math.abs(at - start) + (isSameDay ? 0 : latest) + (isOthers ? 2 * latest : 0) });
    }
  }
  return found.toSorted((a, b) => a.apart - b.apart).map(({ ids }) => ids);
}

export interface Linked {
  linked: number;
  cleared: number;
}

export async function linkRecent(store: Store, nowMs: number = Date.now()): Promise<Linked> {
  // Nothing was written yet about the days to come.
  const [from, until] = [nowMs - LOOK_DAYS * 24 * hour, nowMs + 24 * hour].map((at) => new Date(at).toISOString()) as [string, string];
  const counts = { linked: 0, cleared: 0 };
  const recent = await store.findBetween('activity', ['completedAt', 'meetingStart', 'dueDate', 'createdAt'], from, until);
  const isRecent = (activity: Activity): boolean =>
    firstText(activity, 'completedAt', 'meetingStart', 'date', 'createdAt') >= from ||
    (activity.dueDate ?? '').slice(0, 10) >= from.slice(0, 10);
  const meetings = recent.filter((activity) => isRecent(activity) && isMeetingAct(activity));
  if (!meetings.length) return counts;

  const gone = { actor: 'system', reason: 'the linked transcript note is gone' };
  for (const { id, transcriptId, transcriptLinkedAt } of meetings) {
    if (!transcriptId || !transcriptLinkedAt || store.get('note', transcriptId)) continue;
    if (store.get('activity', id)?.transcriptId !== transcriptId) continue;
    await store.patch('activity', id, { transcriptId: undefined, transcriptLinkedAt: undefined } as object, gone);
    counts.cleared += 1;
  }

  const written = await store.findBetween('note', ['date', 'createdAt'], from, until);
  const notes = written.filter((note) => (note.date || note.createdAt || '') >= from);
  const tied = { actor: 'system', reason: 'a meeting and its transcript, linked' };
  for (const [noteId, meetingId] of pairs(notes, meetings)) {
    const [note, meeting] = [store.get('note', noteId), store.get('activity', meetingId)];
    if (!note || !meeting || meeting.transcriptId || note.activityId || !isMeetingNote(note) || !isMeetingAct(meeting)) continue;
    await store.patch('activity', meetingId, { transcriptId: noteId, transcriptLinkedAt: new Date(nowMs).toISOString() }, tied);
    await store.patch('note', noteId, { activityId: meetingId }, tied);
    counts.linked += 1;
  }
  return counts;
}

/** Runs only when notes or activities changed since the last run that succeeded. */
export function makeMeetingLinkTick({ store, log, now }: App): () => Promise<void> {
  let seen = '';
  const versions = (): string => `${store.tableVersion('note')}:${store.tableVersion('activity')}`;
  return async function _meetingLinkTick() {
    if (versions() === seen) return;
    try {
      const { linked, cleared } = await linkRecent(store, now());
      seen = versions();
      const off = cleared ? `, ${cleared} link(s) to a deleted note taken off` : '';
      if (linked || cleared) log(`[notes] meetings and their transcripts: ${linked} linked${off}`);
    } catch (error) {
      log(`[notes] meeting link: ${reasonOf(error)}`);
    }
  };
}
