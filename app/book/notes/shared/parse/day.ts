import { rawLines } from '#core/shared/raw-lines.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { anyMonth, nextDate, readDay, weekdaysByName } from '#book/records/shared/read-day.ts';

const daysOn = (now: Date, days: number): string => localDay(new Date(now.getFullYear(), now.getMonth(), now.getDate() + days));
const monthsOn = (now: Date, months: number): string => {
  const last = new Date(now.getFullYear(), now.getMonth() + months + 1, 0).getDate();
  return localDay(new Date(now.getFullYear(), now.getMonth() + months, Math.min(now.getDate(), last)));
};

/**
 * The day that a weekday (0 for Sunday) means in a note written at `now`: the first one after today, or with `nextWeek`
 * that of the next week. Weeks begin on Monday.
 */
export function weekdayDate(now: Date, weekday: number, nextWeek = false): string {
  const today = now.getDay();
  const untilMonday = (8 - today) % 7 || 7;
  return daysOn(now, nextWeek ? untilMonday + ((weekday + 6) % 7) : (weekday - today + 7) % 7 || 7);
}

export interface FoundDate {
  /** `YYYY-MM-DD`. */
  date: string;
  /** The words that it was read from. */
  phrase: string;
}

const counts = 'zero one two three four five six seven eight nine ten eleven twelve'.split(' ');
const number = String.raw`(?:\d{1,3}|${counts.slice(1).join('|')})`;
const countOf = (words: string): number => {
  if (/couple/i.test(words)) return 2;
  if (/few/i.test(words)) return 3;
  return /^an?$/i.test(words) ? 1 : Number(words) || counts.indexOf(words.toLowerCase());
};

const several = '(?:a )?couple(?: of)?|(?:a )?few|an?';
const daysOf: { readonly [unit: string]: number } = { day: 1, fortnight: 14 };
const later = (from: Date, count: string, unit: string): string =>
  /^mo/i.test(unit) ? monthsOn(from, countOf(count)) : daysOn(from, countOf(count) * (daysOf[unit.toLowerCase()] ?? 7));

/** A day that says little by itself is one behind these. */
const before = 'on|by|until|till|before|after|due|follow[ -]?up';
const beforeAbroad = 'am|bis(?: zum)?|zum|ab|vom|den|le|au|til|senest|inden';

const monthName = `(?:(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]{0,6}|${anyMonth})`;
const weekdays = ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat'];
/** "Sat", "sun" and the like are words too, and mean a day only behind one of these. */
const lead = String.raw`(?<=\b(?:next|this|on|by|until|till|before|due|for|week|follow[ -]?up)\s)`;
const dayName = String.raw`(?:(?:sun|mon|tues|wednes|thurs|fri|satur)day|tues?|weds|thu(?:rs?)?|fri|${lead}(?:mon|wed|sat|sun))\b`;

/** Those that are people's names or an English word are left out. */
const weekdayAbroad = [...weekdaysByName.keys()].filter((name) => !/day$|^dom[ei]n/.test(name)).join('|');
const todayAbroad = String.raw`(?:heute|aujourd['’]hui|oggi|vandaag|i ?dag|hoy(?= a las? ))`;
/** "Guten Morgen" and "por la mañana" speak of the morning, and so does a mail that begins with "Morgen Tobias,". */
const tomorrowAbroad = rawLines`
  (?<!(?<!\p{L})(?:gute[nr]?|schönen|am|jeden|diesen|heute|gestern|\p{L}+tag|goede|god|hver|la|esta|cada|buena) )
  (?:morgen|i ?morgon|demain|mañana|domani)
  (?!(?<=^morgen)(?: (?!früh|vormittag|mittag|nachmittag|abend)\p{L}+)?[,!])
`;
const noNextOne = rawLines`
  (?<!(?<!\p{L})(?:letzte[nrs]?|vergangene[nrs]?|vorige[nrs]?|seit|jede[nrs]?|chaque|dernier|cada|último|pasado|ogni|scorso|elke|hver|sidste) )
`;
const nextAbroad = String.raw`${noNextOne}(?:${weekdayAbroad})(?! (?:gras|dernier|passé|pasado|scorso|letzter)(?!\p{L}))`;
/** "Tomorrow" or "Thursday" in any language. */
export const nearDay: string = rawLines`
  (?<!\p{L})(?:
    to(?:day|night|morrow)|(?:mon|tues|wednes|thurs|fri|satur|sun)day|${todayAbroad}|${tomorrowAbroad}|${nextAbroad}
  )(?!\p{L})
`;

