import { localDay } from '#book/records/shared/calendar-day.ts';
import { extractDate, periodNamed, type FoundDate } from './parse/day.ts';
import { endsHere, sentencesOf } from './sentence-end.ts';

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

/** What may stand between a day and the promise made for it: "On Friday I will follow up". */
const between =
  /(?:[\s,:–—-]|(?<![\p{L}'’])(?:i|we|i['’]ll|we['’]ll|will|to|should|must|need|have|please|let['’]?s|then|also|and|a)(?=[\s,:]))*$/iu;
const besideDay = /^\W*(?:(?:and|but|so|then|on|by|\p{L}+day)\W+)*$/iu;
/** "Our follow-up call on Monday went well" promises nothing. */
const wasDone = /^[a-z]+[ -]?[a-z]+(?: (?:call|meeting|e-?mail|visit))?(?: (?:on )?\w+day)? (?:was|were|went|sent|held|done)\b/i;
/** The day that this means was named before: "She is away until March 16. Follow up then." */
const atThatTime = /^[^.,;]*\b(?:then|(?:when|once|after) [^.,;]{1,20}\b(?:back|returns?))\W*$/i;
const isPast = /\b(?:went|was|had|did|sent|done|got|held)\b/i;

/** The day that a promise begins with; one on which something else happens is none. */
function dayInFront(before: string, from: Date): FoundDate | null {
  const sentence = before.slice(-80).split(endOfSentence).at(-1) ?? '';
  const clause = `on ${sentence
    .replace(between, '')
    .split(/[,;:]\s|\s[–—-]\s/)
    .at(-1)!
    .trim()}`;
  const found = extractDate(clause, from);
  return found && besideDay.test(`${clause.replace(found.phrase, '')} `) ? found : null;
}

/**
 * The day, `YYYY-MM-DD`, on which a note written at `from` promises to follow up; null when it names none. The sentence of
 * the promise tells it, and only where that names no day the rest of the note.
 */
export function followUpDay(text: string, from: Date): string | null {
  const said = text.toLowerCase().replaceAll('’', "'");
  const at = said.search(promise);
  if (/\b(?:no need to|don'?t|do not|never) $/.test(said.slice(0, Math.max(0, at)))) return null;
  const rest = at < 0 ? '' : text.slice(at);
  const end = endOfSentence.exec(rest);
  // With its mark: "15.03." ends on one of its own.
  const sentence = end ? rest.slice(0, end.index + end[0].length) : rest;
  if (wasDone.test(sentence)) return null;
  const inFront = at > 0 && !isPast.test(sentence) ? dayInFront(text.slice(0, at), from) : null;
  const named = inFront ?? extractDate(sentence, from) ?? periodNamed(sentence, from, 'first');
  if (named) return named.date;
  const then = atThatTime.test(sentence) && extractDate(sentencesOf(text.slice(0, at)).slice(-2).join(' '), from);
  if (then) return then.date;
  const offset = _parseFollowupOffsetDays(text);
  return offset === null ? null : localDay(new Date(from.getFullYear(), from.getMonth(), from.getDate() + offset));
}
