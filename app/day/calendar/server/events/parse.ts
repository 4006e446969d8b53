/** Reads events out of prose, laid out as announcements are: the title, the date, the place. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { anyMonth } from '#book/records/shared/read-day.ts';
import { localClock } from '../../shared/activity-days.ts';
import type { EventCandidate } from '../../shared/events.ts';
import { formerTime } from '../../shared/called-off.ts';
import { timesIn } from '../../shared/clock-times.ts';
import { zoneOfDeparture } from './departures.ts';
import { _EVT_MONTHS, daysIn, momentOf, namedZone, zoneIn } from '../../shared/written-time.ts';
import { chrome, isTitle, labelledName, labelledPlace, labelledZone, link, signsOff } from './lines.ts';
import { titlesOn } from './titles.ts';

const mostText = 16_000;
const mostEvents = 6;

/** "Speaker: Dana Lee" names no place, nor does what the reader is to do. */
const noPlace = new RegExp(
  rawLines`
    ^(?:
      \p{L}[\p{L} ]{1,20}:\s|\d+ (?:people|persons|guests|adults)\b|(?:party of|table for) \d|
      (?:
        reply|call|text|click|add|hosted|join(?:ing)?|google meet|microsoft teams|please|register|sign up|book(?:ing)?|bring|order|dossier|inbound|return|flight|train|
        depart(?:ure)?|arriv(?:e|al)|check-?(?:in|out)
      )\b
    )
  `,
  'iu',
);
/** What leads to the day until which one may answer, or on which something was booked; the event is on another. */
const deadline = new RegExp(
  rawLines`
    \b(?:rsvp|regist\w+|repl(?:y|ies)|respond|confirm|sign up|book|order|tickets?|deadline)\b[^.!?]{0,40}\b(?:by|before|until)\s+
    (?:\p{L}+,?\s+)?$
  `,
  'iu',
);
/** "12. bis 14. Januar" begins on the 12th, as "12.–14. Januar" does. */
const fromDay = new RegExp(
  rawLines`
    (?<![\d.:/])
    (\d{1,2}(?:st|nd|rd|th|\.)?) (?:to|and|&|bis|und|au|et|al|y|e|tot|en|til|till|och|og) (?=\d{1,2}(?:st|nd|rd|th|\.)? (?:of |de )?(?:${anyMonth})(?!\p{L}))
  `,
  'giu',
);

