/** The meeting that a text asks for, and when. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { extractDate } from '#book/notes/shared/parse/day.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { localClock } from './activity-days.ts';
import { timesIn } from './clock-times.ts';
import { withTimesInEnglish } from './japanese-times.ts';
import { momentOf, namedZone, zoneIn } from './written-time.ts';

const asks = [
  new RegExp(
    rawLines`
      \b(?:
        (?<!\byou (?:also )?)(?:can|could)|shall|should|let['’]?s|would (?:like|love) to|want to|happy to|able to|
        (?<!\bfeel )free to|time (?:to|for)|schedule|set up|arrange|book|propose|suggest
      )\b[^.?!\n]{0,60}\b(?:meet|meeting|call|demo|chat|catch up|catch-up|visit|talk)\b
    `,
    'i',
  ),
  // "Call me at 360-555-0123" stands below every other mail.
  new RegExp(
    rawLines`
      \b(?:meet|meeting|call|demo|visit|talk)\b[^.?!\n]{0,40}\b
      (?:on|at(?! [+(]?\d{3})|next|this|tomorrow|monday|tuesday|wednesday|thursday|friday)\b
    `,
    'i',
  ),
  /\b(?:does|would|will)\b[^?!\n]{0,40}\bwork\b[^.?!\n]{0,20}\bfor (?:a|the|our|your) (?:[\w-]+ )?(?:meeting|call|demo|chat|visit|talk)\b/i,
  /\b(?:are you|i am|i['’]m|we are|we['’]re) (?:free|available)\b(?! (?:if|to (?:help|answer)|for any)\b)/i,
];

const meeting = '(?:meet|meeting|call|demo|chat|visit|talk)';
const some = String.raw`(?:(?!(?:and|but|so|can|could|let)\b)[\w'’]+ )`;
const met = String.raw`(?:needs?|requirements?|prices?|budget|deadlines?|expectations?|specifications?|specs|standards?|targets?|goals?|demand)`;
/** "Thanks for the call on Monday", "I missed your call" and "we can meet your deadline" tell of no meeting to come. */
const noRequest = new RegExp(
  rawLines`
    \b(?:
      thank(?:s| you)(?: again| so much| very much| a lot)? for ${some}{0,6}${meeting}|
      (?:missed|enjoyed|following|was (?:great|good|nice|lovely|a pleasure)) ${some}{0,3}${meeting}|
      (?:great|good|nice|lovely) (?:meeting|call|chat|demo|visit)|
      meet (?:(?:all|any|your|our|their|the|this|that|these|those) ){1,2}(?:\w+ )?${met}
    )\b
  `,
  'gi',
);

/** Where a text asks for a meeting or proposes one; -1 where it does neither. */
function requestIn(text: string): number {
  const open = text.replace(noRequest, (found) => '_'.repeat(found.length));
  return asks.map((form) => open.search(form)).find((index) => index >= 0) ?? -1;
}

/** Whether a text asks for a meeting or proposes one. */
export function _ddMeetingIntent(text: string): boolean {
  return requestIn(text) >= 0;
}

/** A text from the sentence on that asks for the meeting. */
function fromRequest(text: string): string {
  const at = Math.max(requestIn(text), 0);
  return text.slice(/[^.?!\n]*$/.exec(text.slice(0, at))?.index ?? 0);
}

/** A time of day, and where it is a span, how that ends: "2:30", "2-3 pm", "11:00 to 1:00 PM". */
const clock = new RegExp(
  rawLines`
    \b(\d{1,2})(?!\d)(?::(\d\d))?(?:\s?([ap])\.?m\b)?\.?(?:\s?(?:[-–]|to|and)\s?(\d{1,2})(?!\d)(?::(\d\d))?(?:\s?([ap])\.?m\b)?)?|
    \bnoon\b
  `,
  'gi',
);

