// What a rep did: counts by month, and what the notes make of each call and meeting.
import { localDay } from '#book/records/shared/calendar-day.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { labelledSummary } from '#book/notes/shared/evaluation.ts';
import type { Note } from '#book/notes/shared/note.ts';
import { firstOf } from '#zones/hub/shared/cut.ts';
import type { SalesRecord } from '#zones/hub/shared/work.ts';
import type { MeetingRow } from '#zones/work-zones/shared/meetings.ts';
import { noteMeetings } from '#zones/work-zones/shared/sections/timeline.ts';
import { timeOf } from './review.ts';

export const MAX_MONTHS = 180;
export type MonthRow = NonNullable<SalesRecord['acts']>[number];

export interface Bundle {
  threads: readonly { msgs: readonly { at: string }[] }[];
  calls: readonly { at: string; meeting: boolean }[];
  notes: readonly { at?: string; date?: string; createdAt?: string; system?: boolean }[];
  meetings: readonly Pick<MeetingRow, 'at' | 'done'>[];
}

/** The oldest month first; only months in which something happened. */
export function monthsOf(bundles: readonly Bundle[], now: number = 0): MonthRow[] {
  const until = now || Date.now();
  const months = new Map<string, MonthRow>();
  const add = (at: string | undefined, place: 1 | 2 | 3 | 4): void => {
    const time = timeOf(at);
    if (!(time <= until)) return;
    const month = localDay(new Date(time)).slice(0, 7);
    const row = months.get(month) ?? [month, 0, 0, 0, 0];
    row[place] += 1;
    months.set(month, row);
  };
  for (const { threads, calls, notes, meetings } of bundles) {
    for (const { msgs } of threads) for (const { at } of msgs) add(at, 3);
    const held = new Set<object>(noteMeetings(calls, meetings as MeetingRow[], until));
    for (const call of calls) add(call.at, held.has(call) ? 1 : 2);
    // What the app wrote by itself is nothing that the rep did.
    for (const { at, date, createdAt, system } of notes) if (!system) add(at || date || createdAt, 4);
    for (const { at, done } of meetings) if (done || timeOf(at) < until) add(at, 1);
  }
  return [...months.values()].sort(([a], [b]) => a.localeCompare(b)).slice(-MAX_MONTHS);
}

export function clean(rows: unknown): MonthRow[] {
  const count = (value: unknown): number => Math.min(99_999, Math.max(0, Math.round(Number(value)) || 0));
  return firstOf(rows as unknown[][], Infinity)
    .filter((row) => Array.isArray(row) && /^\d{4}-\d\d$/.test(String(row[0])))
    .slice(-MAX_MONTHS)
    .map((row) => [String(row[0]), count(row[1]), count(row[2]), count(row[3]), count(row[4])]);
}

export type Evaluated = Partial<Pick<Note, 'date' | 'createdAt' | 'companyId' | 'entityType' | 'entityId' | 'contactId'>> & {
  aiEvaluation?: string;
  aiHighlights?: readonly unknown[];
  aiObjections?: readonly unknown[];
  aiNextSteps?: readonly unknown[];
  meetingDate?: string;
};
export interface Evaluation {
  at: string;
  text: string;
}

export function textOf({ aiEvaluation, aiHighlights, aiObjections, aiNextSteps }: Evaluated): string {
  return labelledSummary(aiEvaluation, { highlights: aiHighlights, objections: aiObjections, nextSteps: aiNextSteps }, true);
}

/** By the account that each note is about. */
export function byAccount(notes: readonly Evaluated[], contacts: readonly Pick<Contact, 'id' | 'companyId'>[]): Map<string, Evaluation[]> {
  const accountOf = new Map(contacts.flatMap(({ id, companyId }) => (id && companyId ? [[id, companyId]] : [])));
  const found = new Map<string, Evaluation[]>();
  for (const note of notes) {
    const { companyId, entityId = '', contactId = '', meetingDate, date, createdAt } = note;
    if (!note.aiEvaluation?.trim() && !note.aiHighlights?.length) continue;
    const type = note.entityType?.toLowerCase();
    const account =
      companyId || (type === 'company' && entityId) || (type === 'contact' && accountOf.get(entityId)) || accountOf.get(contactId);
    const [at, text] = [meetingDate || date || createdAt, textOf(note)];
    if (account && at && text) found.set(account, [...(found.get(account) ?? []), { at, text }]);
  }
  return found;
}
