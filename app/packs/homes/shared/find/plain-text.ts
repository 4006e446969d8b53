/** A buyer's words, written alike for the rules that read them. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { NUMWORDS } from './words.ts';

export function money(number: string, suffix: string = ''): number | null {
  const plain = number.replace(/[$,\s]/g, '');
  const value = Number(plain);
  if (!plain || Number.isNaN(value)) return null;
  const unit = suffix.toLowerCase();
  if (/^(?:k|thousand|grand)$/.test(unit)) return value * 1000;
  return /^(?:m|mil|million|mm)$/.test(unit) ? value * 1_000_000 : value;
}

/** "We don't want to go over 400k" sets the most that they pay. */
const notOver = new RegExp(
  rawLines`
    \b(?:no|not|nothing|never|cannot|\w+n't|(?:ca|could|do|should|wo|would)nt)
    (?: (?:
        afford|anything|be|cost|expect|go|going|have|homes|houses|like|look|looking|much|pay|paying|plan|planning|price|priced|see|spend|
        spending|stretch|to|try|trying|want|wanting|way|willing|wish
      )
    )*
  ` + ' (?:over|above|beyond|past|exceed|(?:more|higher|bigger|larger|greater) than) (?=\\$? ?\\d)',
  'g',
);

const numberWord = `(?:\\d+|${Object.keys(NUMWORDS).slice(0, 11).join('|')})`;

const tens = ['twenty', 'thirty', 'forty', 'fifty', 'sixty', 'seventy', 'eighty', 'ninety'];
/** "Four eighty" and "four hundred and eighty-five", once the small numbers are digits; "2 thirty pm" is a time. */
const spokenHundreds = new RegExp(
  `\\b([1-9]) (?:hundred (?:and )?)?(${tens.join('|')})(?:[- ]([1-9])(?! (?:bed|bath|car)))?\\b(?!-| ?[ap]\\.?m\\b)`,
  'g',
);

export function normalize(text: string): string {
  let plain = text.toLowerCase().replace(/[‘’ʼ]/g, "'").replace(/[“”]/g, '"').replace(/[–—]/g, '-').replaceAll('\u00A0', ' ');
  for (let turn = 0; turn < 3; turn += 1) plain = plain.replace(/(\d),(\d{3})(?!\d)/g, '$1$2');
  return (
    plain
      .replace(/\b(\d{1,2})(?: ?½| 1\/2(?![\d/]))/g, '$1.5')
      .replace(/½|\b1\/2(?![\d/])/g, '0.5')
      .replace(new RegExp(`\\b(${numberWord}) and a half\\b`, 'g'), (_, whole: string) => String((NUMWORDS[whole] ?? Number(whole)) + 0.5))
      .replace(/\b(\d)\/(\d)(?= ?(?:of an )?acre)/g, (_, parts: string, whole: string) =>
        String(Number((Number(parts) / Number(whole)).toFixed(2))),
      )
      .replace(/\bhalf(?:\s+an?)?[\s-]+acre/g, '0.5 acre')
      .replace(/\b(?:a\s+)?quarter(?:\s+of)?(?:\s+an?)?[\s-]+acre/g, '0.25 acre')
      .replace(/\bhalf a mil(?:lion)?\b/g, '500k')
      .replace(/(?<=\b(?:under|below|over|than|up to|around|about|is|of|at) )a mil(?:lion)?\b/g, '1 million')
      .replace(/(\d ?[km]?)[ -]?ish\b/g, '$1')
      // As forms of other sites have it.
      .replace(/\b(bed(?:room)?s?|bath(?:room)?s?) ?: ?(\d{1,2}(?:\.\d)?)(?: ?- ?\d)?(?=\+?(?:[\s.,;]|$))/g, '$2 $1,')
      .replace(/(?<![\d+] ?)\b(bed(?:room)?s?|bath(?:room)?s?) (\d{1,2}(?:\.\d)?)(?=\+?(?:[\n.,;]|$))/g, '$2 $1')
      .replace(/\bbdrm?s?\b/g, 'beds')
      .replace(/\bbths?\b/g, 'baths')
      .replace(/\b(?:locations?|areas?|towns?|city|cities|neighbou?rhoods?) ?: ?/g, 'in ')
      .replace(/\bclose in to\b/g, 'close to')
      .replace(/(?<=[a-z]{3}) ?\/ ?(?=[a-z]{3})/g, ' or ')
      .replace(/\b(\d)b ?\/ ?(\d(?:\.5)?)b\b/g, '$1/$2')
      .replace(/\b(?:an|one)\s+acre/g, '1 acre')
      .replace(/\b[a-z]+\b/g, (word) => (Object.hasOwn(NUMWORDS, word) ? String(NUMWORDS[word]) : word))
      .replace(spokenHundreds, (_, hundreds: string, ten: string, one = '0') => `${hundreds}${tens.indexOf(ten) + 2}${one}`)
      .replace(/\b(\d{1,2}) hundred(s?)\b/g, '$100$2')
      .replace(/\bnot(?: too| that| very)? far from\b/g, 'close to')
      .replace(/\b(?:no|not) (?:more|further|farther) than (?=\d+ ?(?:min|mi\b|mile|hour))/g, 'within ')
      .replace(notOver, 'at most ')
      .replace(/\s+/g, ' ')
  );
}

export function clauseRanges(text: string, coarse: boolean = false): [start: number, end: number][] {
  const separators = coarse ? /[,.;!?\n]/g : /[,.;!?\n]|(?<=\s)(?:but|and|also|plus|with|then)(?=\s)/g;
  const ranges: [number, number][] = [];
  let start = 0;
  for (const found of text.matchAll(separators)) {
    if (found.index > start) ranges.push([start, found.index]);
    start = found.index + found[0].length;
  }
  if (start < text.length) ranges.push([start, text.length]);
  return ranges;
}

/** The text as it is read: what a rule has taken is blank for the rules after it. */
export class Work {
  s: string;
  readonly whole: string;
  constructor(text: string) {
    this.s = this.whole = text;
  }
  mask(from: number, to: number): void {
    this.s = this.s.slice(0, from) + ' '.repeat(to - from) + this.s.slice(to);
  }
  each(pattern: RegExp, take: (match: RegExpExecArray, at: number) => unknown): void {
    for (const match of this.s.matchAll(pattern)) {
      const [start, end] = [match.index, match.index + match[0].length];
      if (end === start || !this.s.slice(start, end).trim()) continue;
      if (take(match as RegExpExecArray, start) !== false) this.mask(start, end);
    }
  }
}

export const cap = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);
export const titleCase = (text: string): string =>
  text.replace(/(^|[\s-])(\p{L})/gu, (_, before: string, letter: string) => before + letter.toUpperCase());
