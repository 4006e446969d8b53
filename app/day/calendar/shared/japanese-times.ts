import { inOneWidth } from '#core/shared/searched.ts';

const weekdays = 'Sunday Monday Tuesday Wednesday Thursday Friday Saturday'.split(' ');
const dayNamed = (sign: string): string => weekdays['日月火水木金土'.indexOf(sign)]!;
const monthNamed = (month: string): string => new Date(2000, Number(month) - 1).toLocaleString('en', { month: 'long' });

/** How Japanese mails write days and times, with the same in English. */
const spellings: [written: RegExp, english: (match: string, ...groups: (string | undefined)[]) => string][] = [
  [
    /(?:(20\d\d)年)?(1[0-2]|[1-9])月([12]\d|3[01]|[1-9])日(?:\([月火水木金土日]\))?/g,
    (_, year, month = '', date) => `${monthNamed(month)} ${date}${year ? `, ${year}` : ''}`,
  ],
  [/明日/g, () => 'tomorrow'],
  [/[今本]日/g, () => 'today'],
  [/(来週の?)?([月火水木金土日])曜日?/g, (_, next, sign = '') => `${next ? 'next ' : ''}${dayNamed(sign)}`],
  [
    /(午前|午後)?(\d{1,2})時(?!間)(?:([0-5]\d)分|(半))?/g,
    (_, half, hour, minutes, isHalf) => `${hour}:${minutes ?? (isHalf ? '30' : '00')}${half ? (half === '午後' ? ' pm' : ' am') : ''}`,
  ],
];

/** A text whose days and times the readers of mail know: for "１月１２日（火）の午後２時", "January 12" and "2:00 pm". */
export function withTimesInEnglish(text: string): string {
  if (!/\p{sc=Hiragana}/u.test(text)) return text;
  return spellings.reduce(
    (words, [written, english]) => words.replace(written, (match: string, ...groups: string[]) => ` ${english(match, ...groups)} `),
    inOneWidth(text),
  );
}
