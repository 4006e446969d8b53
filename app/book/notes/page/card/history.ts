import type { CardContext } from '#core/page/sections.ts';
import { instantOf } from '#book/records/shared/calendar-day.ts';
import type { Activity } from '../../shared/activity.ts';
import type { Note } from '../../shared/note.ts';
import type { MailThread } from '#mail/mailbox/shared/record-mail.ts';
import { _noteTs, type HistoryRow } from '../../shared/row.ts';

/** What is still to come stands among the record's tasks. */
function hasHappened({ status, meetingStart }: Activity): boolean {
  if (status === 'cancelled') return false;
  return status !== 'open' || (Boolean(meetingStart) && Date.parse(meetingStart ?? '') < Date.now());
}

export function timeOf(row: HistoryRow): number {
  if (row._mail) return Date.parse(row._mail.last) || 0;
  if (!row._act) return _noteTs(row);
  const { meetingStart, completedAt, date, dueDate } = row._act;
  return instantOf(meetingStart || completedAt || date || dueDate || '') || 0;
}

/** A record's notes, what was done and its mail as one stream, the newest first. */
export function historyOf({ notes = [], noteActivities = [], mailThreads = [] }: Partial<CardContext>): HistoryRow[] {
  const done = noteActivities
    .filter(hasHappened)
    .map((activity): HistoryRow => ({ id: activity.id, activityType: activity.activityType ?? '', _act: activity }));
  const mails = mailThreads.map((thread): HistoryRow => ({ id: `mail-${encodeURIComponent(thread.key)}`, _mail: thread }));
  const timed = [...notes, ...done, ...mails].map((row): [HistoryRow, number] => [row, timeOf(row)]);
  return timed.toSorted(([, a], [, b]) => b - a).map(([row]) => row);
}

declare module '#core/page/sections.ts' {
  interface CardContext {
    notes?: Note[];
    noteActivities?: Activity[];
    mailThreads?: MailThread[];
    /** Pictures of those who wrote, by their address. */
    historyPhotos?: { [address: string]: string };
  }
}
