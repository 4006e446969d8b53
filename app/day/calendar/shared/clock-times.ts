import { rawLines } from '#core/shared/raw-lines.ts';

/** Times of day as people write them. */
const clock = String.raw`(\d{1,2})(?::([0-5]\d)(?::[0-5]\d)?)?(?:\s?([ap])\.?\s?m\b\.?)?`;
const span = new RegExp(String.raw`(?<![\d:.,$€£])${clock}(?:\s*(?:-|–|—|to|until|til|till|bis)\s*${clock})?(?!\d|:\d|%)`, 'giu');

const padded = (_: string, hour: string, minute = '00'): string => `${hour.padStart(2, '0')}:${minute}`;
const hours = 'one two three four five six seven eight nine ten eleven twelve'.split(' ');

/** "Half past two" as "2:30". */
function inFigures(_: string, part: string, name: string): string {
  const hour = Number(name) || hours.indexOf(name.toLowerCase()) + 1;
  if (/to$/i.test(part)) return `${hour === 1 ? 12 : hour - 1}:45`;
  return `${hour}:${/^half/i.test(part) ? '30' : '15'}`;
}

const point = String.raw`\d{1,2}(?:[.:][0-5]\d)?`;
/** Written with a point; "12.11-13.11" are days. */
export const pointed: string = String.raw`(?:[01]?\d|2[0-3])\.(?:00|15|30|45)(?!\d|\.\d|\s?(?:[€$£%]|(?:eur|usd|gbp|chf|nok|sek|dkk|per|each)\b))`;
const figures = (times: string): string => times.replace(/(\d{1,2})(?:[.:](\d\d))?/g, padded);
/** What stands for a time in words, and how some countries write one, with the same in figures and colons. */
const spellings: [written: RegExp, plain: (match: string, ...groups: string[]) => string][] = [
  // "Between 10 and 11am".
  [
    new RegExp(
      rawLines`
        (?<=(?<!\p{L})(?:between|zwischen|entre|tussen|mell[aoe][mn]) \d{1,2}(?:[:.]\d\d)?\s?(?:h|uhr|[ap]\.?m\.?)?) ?
        (?:and|und|et|y|e|en|og|och) (?=\d)
      `,
      'giu',
    ),
    () => ' - ',
  ],
  [/\b(?:12(?::00)?\s?)?(?:noon|midday)\b/gi, () => '12:00 PM'],
  [new RegExp(String.raw`\b(half past|quarter past|quarter to) (${hours.join('|')}|1[0-2]|[1-9])\b`, 'gi'), inFigures],
  [/(?<=\d:[0-5]\d ?)([ap])(?![\p{L}.])/giu, (half) => `${half}m`],
  // "18 – 20 Uhr"; in Dutch "2 uur" is also how long something lasts.
  [
    new RegExp(String.raw`(?<![\d:.])${point}(?:(?:\s?uhr)?\s*(?:-|–|—|bis)\s*${point})?\s?uhr\b`, 'gi'),
    (times) => figures(times.replace(/\s?uhr/gi, '')),
  ],
  [
    new RegExp(String.raw`(?<!\p{L})om ${point}(?:\s*(?:-|–|tot)\s*${point})?\s?uur\b`, 'giu'),
    (times) => figures(times.replace('tot', '-')),
  ],
  // "De 14h à 15h30"; "2h30" is a length as well.
  [/(?<![\d:.])(0\d|[7-9]|1\d|2[0-3])\s?h\s?([0-5]\d)(?![\p{L}\d])/giu, padded],
  [/(?<![\d:.])([7-9]|1\d|2[0-3])\s?h(?=\s?(?:à|-|–)\s?\d)/giu, (_, hour) => `${hour}:00`],
  [/(?<=\d:\d\d ?(?:à|-|–) ?|(?<!\p{L})(?:à|às|las) )([7-9]|1\d|2[0-3])\s?h(?![\p{L}\d])/giu, (_, hour) => `${hour}:00`],
  [/(?<=\d:\d\d ?)à(?= ?\d)/g, () => '-'],
  [/(?<![\d:.])(\d{1,2})\.([0-5]\d)(?=\s?[ap]\.?\s?m\b|\s*[-–]\s*\d{1,2}\.[0-5]\d\s?[ap]\.?\s?m\b)/gi, padded],
  [new RegExp(String.raw`(?<![\d.,:€$£])${pointed}\s*[-–]\s*${pointed}|(?<=\b(?:at|from) )${pointed}`, 'gi'), figures],
  [
    /(?<!\p{L})(?:kl(?:okken|ockan)?\.?|ore)\s*\d{1,2}(?:[.:]\d\d)?(?:\s*[-–]\s*\d{1,2}(?:[.:]\d\d)?)?/giu,
    (times) => figures(times.replace(/^\D+/, '')),
  ],
];

/** The first time of day in a text, with the one that it runs to: `HH:MM`, or empty. A bare number is none. */
export function timesIn(text: string): { start: string; end: string } {
  const plain = spellings.reduce((words, [written, replaced]) => words.replace(written, replaced), text);
  for (const [, hour = '', minute, half, endHour, endMinute, endHalf] of plain.matchAll(span)) {
    const end = endHour && (endMinute || endHalf) ? timeOf(endHour, endMinute, endHalf ?? half) : '';
    if (!minute && !half && !(end && endHalf)) continue;
    // "11 – 1 pm" begins in the morning.
    const borrowed = half ?? (endHalf && Number(hour) % 12 > Number(endHour) % 12 ? 'a' : endHalf);
    const start = timeOf(hour, minute, Number(hour) > 12 ? undefined : borrowed);
    if (start) return { start, end };
  }
  return { start: '', end: '' };
}

/** Nobody who writes "2:30" means the night. */
function timeOf(hour: string, minute = '00', half: string | undefined = /^[1-5]$/.test(hour) ? 'p' : undefined): string {
  const hours24 = half ? (Number(hour) % 12) + (/p/i.test(half) ? 12 : 0) : Number(hour);
  return hours24 > 23 || (half && Number(hour) > 12) ? '' : `${String(hours24).padStart(2, '0')}:${minute}`;
}
