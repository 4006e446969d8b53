import { localDay, readDay } from '#book/records/shared/calendar-day.ts';
import type { CapturedEvent } from '../../shared/capture.ts';
import { _captureEmail } from '../../shared/pasted-text.ts';

const months = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'];
const month = `(${months.join('|')})[a-z]*\\.?`;
const day = new RegExp(
  `\\b(?:${month} (\\d{1,2})(?:st|nd|rd|th)?|(\\d{1,2})(?:st|nd|rd|th)? ${month})(?:,? (\\d{4}))?\\b|\\b(\\d{4})-(\\d{2})-(\\d{2})\\b|\\b(\\d{1,2})/(\\d{1,2})/(\\d{4})\\b`,
  'i',
);
const clock = /\b(\d{1,2})(?::(\d{2}))? ?(am|pm)\b|\b([01]?\d|2[0-3]):([0-5]\d)\b/i;
const occasions =
  /\b(?:meeting|meet|call|demo|webinar|conference|summit|expo|fair|show|visit|lunch|dinner|workshop|deadline|kick-?off|appointment|interview|launch)\b/i;
const longestTitle = 120;

/** The day that a text names; a day without a year is the next one of that date. */
function dayIn(text: string, now: Date): string {
  const found = day.exec(text);
  if (!found) return '';
  const [, before, dateAfter, dateBefore, after, year, isoYear, isoMonth, isoDay, usMonth, usDay, usYear] = found;
  if (isoYear) return `${isoYear}-${isoMonth}-${isoDay}`;
  // "31/12/2027" has its day first.
  if (usYear) return readDay(`${usMonth}/${usDay}/${usYear}`);
  const at = [months.indexOf((before ?? after ?? '').toLowerCase()), Number(dateAfter ?? dateBefore)] as const;
  const named = new Date(Number(year ?? now.getFullYear()), ...at);
  const isPast = !year && localDay(named) < localDay(now);
  return localDay(isPast ? new Date(now.getFullYear() + 1, ...at) : named);
}

function timeIn(text: string): string {
  const [, hour, minutes = '00', half = '', hour24, minutes24] = clock.exec(text) ?? [];
  if (hour24) return `${hour24.padStart(2, '0')}:${minutes24}`;
  if (!hour) return '';
  const hours = (Number(hour) % 12) + (half.toLowerCase() === 'pm' ? 12 : 0);
  return `${String(hours).padStart(2, '0')}:${minutes}`;
}

/** When a mail was sent, in its header or above what it quotes. */
const whenSent = /^[ \t>]*(?:sent:.*|on .*\bwrote:)\s*$/gim;
const headerDate = /^[ \t>]*date:.*$/im;

/** What a text says will happen on a day: with a time, or a word such as "meeting". */
export function eventsIn(text: string, now: Date): CapturedEvent[] {
  const sentences = text
    .replace(whenSent, '')
    .replace(_captureEmail(text) ? headerDate : '', '')
    .split(/\n|(?<=[.!?])\s+(?=\p{Lu})/u)
    .map((sentence) => sentence.replace(/^[\s•*-]+/, '').trim());
  return sentences.flatMap((sentence) => {
    const date = dayIn(sentence, now);
    const time = timeIn(sentence);
    return date && (time || occasions.test(sentence)) ? [{ title: sentence.slice(0, longestTitle), date, ...(time && { time }) }] : [];
  });
}
