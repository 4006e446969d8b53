import { localDay } from '#book/records/shared/calendar-day.ts';
import { extractDate, monthNamed } from './parse/day.ts';
import { endsHere } from './sentence-end.ts';

const promise = /follow ?-?up|circle back|check ?back|check in|touch base|reconnect|reach back|next steps?|let'?s connect|reach out/;
const days: { [unit: string]: number } = { day: 1, week: 7, month: 30, year: 365 };

/** "Mar. 3" goes on behind its point. */
const endOfSentence = new RegExp(String.raw`${endsHere}[.!?]+(?=\s+\p{Lu}|\s*$)|\n`, 'u');

/** In how many days a note promises to follow up; null when it promises nothing with a time. */
export function _parseFollowupOffsetDays(text: string): number | null {
  const said = text.toLowerCase().replaceAll('’', "'");
  if (!promise.test(said)) return null;
  const after = /in (?:an? )?(?:(\d+) )?(day|week|month|year)s?\b/.exec(said);
  if (after) return Number(after[1] ?? 1) * (days[after[2] ?? ''] ?? 1);
  if (said.includes('next week')) return 7;
  if (said.includes('next month')) return 30;
  if (/couple (?:of )?weeks/.test(said)) return 14;
  return said.includes('tomorrow') ? 1 : null;
}

/**
 * The day, `YYYY-MM-DD`, on which a note written at `from` promises to follow up; null when it names none. The sentence of
 * the promise tells it, and only where that names no day the rest of the note.
 */
export function followUpDay(text: string, from: Date): string | null {
  const said = text.toLowerCase().replaceAll('’', "'");
  const at = said.search(promise);
  if (/\b(?:no need to|don'?t|do not|never) $/.test(said.slice(0, Math.max(0, at)))) return null;
  const sentence = at < 0 ? '' : text.slice(at).split(endOfSentence)[0]!;
  const named = extractDate(sentence, from) ?? monthNamed(sentence, from, 'first');
  if (named) return named.date;
  const offset = _parseFollowupOffsetDays(text);
  return offset === null ? null : localDay(new Date(from.getFullYear(), from.getMonth(), from.getDate() + offset));
}
