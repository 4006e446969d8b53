import { instantOf } from '#book/records/shared/calendar-day.ts';
import type { Note } from './note.ts';

const day = 86_400_000;
const timeOf = (written: string): number => instantOf(written) || Date.parse(written);

type Dated = Pick<Note, 'date' | 'createdAt'> & { ts?: unknown };

/** When what a note tells of happened, as it is stored: its own date, unless that can't be read or lies ahead. */
export function noteWhen({ date = '', createdAt, ts }: Dated, now: number = Date.now()): string {
  const saved = createdAt || String(ts ?? '');
  return timeOf(date) <= now + day ? date : saved || date;
}

/** The same in milliseconds; NaN where nothing tells it. */
export const noteTime = (note: Dated, now?: number): number => timeOf(noteWhen(note, now));
