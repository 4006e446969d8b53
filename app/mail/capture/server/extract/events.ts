import { localDay } from '#book/records/shared/calendar-day.ts';
import { localClock } from '#day/calendar/shared/activity-days.ts';
import { daysIn, momentOf, namedZone, readWhen } from '#day/calendar/shared/written-time.ts';
import type { CapturedEvent } from '../../shared/capture.ts';
import { _captureEmail } from '../../shared/pasted-text.ts';

const occasions = new RegExp(
  [
    '\\b(?:meeting|meet|call|demo|webinar|conference|summit|expo|fair|show|visit|lunch|dinner|workshop|deadline|kick-?off|appointment|interview|launch)\\b',
    '(?:termin|treffen|besprechung|messe|besuch|réunion|rendez-vous|reunión|cita|feria|riunione|appuntamento|fiera|afspraak|beurs)(?!\\p{L})',
  ].join('|'),
  'iu',
);
const longestTitle = 120;

/** When a mail was sent, in its header or above what it quotes. */
const whenSent = /^[ \t>]*(?:sent:.*|on .*\bwrote:)\s*$/gim;
const headerDate = /^[ \t>]*date:.*$/im;

/** What a text says will happen on a day: with a time, or a word such as "meeting". */
export function eventsIn(text: string, now: Date): CapturedEvent[] {
  const sentences = text
    .replace(whenSent, '')
    .replace(_captureEmail(text) ? headerDate : '', '')
    .split(/\n|(?<=[^\d][.!?])\s+(?=\p{Lu})/u)
    .map((sentence) => sentence.replace(/^[\s•*-]+/, '').trim());
  return sentences.flatMap((sentence) => {
    const written = readWhen(sentence, now)?.startsAt ?? '';
    const zone = written && namedZone(sentence);
    const here = zone ? new Date(momentOf(written, zone)) : undefined;
    const date = here ? localDay(here) : daysIn(sentence, now)[0]?.day;
    const time = here ? localClock(here) : written.slice(11);
    return date && (time || occasions.test(sentence)) ? [{ title: sentence.slice(0, longestTitle), date, ...(time && { time }) }] : [];
  });
}
