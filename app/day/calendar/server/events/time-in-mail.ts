/** When a mail says that its meeting is, where it brings no calendar file. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { extractDate, nearDay } from '#book/notes/shared/parse/day.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { asItStands, formerTime } from '../../shared/called-off.ts';
import { everyWebLink } from '#mail/filing/shared/links.ts';
import { joinUrlOf } from '../../shared/join-link.ts';
import { daysIn, momentOf, readWhen, type WrittenTime, zoneIn } from '../../shared/written-time.ts';
import { dayMs } from '../ics/date-time.ts';

const timeLabel = new RegExp(
  rawLines`
    ^(?:
      when|date|time|(?:new |updated )?(?:event )?date(?:/| and | & | )time|wann|termin|datum|uhrzeit|zeit|når|när|tid|hvornår|
      quand|heure|cu[aá]ndo|hora|quando|wanneer|tijd
    )\s*(?::\s*|$|\s(?=\p{L}+,? \p{L}+\.? \d|\p{L}*,? ?\d))
  `,
  'iu',
);
/** Until when something is to be done. */
const until = new RegExp(
  rawLines`
    \b(?:due|deadline|expires?)\b|\b(?:by|before|until|till) (?:\p{L}+day\b|to(?:day|morrow)\b|(?:\p{L}{3,9}\.? )?\d)|
    ^(?:bis|vor|avant|antes|entro)\s
  `,
  'iu',
);
/** Somebody says that a meeting stands. */
const meeting = new RegExp(
  rawLines`
    (?<!\p{L})(?:
      call|meeting|demo|webinar|session|appointment|chat|interview|consultation|event|termin|gespräch|besprechung|appel|réunion|
      rendez-vous|reunión|llamada|cita
    )(?!\p{L})
  `,
  'iu',
);
const stands = new RegExp(
  rawLines`
    \b(?:scheduled|confirm(?:ed|ing)|booked|looking forward|our|bestätigt|gebucht|unser\w*|freue|notre)\b|
    \b(?:confirmée?|réservée?|confirmad[oa])(?!\p{L})
  `,
  'iu',
);
const mostLines = 200;
const mostOfLine = 200;

export interface TimeFound {
  when: string;
  written: WrittenTime;
  /** It stands behind a word such as "When". */
  isNamed: boolean;
  isAsked: boolean;
}

const nearDays = new RegExp(`^${nearDay}$`, 'iu');

/** Words with the day that they mean by "tomorrow" or "Thursday"; a weekday says nothing on that weekday itself. */
function withNearDay(words: string, sentAt: Date): string {
  const { date = '', phrase = '' } = extractDate(words, sentAt) ?? {};
  const isSure = nearDays.test(phrase) && Date.parse(date) - Date.parse(localDay(sentAt)) < 7 * dayMs;
  return isSure ? words.replace(phrase, date) : words;
}
/** "Tomorrow or Thursday" is no day yet. */
const isChoice = new RegExp(`${nearDay}.* (?:or|oder|ou|o|of|eller) .*${nearDay}`, 'iu');
export const withNearDays = (text: string, sentAt: Date): string =>
  text
    .split('\n')
    .map((line) => (isChoice.test(line) ? line : withNearDay(line, sentAt)))
    .join('\n');

/** The times that a mail gives for its meeting, but none that it was moved away from. */
function* timesOf(text: string, sentAt: Date): Generator<TimeFound> {
  const lines = asItStands(text)
    .split('\n', 10 * mostLines)
    .map((line) => line.replace(/^[\s>*•–-]+|[\s*]+$/g, ''))
    .filter(Boolean)
    .slice(0, mostLines);
  const valueAt = (at: number): string => (lines[at] ?? '').replace(timeLabel, '').slice(0, mostOfLine);
  for (const [at, line] of lines.entries()) {
    const above = lines[at - 1] ?? '';
    if (formerTime.test(line) || (above.endsWith(':') && formerTime.test(above))) continue;
    const isNamed = timeLabel.test(line);
    const [day] = isNamed ? [] : daysIn(line, sentAt);
    const isHeading = day !== undefined && /^(?:\p{L}+\.?,? )?$/u.test(line.slice(0, day.at));
    const isSaid = day !== undefined && stands.test(line) && meeting.test(line);
    if (!isNamed && (until.test(line) || !(isHeading || isSaid || joinUrlOf(line, lines[at + 1] ?? '')))) continue;
    // The day, the time and the zone may each have a line.
    const most = isNamed ? 3 : isHeading ? 2 : 1;
    const parts = Array.from({ length: most }, (_, more) => valueAt(at + more));
    const wholes = parts.map((_, last) =>
      parts
        .slice(0, last + 1)
        .join(' ')
        .trim(),
    );
    const whole = wholes.find((words) => readWhen(words, sentAt)) ?? valueAt(at);
    const written = readWhen(whole, sentAt) ?? readWhen(withNearDay(whole, sentAt), sentAt);
    if (!written) continue;
    const below = lines.find((_, place) => place > at && !whole.includes(valueAt(place))) ?? '';
    const zone = !written.timezone && below.length < 60 && /\btime\b|\b(?:utc|gmt)\b/i.test(below) ? zoneIn(below) : '';
    yield {
      when: [whole.replace(/ ?\(?https?:[^\s)]+\)?/g, ''), zone && below].filter(Boolean).join(' '),
      written: { ...written, ...(zone && { timezone: zone }) },
      isNamed,
      // The link to join has such a mark of its own.
      isAsked: !isNamed && line.replace(everyWebLink, '').includes('?'),
    };
  }
}

const hour = 3_600_000;

/** The time of a mail's meeting. Who tells of a recording, or says thanks, names one that is over. */
export function timeIn(text: string, sentAt: Date): TimeFound | undefined {
  const ahead = [...timesOf(text, sentAt)].filter(
    ({ written: { startsAt, timezone } }) => Date.parse(momentOf(startsAt, timezone)) > sentAt.getTime() - hour,
  );
  const [first] = ahead;
  const isOne = new Set(ahead.map(({ written }) => written.startsAt)).size === 1;
  return ahead.find(({ isNamed }) => isNamed) ?? (isOne ? first : undefined);
}