/** Whoever writes of a day that passed this lately tells of it, and plans nothing for the next year. */
const justPassed = 60;

/** The next such day of a text that names no year. */
function coming(dayIn: (year: number) => string, now: Date): string {
  const [today, since] = [localDay(now), daysOn(now, -justPassed)];
  const days = [-1, 0, 1].map((away) => dayIn(now.getFullYear() + away));
  return days.some((day) => day >= since && day < today) ? '' : (days.find((day) => day >= today) ?? '');
}

function endOf(period: string, now: Date): string {
  const [year, month] = [now.getFullYear(), now.getMonth()];
  if (period === 'week') return now.getDay() === 5 ? localDay(now) : weekdayDate(now, 5);
  const until = { month: month + 1, quarter: month - (month % 3) + 3, year: 12 }[period] ?? 12;
  return localDay(new Date(year, until, 0));
}

/** "The end of next week" is its Friday, and its start the Monday. */
function edgeOfNext(isEnd: boolean, period: string, now: Date): string {
  if (period === 'week') return weekdayDate(now, isEnd ? 5 : 1, true);
  const last = new Date(`${endOf(period, now)}T12:00`);
  const first = new Date(last.getFullYear(), last.getMonth(), last.getDate() + 1);
  return isEnd ? endOf(period, first) : localDay(first);
}

const fullMonth = rawLines`
  (?:
    jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sept?(?:ember)?|oct(?:ober)?|nov(?:ember)?|
    dec(?:ember)?
  )
`;

/** "End of March" is its last day, and "mid March" the 15th. */
function dayInMonth(isEnd: boolean, month: string, year: number | string): string {
  const first = readDay(`${month} 1 ${year}`);
  return isEnd ? localDay(new Date(Number(first.slice(0, 4)), Number(first.slice(5, 7)), 0)) : `${first.slice(0, 8)}15`;
}

const wholeMonth = new RegExp(
  String.raw`\b(?:in|by|early(?: in)?|late(?: in)?|(?:start|beginning) of) (?<month>${fullMonth})\b(?! \d\d?\b)(?:,? (?<year>20\d\d)\b)?`,
  'i',
);
const wholeQuarter = new RegExp(
  rawLines`
    \b(?:
      (?<!\b(?:for|of|on|about|into) )(?:next|the new) (?<next>quarter|year)(?!['’])|
      (?:in|by|early(?: in)?|late(?: in)?|(?:start|beginning) of|clos(?:es?|ing)) q(?<quarter>[1-4])
    )\b
  `,
  'i',
);
function quarterNamed(text: string, now: Date, edge: 'first' | 'last'): FoundDate | null {
  const found = wholeQuarter.exec(text);
  const { next, quarter } = found?.groups ?? {};
  if (!found) return null;
  if (next) return { date: edgeOfNext(edge === 'last', next.toLowerCase(), now), phrase: found[0] };
  const end = coming((year) => localDay(new Date(year, Number(quarter) * 3, 0)), now);
  const first = localDay(new Date(Number(end.slice(0, 4)), Number(quarter) * 3 - 3, 1));
  const date = edge === 'last' ? end : first;
  return end && date > localDay(now) ? { date, phrase: found[0] } : null;
}

/** The first or last day of the month or quarter that a text names and no day of it: "follow up in March", "closing in Q2". */
export function periodNamed(text: string, now: Date, edge: 'first' | 'last'): FoundDate | null {
  const found = wholeMonth.exec(text);
  const { month = '', year } = found?.groups ?? {};
  if (!found) return quarterNamed(text, now, edge);
  const dayIn = (one: number | string): string => (edge === 'last' ? dayInMonth(true, month, one) : readDay(`${month} 1 ${one}`));
  const date = year ? dayIn(year) : coming(dayIn, now);
  return date ? { date, phrase: found[0] } : null;
}

