/** Times of day as people write them. */
const clock = String.raw`(\d{1,2})(?::([0-5]\d)(?::[0-5]\d)?)?(?:\s?([ap])\.?\s?m\b\.?)?`;
const span = new RegExp(String.raw`(?<![\d:.,$€£])${clock}(?:\s*(?:-|–|—|to|until|til|till|bis)\s*${clock})?(?![\d:%])`, 'giu');

const padded = (_: string, hour: string, minute = '00'): string => `${hour.padStart(2, '0')}:${minute}`;
/** As in "18 – 20 Uhr". */
const untilUhr = /(?<![\d:.])\d{1,2}(?:[.:][0-5]\d)?(?:(?:\s?uhr)?\s*(?:-|–|—|bis)\s*\d{1,2}(?:[.:][0-5]\d)?)?\s?uhr\b/gi;

/** The first time of day in a text, with the one that it runs to: `HH:MM`, or empty. A bare number is none. */
export function timesIn(text: string): { start: string; end: string } {
  // In some countries a point or a letter stands in a time, and a word before it or behind it.
  const colons = text
    .replace(untilUhr, (times) => times.replace(/\s?uhr/gi, '').replace(/(\d{1,2})(?:[.:](\d\d))?/g, padded))
    .replace(/(?<![\d:.])([7-9]|1\d|2[0-3])h([0-5]\d)(?![\p{L}\d])/giu, padded)
    .replace(/(?<![\d:.])(\d{1,2})\.([0-5]\d)(?=\s?[ap]\.?\s?m\b|\s*[-–]\s*\d{1,2}\.[0-5]\d\s?[ap]\.?\s?m\b)/gi, padded);
  const plain = colons.replace(/\bkl(?:okken|ockan)?\.?\s*\d{1,2}(?:\.\d\d)?(?:\s*[-–]\s*\d{1,2}\.\d\d)?/gi, (times) =>
    times.replace(/^\D+/, '').replace(/\./g, ':').replace(/^\d+$/, '$&:00'),
  );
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

function timeOf(hour: string, minute = '00', half?: string): string {
  const hours = half ? (Number(hour) % 12) + (/p/i.test(half) ? 12 : 0) : Number(hour);
  return hours > 23 || (half && Number(hour) > 12) ? '' : `${String(hours).padStart(2, '0')}:${minute}`;
}
