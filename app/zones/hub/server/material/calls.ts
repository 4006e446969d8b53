// An account's calls and meetings: recorded, noted or logged, often all three.
import type { App } from '#core/server/app.ts';
import type { Transcript } from '#book/memory/shared/transcript.ts';
import { activitiesWith, notesOn } from '#book/notes/server/door.ts';
import { toldInNotes, wasMoved, type Activity } from '#book/notes/shared/activity.ts';
import { labelledSummary } from '#book/notes/shared/evaluation.ts';
import { isKeptToTeam, textOf, type Note } from '#book/notes/shared/note.ts';
import { noteBehind } from '#book/notes/shared/promise.ts';
import { isInternalMeeting } from '#book/notes/shared/scope.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { daysOf } from '#day/calendar/shared/activity-days.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { _fold, type AccountCall } from '../../shared/material.ts';

const blankCall = { txId: '', summary: '', text: '', transcript: '', full: '', meeting: false, ai: false };
const isMeeting = (type: string): boolean => /meeting|demo|onsite/i.test(type);

function callOfTranscript(transcript: Transcript): AccountCall {
  const { id, title, createdAt: at = '', text = '', activityId: meetingId = '', signals: highlights, next_steps: nextSteps } = transcript;
  const summary = labelledSummary(transcript.summary, { highlights, nextSteps });
  return { ...blankCall, id, txId: id, meetingId, subject: title ?? '', at, summary, ai: summary !== '', transcript: text, rank: 3 };
}

/** What is kept to the team never reaches a customer's page. */
function callOfNote(note: Note): AccountCall | [] {
  const type = [note.kind, note.noteType, note.channel].join(' ');
  const isCall = note.isTranscript || note.aiEvaluation || isMeeting(type) || /call|transcript/i.test(type);
  if (!isCall || isKeptToTeam(note)) return [];
  const [full, meeting] = [textOf(note), isMeeting(type)];
  const { aiEvaluation, aiHighlights: highlights, aiObjections: objections, aiNextSteps: nextSteps } = note;
  const summary = labelledSummary(aiEvaluation, { highlights, objections, nextSteps });
  return {
    id: note.id,
    subject: note.title ?? '',
    meetingId: note.activityId ?? '',
    at: firstText(note, 'meetingDate', 'date', 'createdAt'),
    txId: firstText(note, 'transcriptId'),
    summary,
    ai: summary !== '',
    text: note.isTranscript ? '' : full,
    transcript: note.isTranscript ? full : '',
    full,
    meeting,
    rank: 2,
  };
}

function heldAt(activity: Activity): string {
  return (activity.allDay && daysOf(activity).dateKey) || firstText(activity, 'meetingStart', 'date', 'completedAt', 'createdAt');
}

/** What a note tells of stands in the note, where it is kept to the team or not. */
function callOfActivity(activity: Activity, now: number): AccountCall | [] {
  if (noteBehind(activity)) return [];
  const { id, activityType = '', status = '', subject = '', transcriptId = '', meetingStart = '', allDay } = activity;
  const { dateKey, endKey } = daysOf(activity);
  const meeting = isMeeting(activityType);
  // One for whole days is held once they are over.
  const from = Date.parse(allDay && dateKey ? `${endKey || dateKey}T24:00` : meetingStart);
  const wasHeld = /done|complete|closed/i.test(status) || (status !== 'cancelled' && !wasMoved(activity) && from < now);
  if (!wasHeld || !(meeting || /call/i.test(activityType))) return [];
  const told = { txId: transcriptId, text: toldInNotes(activity) };
  return { ...blankCall, id, meetingId: id, subject, at: heldAt(activity), ...told, meeting, rank: 1 };
}

/** Without a title, or with the one that the app gives. */
const isUnnamed = ({ subject }: AccountCall): boolean => /^(?:call|meeting)?$/i.test(subject.trim());
const nameOfCall = ({ subject, meeting }: AccountCall): string => subject.trim() || (meeting ? 'Meeting' : 'Call');

/**
 * Records are of one call when they name one transcript or one meeting, or one subject on one day. Two notes that
 * nobody gave a title are two calls, and so are two recordings: who rings twice a day writes twice.
 */
function folded(records: AccountCall[]): AccountCall[] {
  const calls: AccountCall[] = [];
  const places = new Map<string, number>();
  const sources = new Set<string>();
  for (const record of records) {
    const ids = [record.txId, record.meetingId].flatMap((id) => id || []);
    const name = `${_cfDayOf(record.at)} ${nameOfCall(record).toLowerCase()}`;
    const isAnother = isUnnamed(record) && sources.has(`${record.rank} ${places.get(name)}`);
    const keys = isAnother ? ids : [...ids, name];
    const place = keys.map((key) => places.get(key)).find((at) => at !== undefined) ?? calls.length;
    calls[place] = calls[place] ? _fold(calls[place], record) : record;
    sources.add(`${record.rank} ${place}`);
    for (const key of [...ids, name]) places.set(key, place);
  }
  return calls.map((call) => ({ ...call, subject: nameOfCall(call) })).sort((a, b) => b.at.localeCompare(a.at));
}

/** The calls and meetings that were held about a record, each once; none that is the team's own. */
export async function callsOf(app: App, entityType: string, id: string): Promise<AccountCall[]> {
  const { store } = app;
  const isContact = entityType === 'contact';
  const places = entityType === 'opportunity' ? { opportunityId: [id], oppId: [id] } : isContact ? {} : { companyId: [id] };
  const [recorded, noted, logged] = await Promise.all([
    isContact ? [] : store.find('transcript', { companyId: id }),
    notesOn(store, entityType, id),
    activitiesWith(store, isContact ? [id] : [], { entityId: [id], ...places }),
  ]);
  // A call was recorded and noted: kept to the team on one, it is on the other.
  const kept = new Set(noted.filter(isKeptToTeam).map(({ transcriptId }) => transcriptId));
  const { domains } = _ownMailIdentity(app.loadConfig());
  const isAmongUs = (activity: Activity | null): boolean => activity !== null && isInternalMeeting(activity, domains);
  const tellsOfUs = ({ activityId = '' }: { activityId?: string | undefined }): boolean => isAmongUs(store.get('activity', activityId));
  // What was written on a meeting that nobody came to is no call.
  const wasOff = ({ activityId = '' }: Note): boolean => store.get('activity', activityId)?.status === 'cancelled';
  /** A note may be written, and a recording brought in, days after the meeting. */
  function atMeeting(call: AccountCall): AccountCall {
    const meeting = store.get('activity', call.meetingId ?? '');
    return meeting?.meetingStart ? { ...call, at: heldAt(meeting) } : call;
  }
  return folded([
    ...recorded.filter((one) => !kept.has(one.id) && !tellsOfUs(one)).map((one) => atMeeting(callOfTranscript(one))),
    ...noted
      .filter((note) => !tellsOfUs(note) && !wasOff(note) && !isUnderReview(note))
      .flatMap((note) => [callOfNote(note)].flat().map(atMeeting)),
    ...logged.filter((one) => !isAmongUs(one) && !isUnderReview(one)).flatMap((one) => callOfActivity(one, app.now())),
  ]);
}
