import { localDay } from '#book/records/shared/calendar-day.ts';
import { localClock } from '#day/calendar/shared/activity-days.ts';
import { daysIn, momentOf, namedZone, readWhen } from '#day/calendar/shared/written-time.ts';
import { headerKeyOf, isForeignAttribution } from '#mail/mailbox/shared/reading/languages.ts';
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

/** When a mail was sent, in its header, beside its sender or above what it quotes. */
function tellsWhenSent(given: string, isMail: boolean): boolean {
  const line = given.replace(/^[\s>]+/, '');
  const key = headerKeyOf(line);
  return (
    key === 'sent' ||
    (isMail && key === 'date') ||
    /^on .*\bwrote:\s*$|\(\d+ (?:minutes?|hours?|days?) ago\)\s*$/i.test(line) ||
    isForeignAttribution(line)
  );
}

/** What a text says will happen on a day: with a time, or a word such as "meeting". */
export function eventsIn(text: string, now: Date): CapturedEvent[] {
  const isMail = _captureEmail(text) !== null;
  const sentences = text
    .split('\n')
    .filter((line) => !tellsWhenSent(line, isMail))
    .join('\n')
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
