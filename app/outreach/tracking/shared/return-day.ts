/** When somebody who is away comes back, as the notice of their absence says it. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { dayOrderOf, nearestDay, nextDate, readDay, weekdaysByName, type DayOrder } from '#book/records/shared/read-day.ts';
import { _EVT_MONTHS, daysIn } from '#day/calendar/shared/written-time.ts';

const word = (words: string): string => `(?<!\\p{L})(?:${words})(?!\\p{L})`;
const back =
  'back(?! to you)|return(?:ing|s)?|reopen(?:ing|s)?|zurück|wieder|retour|regres\\p{L}+|vuelvo|terug|weer|rientro|tillbaka|åter|tilbage|tilbake|igen';
const beforeReturn = new RegExp(word(back), 'u');
/** In some languages the day stands before its verb. */
const afterReturn = new RegExp(word('again|wieder|zurück|weer|terug|tillbaka|tilbage|tilbake'), 'u');
const beforeEnd = new RegExp(word("until|till?|through|thru|bis|jusqu['’]au|hasta|fino|tot|t/m|t\\.?o\\.?m|até"), 'u');
const betweenDays = /^\s*(?:to|au|al|-|–|—)\s*(?:the |le |el )?(?:\p{L}{2,10}\.?,? )?$/u;
/** The last day of the absence is meant, and not the first one after it. */
const included = new RegExp(
  `${word('through|thru|einschließlich|tot en met|t/m|och med|og med|t\\.?o\\.?m')}|^ ?\\(?(?:inclu|compreso|einschl)`,
  'u',
);

const months = [..._EVT_MONTHS.keys()].join('|');
/** "Monday, January 4" is one day. */
const weekdayAlone = new RegExp(
  `${word([...weekdaysByName.keys()].join('|'))}(?!,? (?:the |den |dem |el |le )?(?:\\d|(?:${months})(?!\\p{L})))`,
  'gu',
);

const slashed = /(?<![\d/])(\d\d?)\/(\d\d?)(?:\/(\d{4}|\d\d))?(?![\d/])/g;
const pointed = /(?<![\d.])(\d\d?)\.(\d\d?)\.?(?![\d.])/g;
const ordinalAlone = new RegExp(
  `(?<!(?:${months})[.,]? )(?<!\\p{L})the (\\d\\d?)(?:st|nd|rd|th)(?= ?(?:[.,;!)]|$|\\b(?:and|but|for|to|until|through|with)\\b))`,
  'gu',
);
const monthAlone = new RegExp(`(?<=(?<!\\p{L})(?:in|im|en|until|bis) )(?=(?:${months})(?: 20\\d\\d|[.,]? ?$|[.,] (?!\\d)))`, 'gu');

const upTo = String.raw`\.?( ?[-–—] ?| (?:to|through|thru|until|till?|bis|au|al|t/m|tot) )`;
const aMonth = `(?:${months})(?!\\p{L})`;
const noDate = `(?![\\d:]| ?[ap]\\.?m\\b| ?(?:uhr|h)\\b|[./]\\d| ${aMonth})`;
const monthOnce = new RegExp(`(?<!\\p{L})(${aMonth}[.,]? )(\\d\\d?)${upTo}(?=\\d\\d?${noDate})`, 'gu');
const monthLast = new RegExp(`(?<![\\d./:])(\\d\\d?)${upTo}(?=\\d\\d?\\.? (${aMonth}))`, 'gu');
const monthLastInFigures = new RegExp(`(?<![\\d./:])(\\d\\d?)${upTo}(?=\\d\\d?(\\.\\d\\d?\\.))`, 'gu');
const closeDash = new RegExp(`(?<=\\d\\.?|${aMonth}) ?[-–—] ?(?=\\d\\d?(?:[/.]\\d|\\.? ${aMonth})|${aMonth} \\d)`, 'gu');

const aWeekday = `(?:${[...weekdaysByName.keys()].join('|')})s?(?!\\p{L})`;
const someDays = `${aWeekday}${upTo}${aWeekday}`;
const workingDays = new RegExp(
  rawLines`
    (?<!\p{L})(?:
      (?:work|hours|open)[^.!?]{0,30}${someDays}|
      ${someDays}(?=,? (?:\p{L}{2,4} )?\d\d?(?::\d\d| ?[ap]\.?m|h| ?uhr| ?[-–] ?\d| (?:to|bis|à) \d))
    )
  `,
  'gu',
);

