/** The notes and transcripts of the last days, read once for all the accounts or meetings that a job looks at. */
import { eachInSteps } from '#core/server/pause.ts';
import type { Transcript } from '#book/memory/shared/transcript.ts';
import type { Note } from '#book/notes/shared/note.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { JobContext } from '../door.ts';

export interface Written {
  /** What people wrote, and what was read out of documents; the oldest first. */
  notes: Note[];
  transcripts: Transcript[];
}

export const madeAt = (row: object): number => Date.parse(firstText(row, 'createdAt', 'date')) || 0;
export const isExtract = ({ kind }: Pick<Note, 'kind'>): boolean => kind === 'document_extract';
export const isByAPerson = ({ system, promptName, kind = '' }: Pick<Note, 'system' | 'promptName' | 'kind'>): boolean =>
  !system && !promptName && !['event_attendance', 'event_checkin'].includes(kind);

export async function writtenSince({ app, rows }: JobContext, since: number): Promise<Written> {
  async function recent<Type extends 'note' | 'transcript'>(table: Type) {
    const found: NonNullable<ReturnType<typeof app.store.get<Type>>>[] = [];
    await eachInSteps(await rows(table, ['createdAt', 'date', 'companyId', 'entityId', 'contactId']), (row) => {
      const whole = madeAt(row) >= since && app.store.get(table, row.id);
      if (whole) found.push(whole);
    });
    return found.toSorted((a, b) => madeAt(a) - madeAt(b));
  }
  return { notes: (await recent('note')).filter((note) => isByAPerson(note) || isExtract(note)), transcripts: await recent('transcript') };
}