const ordinals = ['first', 'second', 'third', 'fourth'];

/** "The second Tuesday in March"; `first` is the month's first day. */
function nthWeekday(which: string, name: string, first: string): string {
  const [year, month] = first.split('-').map(Number) as [number, number];
  const weekday = weekdays.indexOf(name.slice(0, 3).toLowerCase());
  const last = new Date(year, month, 0);
  if (/last/i.test(which)) return localDay(new Date(year, month - 1, last.getDate() - ((last.getDay() - weekday + 7) % 7)));
  const weeks = Number.parseInt(which, 10) - 1 || Math.max(0, ordinals.indexOf(which.toLowerCase()));
  return localDay(new Date(year, month - 1, 1 + ((weekday - new Date(year, month - 1, 1).getDay() + 7) % 7) + 7 * weeks));
}

/** So many days on, Saturdays and Sundays not counted. */
function workdaysOn(now: Date, days: number): string {
  let away = 0;
  for (let left = days; left > 0;) {
    away += 1;
    if (![0, 6].includes(new Date(now.getFullYear(), now.getMonth(), now.getDate() + away).getDay())) left -= 1;
  }
  return daysOn(now, away);
}

type Read = (groups: { [name: string]: string | undefined }, now: Date) => string;
const forms: [pattern: string, read: Read][] = [
  [String.raw`(?<day>\d{4}-\d\d-\d\d)(?!\d)`, ({ day = '' }) => readDay(day)],
  [String.raw`(?<day>\d\d?(?:/\d\d?/(?:\d{4}|\d\d)|\.\d\d?\.20\d\d))(?!\d)`, ({ day = '' }) => readDay(day)],
  [
    String.raw`(?<=\b(?:${before}|for|date|call|meeting|demo):?\s)(?<month>0?[1-9]|1[0-2])/(?<day>\d\d?)(?![\d/])`,
    ({ month, day }, now) => coming((year) => readDay(`${month}/${day}/${year}`, 'month first'), now),
  ],
  [
    String.raw`(?<month>${monthName})\.? (?<day>\d\d?)(?:st|nd|rd|th)?\b(?:,? (?<year>20\d\d)\b)?`,
    ({ month, day, year }, now) => (year ? readDay(`${month} ${day} ${year}`) : coming((one) => readDay(`${month} ${day} ${one}`), now)),
  ],
  [
    String.raw`(?<day>\d\d?)(?:st|nd|rd|th|\.)?(?: ?[-–] ?\d\d?(?:st|nd|rd|th)?)?(?: of| de)? (?<month>${monthName})\b\.?(?: (?<year>20\d\d)\b)?`,
    ({ month, day, year }, now) => (year ? readDay(`${month} ${day} ${year}`) : coming((one) => readDay(`${month} ${day} ${one}`), now)),
  ],
  [
    String.raw`(?<=\b(?:${before}) (?:the )?)(?<day>\d\d?)(?:st|nd|rd|th)(?= (?:at|and|or|to|with)\b|[^ \w]|$)`,
    ({ day }, now) => nextDate(Number(day), now),
  ],
  [
    rawLines`
      (?:the )?(?<which>first|1st|second|2nd|third|3rd|fourth|4th|last) (?<name>${dayName}) (?:in|of) (?<month>${fullMonth})\b
      (?:,? (?<year>20\d\d)\b)?
    `,
    ({ which = '', name = '', month = '', year }, now) => {
      const dayIn = (one: number | string): string => nthWeekday(which, name, readDay(`${month} 1 ${one}`));
      return year ? dayIn(year) : coming(dayIn, now);
    },
  ],
  [
    String.raw`${dayName}\.?,? (?<day>\d\d?)(?:st|nd|rd|th)\b(?! (?:of )?(?:next )?(?:month|${fullMonth})\b)`,
    ({ day }, now) => nextDate(Number(day), now),
  ],
  [
    // "By 1.12." is written so where the day comes first. Without such a word, "2.1." numbers a heading.
    String.raw`(?:(?<=\b(?:${before}|for|date|${beforeAbroad}):? )|^(?=\S+$))(?<day>\d\d?)\.(?<month>0?[1-9]|1[0-2])\.(?!\d)`,
    ({ day, month }, now) => coming((year) => readDay(`${year}-${month}-${day}`), now),
  ],
  [
    // The 31st of a shorter month is its last day.
    String.raw`(?:the )?(?<day>\d\d?)(?:st|nd|rd|th) of next month\b`,
    ({ day }, now) => readDay(`${monthsOn(now, 1).slice(0, 8)}${day}`) || edgeOfNext(true, 'month', now),
  ],
  [String.raw`(?:today|tonight|this (?:afternoon|evening))\b`, (_, now) => localDay(now)],
  [String.raw`(?:the )?day after tomorrow\b`, (_, now) => daysOn(now, 2)],
  [String.raw`(?:tomorrow|tmrw)\b`, (_, now) => daysOn(now, 1)],
  [String.raw`${todayAbroad}(?!\p{L})`, (_, now) => localDay(now)],
  [String.raw`(?:übermorgen|après-demain|pasado mañana|dopodomani|overmorgen)(?!\p{L})`, (_, now) => daysOn(now, 2)],
  [String.raw`${tomorrowAbroad}(?!\p{L})`, (_, now) => daysOn(now, 1)],
  [
    String.raw`(?:(?<next>(?:nächste|kommende) woche),?(?: am)? )?(?<name>${nextAbroad})(?!\p{L})`,
    ({ next, name = '' }, now) => weekdayDate(now, weekdaysByName.get(name.toLowerCase())!, Boolean(next)),
  ],
  [String.raw`(?:(?:nächste|kommende) woche|la semaine prochaine|la próxima semana)(?!\p{L})`, (_, now) => daysOn(now, 7)],
  [
    // Of "in 2 to 3 weeks" the earlier counts.
    rawLines`
      (?:with)?in (?:about |the next )?(?<count>${several}|${number})
      (?:(?: to | or | ?[-–] ?)${number})? (?<unit>day|week|wk|fortnight|month|mo)s?\b
    `,
    ({ count = '', unit = '' }, now) => later(now, count, unit),
  ],
  [
    String.raw`(?:with)?in (?:the next )?(?<count>${number}) (?:business|working|work) ?days?\b`,
    ({ count = '' }, now) => workdaysOn(now, countOf(count)),
  ],
  [String.raw`(?:with)?in (?:the next )?(?<hours>24|48|72|96) ?(?:hours|hrs|h)\b`, ({ hours }, now) => daysOn(now, Number(hours) / 24)],
  [
    rawLines`
      (?<count>${several}|${number}) (?<unit>day|week|wk|fortnight|month)
      s? from (?:(?<name>${dayName})|(?<tomorrow>tomorrow)|now|today)\b
    `,
    ({ count = '', unit = '', name, tomorrow }, now) => {
      const start = name ? weekdayDate(now, weekdays.indexOf(name.slice(0, 3).toLowerCase())) : daysOn(now, tomorrow ? 1 : 0);
      return later(new Date(`${start}T12:00`), count, unit);
    },
  ],
  [
    String.raw`next week(?:,? on|,)? (?<name>${dayName})`,
    ({ name = '' }, now) => weekdayDate(now, weekdays.indexOf(name.slice(0, 3).toLowerCase()), true),
  ],
  [String.raw`next (?:week|wk)\b`, (_, now) => daysOn(now, 7)],
  [String.raw`next month\b`, (_, now) => monthsOn(now, 1)],
  [String.raw`this weekend\b`, (_, now) => (now.getDay() % 6 ? weekdayDate(now, 6) : localDay(now))],
  [
    // "Friday week" and "the Friday after next" mean different days to different people.
    rawLines`
      (?<next>next )?(?<!\b(?:last|since|every) )(?<name>${dayName})
      (?! (?:last week|week|fortnight|after next|(?:in|of) (?:the|each|every) month)\b)(?: (?<week>next week)\b)?
    `,
    ({ next, week, name = '' }, now) => weekdayDate(now, weekdays.indexOf(name.slice(0, 3).toLowerCase()), Boolean(next ?? week)),
  ],
  [
    String.raw`(?:(?:the )?(?:end|last day) of (?:the |this )?|later this )(?<period>week|month|quarter|year)\b`,
    ({ period = '' }, now) => endOf(period.toLowerCase(), now),
  ],
  [
    String.raw`eo(?<letter>[wmqy])\b`,
    ({ letter = '' }, now) => endOf({ w: 'week', m: 'month', q: 'quarter' }[letter.toLowerCase()] ?? 'year', now),
  ],
  [
    String.raw`(?:(?:the )?(?:(?<end>end|last day)|start|first day|beginning) of|early|(?<late>late)) next (?<period>week|month|quarter|year)\b`,
    ({ end, late, period = '' }, now) => edgeOfNext(Boolean(end ?? late), period.toLowerCase(), now),
  ],
  [String.raw`(?:the )?mid(?:dle of)?[ -]next month\b`, (_, now) => `${edgeOfNext(false, 'month', now).slice(0, 8)}15`],
  [
    String.raw`(?:the )?end of q(?<quarter>[1-4])\b(?:,? (?<year>20\d\d)\b)?`,
    ({ quarter, year }, now) => {
      const last = (inYear: number): string => localDay(new Date(inYear, Number(quarter) * 3, 0));
      return year ? last(Number(year)) : coming(last, now);
    },
  ],
  [
    String.raw`(?:(?:the )?(?<end>end|last day) of|mid(?:dle of)?)[ -](?<month>${fullMonth})\b(?:,? (?<year>20\d\d)\b)?`,
    ({ end, month = '', year }, now) =>
      year ? dayInMonth(Boolean(end), month, year) : coming((one) => dayInMonth(Boolean(end), month, one), now),
  ],
];
const writtenDay = String.raw`(?:the )?\d\d?(?:st|nd|rd|th)?(?: of)? ${fullMonth}\b|${fullMonth}\.? \d|\d\d?/\d\d?\b|\d{4}-\d\d-\d|the \d\d?(?:st|nd|rd|th)\b`;
/** A weekday with its date, as in "Friday, January 8": the date says which Friday. */
const besideDate = new RegExp(
  rawLines`
    (?<![\p{L}\d])(?:
      (?:${dayName}|(?:mon|wed|sat|sun)\b)\.?,? \(?(?=${writtenDay})|
      (?:${weekdayAbroad}),? (?=(?:de[nm] )?\d\d?(?:\. ?(?:0?[1-9]\.|1[0-2]\.|${anyMonth})|(?:er)? (?:de )?(?:${anyMonth})))
    )
  `,
  'giu',
);
const patterns = forms.map(([pattern, read]) => ({ pattern: new RegExp(String.raw`(?<![\p{L}\d/])${pattern}`, 'giu'), read }));

/** Whether words that a day was read from mean more than that one, as "next week" and "early next month" do. */
export const isSpan = ({ phrase }: FoundDate): boolean => /^(?:(?:early|late|mid|(?:the )?middle of)[ -])?next \w+$/i.test(phrase);

/** The first day that a text names, counted from the day on which it was written. */
export function extractDate(text: string | null | undefined, now: Date): FoundDate | null {
  const plain = (text ?? '').replace(/\s+/g, ' ').replace(besideDate, 'on ');
  let first: (FoundDate & { at: number }) | null = null;
  for (const { pattern, read } of patterns) {
    for (const { index: at, 0: phrase, groups = {} } of plain.matchAll(pattern)) {
      if (first && first.at <= at) break;
      const date = read(groups, now);
      if (date) first = { at, date, phrase };
    }
  }
  return first && { date: first.date, phrase: first.phrase };
}