/** What a text says, with the line of the text on which each stands. */
const linesIn = (text: string): { line: string; place: number }[] =>
  text.split('\n').flatMap((written, place) => {
    const line = written
      .replace(/^[\s>*•#-]+/, '')
      .replace(fromDay, '$1–')
      .trim();
    return line ? { line, place } : [];
  });

/** A meeting that was moved is not where it stood before. */
const isFormer = (lines: readonly string[], at: number): boolean =>
  [lines[at], lines[at - 1]?.endsWith(':') && lines[at - 1]].some((line) => line && formerTime.test(line));

/** What follows a sentence is the rest of a letter, and "See you there" names nothing. */
const isPlace = (line: string): boolean =>
  line.length <= 100 && !/[.!?,]$|^\S+(?: [\p{Ll}'’]+){2,}$/u.test(line) && !noPlace.test(line) && !chrome.test(line);

/** The name and the place that stand around the line with the day. */
function calledIn(
  lines: readonly string[],
  { at, text, isOnly }: { at: number; text: string; isOnly: boolean },
  now: Date,
): Pick<EventCandidate, 'name' | 'venue'> {
  // A line with a day of its own names another event.
  const isOwn = (line: string): boolean => isTitle(line) && !daysIn(line, now).length;
  const above = lines.slice(0, Math.max(0, at)).toReversed().find(isOwn);
  const dateLine = lines[at] ?? '';
  // Below a title "March 9 | Quay 4" names the place; in a list of days, what each is for.
  const [dayPart = '', ...barred] = above !== undefined && isOnly ? dateLine.split(' | ') : [dateLine];
  const { title, words } = titlesOn(dayPart, text);
  const next = [...barred, ...lines.slice(at + 1, at + 4)];
  const end = next.findIndex(signsOff);
  const below = at < 0 ? [] : next.slice(0, end < 0 ? undefined : end).filter((line) => isOwn(line) && !timesIn(line).start);
  const name = labelledName(lines) || title || above || words || below[0] || '';
  const place = !/[.!?]$/.test(dateLine) && below.find((line) => line !== name && isPlace(line));
  return { name, venue: labelledPlace(lines) || place || '' };
}

/** One reading of a text; what is not found is empty. Its day is the first from `dayLine` on that `isOther` doesn't lead to, and none before `earliest`. */
export function _eventParse(text: string, now: Date = new Date(), dayLine = 0, isOther: RegExp = deadline, earliest = ''): EventCandidate {
  const written = linesIn(text);
  const lines = written.map(({ line }) => line);
  const days = written.map(({ line, place }, at) => {
    if (place < dayLine || isFormer(lines, at)) return undefined;
    return daysIn(line, now).find(({ day, at: from }) => day >= earliest && !isOther.test(line.slice(0, from)));
  });
  const at = days.findIndex(Boolean);
  const found = days[at];
  const { name, venue } = calledIn(lines, { at, text: found?.text ?? '', isOnly: days.filter(Boolean).length === 1 }, now);

  const rest = (lines[at] ?? '').replace(found?.text ?? '', ' ');
  const near = [rest, ...lines.slice(at + 1, at + 4), ...lines.slice(Math.max(0, at - 1), Math.max(0, at))];
  // The hour beside another day is that day's.
  const isOfOther = (line: string): boolean => line !== rest && daysIn(line, now).some(({ day }) => day !== found?.day);
  const timed = found && near.find((line) => timesIn(line).start && !isOfOther(line));
  const times = timesIn(timed ?? '');
  const named = namedZone(`${timed ?? ''} ${rest}`) || zoneIn(labelledZone(lines));
  const departure = named || !timed ? '' : zoneOfDeparture(lines, timed === rest ? at : lines.indexOf(timed));
  // A journey ends on another clock than it begins.
  const when = onThisClock(found?.day ?? '', departure ? { ...times, end: '' } : times, named || departure);
  return {
    name: name.slice(0, 140),
    ...when,
    startsAt: [when.date, when.timeStart].filter(Boolean).join('T'),
    endsAt: when.timeEnd && `${when.date}T${when.timeEnd}`,
    venue: venue.slice(0, 160),
    url: link.exec(text)?.[0].slice(0, 400) ?? '',
    notes: departure && when.timeStart !== times.start ? `Leaves at ${times.start} on the clocks there.` : '',
    description: '',
  };
}

type When = Pick<EventCandidate, 'date' | 'timeStart' | 'timeEnd'>;

function onThisClock(date: string, { start, end }: { start: string; end: string }, zone: string): When {
  if (!date || !start || !zone) return { date, timeStart: start, timeEnd: end };
  const from = new Date(momentOf(`${date}T${start}`, zone));
  return { date: localDay(from), timeStart: localClock(from), timeEnd: end && localClock(new Date(momentOf(`${date}T${end}`, zone))) };
}

const dated = new RegExp(
  rawLines`
    (?<!\p{L})(?:${[..._EVT_MONTHS.keys()].join('|')})\.? \d{1,2}(?!\d)|
    (?<!\d)\d{1,2}\.? (?:${[..._EVT_MONTHS.keys()].join('|')})(?!\p{L})|\b\d{1,2}[/.]\d{1,2}[/.]\d{2,4}\b
  `,
  'iu',
);

/** Up to six events of one text; a conference's programme is more than anybody keeps. */
export function _eventParseAll(given: string, now?: Date): EventCandidate[] {
  const text = given.replace(/\r\n?/g, '\n').slice(0, mostText);
  const lines = text.split('\n');
  const blocks = text.split(/\n{2,}/).filter((block) => block.trim());
  const windows = lines.flatMap((line, at) =>
    dated.test(line) ? [{ part: lines.slice(Math.max(0, at - 2), at + 4).join('\n'), dayLine: Math.min(2, at) }] : [],
  );
  const found = new Map<string, EventCandidate>();
  for (const { part, dayLine } of [...[text, ...blocks].map((whole) => ({ part: whole, dayLine: 0 })), ...windows]) {
    if (found.size === mostEvents) break;
    const event = _eventParse(part, now, dayLine);
    const key = `${event.name.toLowerCase().trim()}|${event.date}`;
    const isGreeting = event.name.endsWith(',');
    if (event.name && !isGreeting && event.date && !found.has(key)) found.set(key, event);
  }
  return [...found.values()];
}