/** "December 24-28", "24 to 28 December" and "24.-28.12." name their month once, for both days. */
function withBothMonths(text: string): string {
  return text.replace(monthOnce, '$1$2$3$1').replace(monthLast, '$1 $3$2').replace(monthLastInFigures, '$1$3$2').replace(closeDash, ' – ');
}

/** With every day of figures alone as `YYYY-MM-DD`. Of the two that "4/1" may mean it is the next to come: few are away for long. */
function withWholeDays(text: string, now: Date): string {
  const near = (month: string, date: string): string => nearestDay(Number(month), Number(date), now, 7);
  const order = dayOrderOf([...text.matchAll(slashed)].map(([, first, second]) => `${first}/${second}/2000`));
  const orders: DayOrder[] = order ? [order] : ['month first', 'day first'];
  return text
    .replace(slashed, (written, first: string, second: string, year?: string) => {
      const read = (each: DayOrder): string =>
        year ? readDay(written, each) : each === 'day first' ? near(second, first) : near(first, second);
      const days = orders.map(read).filter(Boolean).toSorted();
      return days.find((day) => day >= localDay(now)) ?? days[0] ?? written;
    })
    .replace(pointed, (written, date: string, month: string) => near(month, date) || written);
}

/**
 * "Back on the 4th" is the next such day, unless its month stands beside it. On the 4th, and for some days after it, many have not
 * switched their notice off yet.
 */
function withWholeOrdinals(text: string, now: Date): string {
  return text.replace(ordinalAlone, (written, date: string) => {
    const weekAgo = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 7);
    return nextDate(Number(date), weekAgo) || written;
  });
}

interface NamedDay {
  day: string;
  at: number;
  end: number;
}

/** The days that a text names, in its order. */
function namedDays(text: string, now: Date): NamedDay[] {
  const dates = daysIn(text, now).map(({ day, at, text: { length } }) => ({ day, at, end: at + length }));
  const next = (name: string): string => {
    const ahead = ((weekdaysByName.get(name)! - now.getDay() + 6) % 7) + 1;
    return localDay(new Date(now.getFullYear(), now.getMonth(), now.getDate() + ahead));
  };
  const alone = [...text.matchAll(weekdayAlone)].map(({ 0: name, index: at }) => ({ day: next(name), at, end: at + name.length }));
  return [...dates, ...alone].toSorted((a, b) => a.at - b.at);
}

const nextDay = (day: string): string => {
  const [year, month, date] = day.split('-').map(Number);
  return localDay(new Date(year!, month! - 1, date! + 1));
};

/** `YYYY-MM-DD`, or empty. The day of a return is surer than the end of a stay. */
export function returnDay(notice: string, now: Date): string {
  const absence = notice.toLowerCase().replace(workingDays, '');
  const plain = withWholeOrdinals(absence, now).replace(/(\d)(?:st|nd|rd|th|er)\b(?: of)?/g, '$1');
  const text = withWholeDays(withBothMonths(plain).replace(monthAlone, '1 '), now);
  const days = namedDays(text, now);
  const found = days.map(({ day, at, end }, index) => {
    const before = text
      .slice(days[index - 1]?.end ?? 0, at)
      .split(/\p{L}{3}[.!?] (?!\d)/u)
      .at(-1)!
      .slice(-70);
    const after = text
      .slice(end, days[index + 1]?.at)
      .split(/[.!?](?: |$)/)[0]!
      .slice(0, 50);
    if (beforeReturn.test(before)) return { day, rank: 0 };
    const isEnd = beforeEnd.test(before) || (index > 0 && betweenDays.test(before));
    if (isEnd) return { day: included.test(before) || included.test(after) ? nextDay(day) : day, rank: 2 };
    return { day, rank: afterReturn.test(after) ? 1 : 3 };
  });
  return found.filter(({ rank }) => rank < 3).toSorted((a, b) => a.rank - b.rank)[0]?.day ?? '';
}
