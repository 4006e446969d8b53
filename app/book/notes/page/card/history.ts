import type { CardContext } from '#core/page/sections.ts';
import { instantOf } from '#book/records/shared/calendar-day.ts';
import type { Activity } from '../../shared/activity.ts';
import { _isEmailNote } from '../../shared/notes-and-sends.ts';
import type { Note } from '../../shared/note.ts';
import { daysOf } from '#day/calendar/shared/activity-days.ts';
import type { MailThread } from '#mail/mailbox/shared/record-mail.ts';
import { loggedActivityId } from '../../shared/promise.ts';
import { _noteTs, _zvNoteIsTx, type HistoryRow } from '../../shared/row.ts';

/** When a meeting began. A whole day is that day wherever the user is, though it is written as a moment. */
const startOf = (meeting: Activity): string => (meeting.allDay && daysOf(meeting).dateKey) || (meeting.meetingStart ?? '');

/** What is still to come stands among the record's tasks. A meeting that did not happen can still turn out to have been held. */
function hasHappened(activity: Activity): boolean {
  const { status, outcome, meetingStart } = activity;
  if (status === 'cancelled') return outcome === 'not_held';
  return status !== 'open' || (Boolean(meetingStart) && instantOf(startOf(activity)) < Date.now());
}

export function timeOf(row: HistoryRow): number {
  if (row._mail) return Date.parse(row._mail.last) || 0;
  if (row._meetingAct && !row._isFurther && hasHappened(row._meetingAct)) return instantOf(startOf(row._meetingAct)) || _noteTs(row);
  if (!row._act) return _noteTs(row);
  const { completedAt, date, dueDate, createdAt } = row._act;
  return instantOf(startOf(row._act) || completedAt || date || dueDate || createdAt || '') || 0;
}

/** The notes of a meeting, each with it. The transcript stands for the meeting, else the note that was written first. */
function onMeeting(meeting: Activity, notes: readonly Note[]): HistoryRow[] {
  const inOrder = notes.toSorted((a, b) => Number(_zvNoteIsTx(b)) - Number(_zvNoteIsTx(a)) || _noteTs(a) - _noteTs(b));
  return inOrder.map((note, at) => ({ ...note, _meetingAct: meeting, ...(at > 0 && { _isFurther: true }) }));
}

export function mailRow(thread: MailThread): HistoryRow {
  return { id: `mail-${encodeURIComponent(thread.key)}`, _mail: thread };
}

/** A record's notes, what was done and its mail as one stream, the newest first. */
export function historyOf({ notes: stored = [], noteActivities = [], mailThreads = [] }: Partial<CardContext>): HistoryRow[] {
  // Mails were once noted as well; they stand here as mail.
  const notes = stored.filter((note) => !_isEmailNote(note));
  const byMeeting = Map.groupBy(notes, ({ activityId = '' }) => activityId);
  const meetings = noteActivities.filter(({ id }) => byMeeting.has(id));
  const written = meetings.flatMap((meeting) => onMeeting(meeting, byMeeting.get(meeting.id) ?? []));
  const folded = new Set(written.map(({ id }) => id));
  // A call that a note tells of is read in the note. What the note promised is an event of its own once it is done.
  const told = new Set(notes.map(loggedActivityId));
  const done = noteActivities
    .filter((activity) => hasHappened(activity) && !byMeeting.has(activity.id) && !told.has(activity.id))
    .map((activity): HistoryRow => ({ id: activity.id, activityType: activity.activityType ?? '', _act: activity }));
  const timed = [...notes.filter(({ id }) => !folded.has(id)), ...written, ...done, ...mailThreads.map(mailRow)].map(
    (row): [HistoryRow, number] => [row, timeOf(row)],
  );
  return timed.toSorted(([, a], [, b]) => b - a).map(([row]) => row);
}

declare module '#core/page/sections.ts' {
  interface CardContext {
    notes?: Note[];
    noteActivities?: Activity[];
    mailThreads?: MailThread[];
    /** What belongs into the history and could not be read, such as `The mail`. */
    historyLacks?: string;
    /** Pictures of those who wrote, by their address. */
    historyPhotos?: { [address: string]: string };
  }
}
