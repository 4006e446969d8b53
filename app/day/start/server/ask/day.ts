/** Requests for a day: "what's on tomorrow". */
import { extractDate, isSpan } from '#book/notes/shared/parse/day.ts';
import { findDay } from './dates.ts';
import { type Reader, wordsOf } from './speech.ts';

const dayNouns = new Set(['day', 'calendar', 'agenda', 'schedule', 'plate', 'meetings', 'appointments']);
/** All that a request for a day is made of, beside the day itself. */
const ofDay = new Set(
  "show see open what what's whats is does do are how how's am me i have got look looking like on for the my a of busy free up coming happening going plan plans meeting calls events tasks to-dos todos to due left showings any anything there this doing morning afternoon evening".split(
    ' ',
  ),
);

export const day: Reader = (text, { today }) => {
  const said = extractDate(text, new Date(`${today}T12:00`));
  // "Next week" is no day.
  const inWords = said && !isSpan(said) ? { day: said.date, words: said.phrase } : undefined;
  // Who asks in January what stood on December 31 means the one that has just passed.
  for (const named of [findDay(text, today, [-1, 0, 1]), inWords]) {
    // "Friday's meetings"
    const words = wordsOf(named ? text.replace(named.words, ' ').replace(" 's ", ' ') : text);
    const asks = words.every((word) => ofDay.has(word) || dayNouns.has(word)) && (named || words.some((word) => dayNouns.has(word)));
    if (asks) return { view: 'day', date: named?.day ?? today };
  }
  return undefined;
};
