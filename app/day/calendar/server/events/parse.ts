/** Reads events out of prose, laid out as announcements are: the title, the date, the place. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { anyMonth } from '#book/records/shared/read-day.ts';
import { localClock } from '../../shared/activity-days.ts';
import type { EventCandidate } from '../../shared/events.ts';
import { foreignEndings, foreignThanks, subjectPrefixes } from '#mail/mailbox/shared/reading/languages.ts';
import { _CAP_SIGNOFF_RE } from '#mail/mailbox/shared/reading/signature.ts';
import { asItStands, formerTime } from '../../shared/called-off.ts';
import { timesIn } from '../../shared/clock-times.ts';
import { zoneOfDeparture } from './departures.ts';
import { _EVT_MONTHS, daysIn, momentOf, namedZone, zoneIn } from '../../shared/written-time.ts';

const mostText = 16_000;
const mostEvents = 6;

const placeWords =
  'where|location|venue|place|ort|veranstaltungsort|treffpunkt|wo|lieu|où|lugar|dónde|luogo|dove|locatie|plaats|waar|sted|plats|hvor';
const timeWords =
  'when|date|time|day|wann|datum|termin|uhrzeit|zeit|quand|heure|cuándo|fecha|hora|quando|data|ora|wanneer|tijd|når|dato|tid';
const nameWords = 'what|event|title|subject|veranstaltung|thema|betreff|événement|titre|objet|evento|asunto|oggetto|onderwerp|emne|ämne';
const [label, placeLabel, nameLabel] = [`${timeWords}|${placeWords}|${nameWords}|rsvp|register`, placeWords, nameWords].map(
  (words) => new RegExp(`^(?:${words})\\s*:\\s*`, 'i'),
) as [RegExp, RegExp, RegExp];
/** "Speaker: Dana Lee" names no place, nor does what the reader is to do. */
const noPlace = new RegExp(
  rawLines`
    ^(?:
      \p{L}[\p{L} ]{1,20}:\s|\d+ (?:people|persons|guests|adults)\b|(?:party of|table for) \d|
      (?:
        reply|call|text|click|add|hosted|please|register|sign up|book(?:ing)?|bring|order|dossier|inbound|return|flight|train|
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
const noEvent = new RegExp(
  rawLines`
    \b(?:
      by|before|until|no later than|due(?: on)?|
      (?:booked|ordered|issued|purchased|paid|printed|created|updated|sent|renews|expires|ends) on|
      (?:booking|order|invoice|issue|due) date:?|date of issue:?
    )\s+(?:\p{L}+,?\s+)?$
  `,
  'iu',
);
/** What mail programs and footers say. */
const chrome = new RegExp(
  rawLines`
    email not displaying|view (?:it |this )?in your browser|having trouble viewing|unsubscribe|
    (?:update(?: your)?|manage) preferences|privacy policy|access my account|click here|refer a friend|write a review
  `,
  'i',
);
const link = /https?:\/\/[^\s<>"')\]]+/i;

function labelled(lines: readonly string[], names: RegExp): string {
  return (
    lines
      .find((line) => names.test(line))
      ?.replace(names, '')
      .trim() ?? ''
  );
}

const ending = new RegExp(`^(?:(?:sincerely|regards|best|thanks|thank you|the team)\\b|(?:${foreignEndings})(?!\\p{L}))`, 'iu');
/** Whether a letter ends with this line, be it "Kind regards," or "Cheers, Tom". */
const signsOff = (line: string): boolean => ending.test(line) || _CAP_SIGNOFF_RE.test(line.replace(/,.*/, ''));

/** Whether a line can name something: it says more than a time or an address, and is no label of what stands below it. */
const isTitle = (line: string): boolean =>
  /\p{L}{3}/u.test(line) && !/:$|\S@\S/.test(line) && !label.test(line) && !link.test(line) && line.length <= 140;

const weekdays = [
  rawLines`
    (?:mon|tues?|wed(?:nes)?|thu(?:rs?)?|fri|sat(?:ur)?|sun)(?:day)?|montag|dienstag|mittwoch|donnerstag|freitag|samstag|sonntag|mo|
    di|mi|do|fr|sa|so
  `,
  rawLines`
    lundi|mardi|mercredi|jeudi|vendredi|samedi|dimanche|lunes|martes|miércoles|jueves|viernes|sábado|domingo|lunedì|martedì|
    mercoledì|giovedì|venerdì|sabato
  `,
  rawLines`
    maandag|dinsdag|woensdag|donderdag|vrijdag|zaterdag|zondag|mandag|tirsdag|onsdag|torsdag|fredag|lørdag|søndag|måndag|tisdag|
    lördag|söndag
  `,
].join('|');
const leads = 'on|for|at|the|by|until|from|am|den|dem|der|vom|ab|bis|für|le|du|dès|el|il|op|på';
/** What leads from a title or a sentence to its day. */
const beforeDay = new RegExp(`(?:(?:^|[\\s,;:|·–—-]+)(?:${weekdays}|${leads})\\.?)+$`, 'i');
const leadsToDay = new RegExp(`(?<!\\p{L})(?:${leads})(?!\\p{L})`, 'iu');

/** "12. bis 14. Januar" begins on the 12th, as "12.–14. Januar" does. */
const fromDay = new RegExp(
  rawLines`
    (?<![\d.:/])
    (\d{1,2}(?:st|nd|rd|th|\.)?) (?:to|and|&|bis|und|au|et|al|y|e|tot|en|til|till|och|og) (?=\d{1,2}(?:st|nd|rd|th|\.)? (?:of |de )?(?:${anyMonth})(?!\p{L}))
  `,
  'giu',
);

const clockFirst = /^\d{1,2}[:.]\d\d(?:\s?[ap]m)?(?:\s?[-–]\s?\d{1,2}[:.]\d\d(?:\s?[ap]m)?)?\s+/i;

/** What stands before the date in its line: a heading of its own, or the beginning of a sentence that leads to it. */
function beforeDate(line: string, date: string): { heading: string; sentence: string } {
  const [before = ''] = label.test(line) ? [] : line.split(date);
  const words = before.replace(clockFirst, '').replace(/[\s,:;|·–—-]+$/, '');
  const [tail = ''] = beforeDay.exec(words) ?? [];
  const lead = words.slice(0, words.length - tail.length);
  if (!isTitle(lead)) return { heading: '', sentence: '' };
  // One word alone says little.
  return !leadsToDay.test(tail) && lead.includes(' ') ? { heading: lead, sentence: '' } : { heading: '', sentence: lead };
}

/** What follows the date in its line, behind a dash: "Thu, Jan 14, 2:30 PM – Demo", or "Jan 14 – Demo – 2:30 PM". */
function afterDate(line: string, date: string): string {
  const after = line.slice(line.indexOf(date) + date.length);
  const [whole = ''] = /(?<=(?:\s[–—-]|:)\s+)\p{L}[^()]*(?:\([^()]*\))?$/u.exec(after) ?? [];
  const parts = [whole, ...after.split(/\s[–—|-]\s/).slice(1)].map((words) => words.trim());
  // The city behind "Kickoff (Oslo)" makes it no time zone.
  const isZone = (words: string): boolean => Boolean(zoneIn(words.replace(/\s*\([^()]*\)$/, '')));
  const isTime = (words: string): boolean => /^\d\d?[.:]\d\d/.test(words) || Boolean(timesIn(words).start);
  return (date && parts.find((words) => isTitle(words) && !isTime(words) && !isZone(words))) || '';
}

/** The same where its time follows the title, as in a list of dates: "Jan 14: Demo, 2:30 PM". */
function beforeTime(line: string, date: string): string {
  const [, words = ''] =
    /^\s*[:–—-]\s+(\p{L}.*?)[\s,(@]+(?:at\s+|um\s+)?\d{1,2}(?:[:.]\d\d|\s?[ap]\.?m\b|\s?uhr\b)/iu.exec(line.split(date)[1] ?? '') ?? [];
  return date && isTitle(words) ? words : '';
}

/** The same behind its time: "14/01/2027 10:00 Site visit". */
function afterTime(line: string, date: string): string {
  const rest = line.slice(line.indexOf(date) + date.length).replace(/^[\s,]+/, '');
  const words = rest.replace(clockFirst, '');
  return date && words !== rest && /^\p{Lu}(?!hr\b)/u.test(words) && isTitle(words) && !zoneIn(words) ? words : '';
}

/** One reading of a text; what is not found is empty. Its day is the first from `dayLine` on that `isOther` doesn't lead to, and none before `earliest`. */
export function _eventParse(text: string, now: Date = new Date(), dayLine = 0, isOther: RegExp = deadline, earliest = ''): EventCandidate {
  const written = text.split('\n').map((line, place) => ({
    place,
    line: line
      .replace(/^[\s>*•#-]+/, '')
      .replace(fromDay, '$1–')
      .trim(),
  }));
  const kept = written.filter(({ line }) => line);
  const lines = kept.map(({ line }) => line);
  const dayIn = (line: string) => daysIn(line, now).find(({ day, at }) => day >= earliest && !isOther.test(line.slice(0, at)));
  // A meeting that was moved is not where it stood before.
  const isFormer = (at: number): boolean =>
    [lines[at], lines[at - 1]?.endsWith(':') && lines[at - 1]].some((line) => line && formerTime.test(line));
  const days = kept.map(({ line, place }, at) => (place < dayLine || isFormer(at) ? undefined : dayIn(line)));
  const at = days.findIndex(Boolean);
  const found = days[at];
  const dateLine = lines[at] ?? '';
  const rest = dateLine.replace(found?.text ?? '', ' ');
  const near = [rest, ...lines.slice(at + 1, at + 4), ...lines.slice(Math.max(0, at - 1), Math.max(0, at))];
  const timed = found && near.find((line) => timesIn(line).start);
  const times = timesIn(timed ?? '');

  // A line with a day of its own names another event.
  const isOwn = (line: string): boolean => isTitle(line) && !daysIn(line, now).length;
  const above = lines.slice(0, Math.max(0, at)).toReversed().find(isOwn);
  const { heading, sentence } = beforeDate(dateLine, found?.text ?? '');
  const next = lines.slice(at + 1, at + 4);
  const end = next.findIndex(signsOff);
  const below = next.slice(0, end < 0 ? undefined : end).filter((line) => isOwn(line) && !timesIn(line).start);
  const name =
    labelled(lines, nameLabel) ||
    heading ||
    afterDate(dateLine, found?.text ?? '') ||
    above ||
    sentence ||
    beforeTime(dateLine, found?.text ?? '') ||
    afterTime(dateLine, found?.text ?? '') ||
    (found && below[0]) ||
    '';
  // What follows a sentence is the rest of a letter, and "See you there" names nothing.
  const isPlace = (line: string): boolean =>
    line !== name && line.length <= 100 && !/[.!?,]$|^\S+(?: [\p{Ll}'’]+){2,}$/u.test(line) && !noPlace.test(line) && !chrome.test(line);
  const place = found && !/[.!?]$/.test(dateLine) && below.find(isPlace);
  const venue = labelled(lines, placeLabel) || place || '';

  const named = namedZone(`${timed ?? ''} ${rest}`);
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

const invites = new RegExp(
  [
    'itinerary|\\be-?tickets?\\b|(?:flight|trip|travel|train) confirmation',
    "regist|rsvp|you(?:['’]re| are) invited|invit(?:e|ation)|join us|save the date|attend|appointment|reschedul",
    'book(?:ing|ed)|reserv(?:ation|ed)|consultation|scheduled (?:for|on|at)|see you on',
    rawLines`
      invitasjon|inbjud|indbyd|invitación|(?<!\p{L})invito|uitnodig|termin|einlad|buchung|gebucht|reservier|anmeld|rendez-vous|
      réserv|reserva|(?<!\p{L})cita(?!\p{L})|prenotazione|appuntamento|afspraak
    `,
  ].join('|'),
  'iu',
);
/** How letters begin, and what they begin with in place of a title. */
const greets = new RegExp(
  rawLines`
    ^(?:
      (?:hello|hi|hey|dear|sincerely|regards|thanks|thank you)\b|
      (?:hallo|guten tag|sehr geehrte|liebe|bonjour|madame|monsieur|chère?|hola|estimad|buongiorno|gentile|beste|geachte|hej)
      (?!\p{L}{3})|
      (?:${foreignThanks})(?!\p{L})
    )
  `,
  'iu',
);
/** One leg of a journey, what a line is about, an address, or the beginning of a sentence: the mail's subject says more. */
const noTitle = new RegExp(
  rawLines`
    ^(?:
      (?:
        your|please|i|we|our|ihre?|wir|hiermit|votre|nous|vous|su|outbound|inbound|return|hinfahrt|hinflug|aller|departure|arrival|
        pick-?up|drop-?off|check-?(?:in|out)|scheduled|(?:new|updated) (?:date|time|departure)
      )(?!\p{L})|
      \p{L}[\p{L} ]{1,20}:\s|.*\b\d{4,5} \p{Lu}
    )
  `,
  'iu',
);

/** What somebody booked is called as their mail is: its lines name a leg or a room. */
const ownBooking = /\b(?:appointment|reservation|itinerary|e-?tickets?|train tickets?|trip|flight|check[- ]in)\b/i;
const nearDay = /\b(?:today|tonight|(tomorrow))(?=,? at \d)/gi;

/** The event that a mail announces; null for a mail that merely names a day and a time. */
export function _eventDetect(given: string, subject: string, now: Date = new Date()): EventCandidate | null {
  const isAnswer = subjectPrefixes.test(subject);
  if (!invites.test(isAnswer ? given : `${subject}\n${given}`)) return null;
  const dayAfter = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1);
  const text = asItStands(given).replace(nearDay, (_, tomorrow) => localDay(tomorrow ? dayAfter : now));
  const event = _eventParse(text, now, 0, noEvent, localDay(now));
  if (!event.date || !event.timeStart) return null;
  if (chrome.test(event.venue) || greets.test(event.venue) || signsOff(event.venue)) event.venue = '';
  const isNamed = event.name && ![chrome, greets, noTitle].some((list) => list.test(event.name));
  if (isNamed && (isAnswer || !ownBooking.test(subject))) return event;
  const name = subject.replace(subjectPrefixes, '').trim();
  return name.length < 4 ? null : { ...event, name: name.slice(0, 140) };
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
