import { rawLines } from '#core/shared/raw-lines.ts';
import { extractDate } from '#book/notes/shared/parse/day.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { localClock } from '#day/calendar/shared/activity-days.ts';
import { daysIn, momentOf, namedZone, readWhen } from '#day/calendar/shared/written-time.ts';
import { headerKeyOf, isForeignAttribution } from '#mail/mailbox/shared/reading/languages.ts';
import type { CapturedEvent } from '../../shared/capture.ts';
import { _captureEmail } from '../../shared/pasted-text.ts';

const occasions = new RegExp(
  [
    rawLines`
      \b(?:
        meeting|meet|call|demo|webinar|conference|summit|expo|fair|show|visit|lunch|dinner|workshop|deadline|kick-?off|appointment|
        interview|launch|tour|viewing|showing
      )\b
    `,
    rawLines`
      (?:termin|treffen|besprechung|besichtigung|messe|besuch|réunion|rendez-vous|reunión|cita|feria|riunione|appuntamento|fiera|afspraak|beurs)
      (?!\p{L})
    `,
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

/** People also arrange to talk, and tell of what is over. */
const arranged = /\b(?:talk|speak|chat|catch[ -]?up|see you|sync|zoom)\b/i;
const isOver = /\b(?:was|were|had|did|met|went|called|spoke|talked|chatted|caught|saw|missed|thanks|thank you|yesterday|last)\b/i;

/** A sentence such as "Next call on Thursday at 3 pm" with the day that it meant when it was written. */
function withNearDay(sentence: string, written: Date, now: Date): string {
  const isMeant = (occasions.test(sentence) || arranged.test(sentence)) && !isOver.test(sentence) && !daysIn(sentence, written).length;
  const near = isMeant ? extractDate(sentence, written) : null;
  const dated = near && near.date >= localDay(now) ? sentence.replace(near.phrase, near.date) : '';
  return readWhen(dated, written) ? dated : sentence;
}

/** Chats put the time and the writer before what was said: "[22.12.26, 14:03:12] Ann Lee: …", "22/12/2026, 14:03 - Ann Lee: …". */
const chatStamp =
  /^\u200e?(?:\[(?=[^\]]*\d:\d\d)[\d./:,\s-]{4,24}(?:[ap]\.?m\.?)?[\d./:,\s-]*\]|[\d./-]+, \d\d?:\d\d(?:\s?[ap]m)? -) [^:]{1,60}: /i;

/** "Tue 12/22/2026 9:14 AM" has no words of its own. */
function isTimeAlone(line: string, now: Date): boolean {
  const days = daysIn(line, now);
  const rest = days
    .reduce((left, { text }) => left.replace(text, ' '), line)
    .replace(/\([^()]*\)|(?<!\p{L})(?:[ap]\.?m\.?|um|uhr|at|à)(?!\p{L})/giu, ' ');
  return days.length > 0 && !occasions.test(rest) && /^\P{L}*(?:\p{L}{2,10}\P{L}*)?$/u.test(rest);
}

/** Where an invitation names its time, what it is about stands on a line of its own. */
const timeLabel =
  /^\W*(?:when|time|date(?: and time)?|wann|zeit|uhrzeit|termin|datum|quand|date et heure|cuándo|fecha|quando|data|wanneer)\s*:\s*/iu;
const topic = /^[ \t]*(?:topic|subject|thema|betreff|objet|asunto)[ \t]*:[ \t]*(\S.*)$/im;
/** What an invitation is about; empty where it doesn't say. */
export const topicIn = (text: string): string => topic.exec(text)?.[1] ?? '';

/** Between two sentences stands a full stop, but also behind the day in "am 14. Januar"; behind a year it ends one. */
const betweenSentences = /(?<=[^\d][.!?]|\d{4}[.!?])\s+(?=\p{Lu})/u;

/** What a text says will happen on a day: with a time, or a word such as "meeting". */
export function eventsIn(text: string, now: Date): CapturedEvent[] {
  const isMail = _captureEmail(text) !== null;
  let sentAt = now;
  const noteSent = (written: string): void => {
    const [sent] = daysIn(written, now);
    if (sent) sentAt = new Date(`${sent.day}T12:00`);
  };
  return text.split('\n').flatMap((line) => {
    const [stamp = ''] = chatStamp.exec(line) ?? [];
    const isAlone = isTimeAlone(line, now);
    // Mail programs show the time of a mail on a line of its own.
    const isSent = tellsWhenSent(line, isMail) || (isAlone && daysIn(line, now).every(({ day }) => day <= localDay(now)));
    if (stamp || isSent) noteSent(stamp || line);
    if (isSent) return [];
    const said = line.slice(stamp.length);
    const found = said.split(betweenSentences).flatMap((sentence) => eventIn(sentence, sentAt, now));
    const title = isAlone || timeLabel.test(said) ? (topicIn(text) || 'Meeting').slice(0, longestTitle) : '';
    return title ? found.map((event) => ({ ...event, title })) : found;
  });
}

function eventIn(given: string, sentAt: Date, now: Date): CapturedEvent[] {
  const title = given.replace(/^[\s•*-]+/, '').trim();
  const sentence = withNearDay(title, sentAt, now);
  const written = readWhen(sentence, now)?.startsAt ?? '';
  const zone = written && namedZone(sentence);
  const here = zone ? new Date(momentOf(written, zone)) : undefined;
  const date = here ? localDay(here) : daysIn(sentence, now)[0]?.day;
  const time = here ? localClock(here) : written.slice(11);
  return date && (time || occasions.test(sentence)) ? [{ title: title.slice(0, longestTitle), date, ...(time && { time }) }] : [];
}