/** "At 3" is in the afternoon, where people work. */
const bareHour = new RegExp(
  rawLines`
    \b(?:at|around) (\d{1,2})(?= ?
      (?:[?.,;!)\n]|$|(?:on|or|if|then|works?|sharp|at|in|for|to|with|tomorrow|today|this|next|(?:mon|tues|wednes|thurs|fri)day)\b)
    )
  `,
  'i',
);

/** "Um 10" is a time, and "um 10 Prozent" none. */
const bareHourAbroad = /(?<!\p{L})(?:um|a las) (\d{1,2})(?!\d|[:.,]\d| ?(?:[%€]|prozent|euro|tage|wochen|monate|stück|grad))/iu;

const afternoonFrom = (hour: number): number => (hour > 0 && hour < 8 ? hour + 12 : hour);

/** "2.30pm", "14h30" and "at 14.30", which is no price. */
const otherColon =
  /(?<=\b\d{1,2})(?:\.(?=\d\d\s?[ap]\.?m\b)|h(?=\d\d\b))|(?<=\bat \d{1,2})\.(?=(?:00|15|30|45)\b(?! ?(?:[%€$£]|per\b|each\b|an?\b)))/gi;

function clockIn(written: string): string {
  const text = written.replace(otherColon, ':');
  for (const [found, hour = '', minutes, half, end, endMinutes, endHalf] of text.matchAll(clock)) {
    if (!hour) return '12:00';
    if (!(minutes || half || endMinutes || endHalf)) continue;
    // "11-1 pm" begins in the morning.
    const crosses = !half && Number(hour) % 12 > Number(end) % 12;
    const isAfternoon = ((half || endHalf)?.toLowerCase() === 'p') !== crosses;
    const inTwelve = (Number(hour) % 12) + (isAfternoon ? 12 : 0);
    const at = half || endHalf ? inTwelve : found.startsWith('0') ? Number(hour) : afternoonFrom(Number(hour));
    if (at < 24 && Number(minutes ?? 0) < 60) return `${String(at).padStart(2, '0')}:${minutes ?? '00'}`;
  }
  const bare = Number(bareHour.exec(text)?.[1] ?? 0);
  if (bare > 0 && bare <= 12) return `${String(afternoonFrom(bare)).padStart(2, '0')}:00`;
  const abroad = Number(bareHourAbroad.exec(text)?.[1] ?? 24);
  return timesIn(written).start || (abroad < 24 ? `${String(afternoonFrom(abroad)).padStart(2, '0')}:00` : '');
}

/** The first time of day of a text with what stands behind it in its sentence. */
const timeAndMore = /(?:\d:\d\d(?:\s?[ap]\.?m\b\.?)?|\d\s?[ap]\.?m\b\.?|\d\s?uhr|\bnoon)(?:(?!\.\s)[^?!;\n]){0,40}/iu;
const placeOfTime = /(?<![\p{L}])((?:\p{Lu}[\p{L}.]*\s){1,3})time\b/u;

/** The zone that stands beside a text's first time: "9:00 London time", "3pm ET". Empty without one. */
function zoneBeside(text: string): string {
  const [beside = ''] = timeAndMore.exec(text) ?? [];
  const [, place = ''] = placeOfTime.exec(beside) ?? [];
  return (place && zoneIn(place)) || namedZone(beside);
}

/** The day and the time that a text states for the meeting, counted from when it was written, as this computer's clock shows them. */
export function _ddExtractDateTime(given: string, written: string): { date: string; time: string } {
  const text = withTimesInEnglish(given);
  const now = new Date(written || Date.now());
  const dayIn = (part: string): string => extractDate(part, Number.isNaN(now.getTime()) ? new Date() : now)?.date ?? '';
  // What stands before the request may tell of another day.
  const request = fromRequest(text);
  const [date, timed] = [dayIn(request) || dayIn(text), clockIn(request) ? request : text];
  const [time, zone] = [clockIn(timed), zoneBeside(timed)];
  if (!date || !time || !zone) return { date, time };
  const here = new Date(momentOf(`${date}T${time}`, zone));
  return { date: localDay(here), time: localClock(here) };
}
