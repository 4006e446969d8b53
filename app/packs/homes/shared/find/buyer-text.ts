/** Reads what a buyer says in plain words: "3 beds under 450k near Cedar Bend, no HOA". */
import { features, FILL, kinds as homeKinds, LANDMARKS, motivations, named, NEG, NOTPL, NUMWORDS, season, timelines } from './words.ts';

import { addArea, empty, uniqPush, type BuyerProfile } from './buyer-profile.ts';

export interface Options {
  /** The places that the agent serves. */
  areas?: readonly (string | { name: string })[];
  budgetSteps?: readonly number[];
  /** How many questions at most. */
  max?: number;
}

export function money(number: string, suffix: string = ''): number | null {
  const plain = number.replace(/[$,\s]/g, '');
  const value = Number(plain);
  if (!plain || Number.isNaN(value)) return null;
  const unit = suffix.toLowerCase();
  if (/^(?:k|thousand|grand)$/.test(unit)) return value * 1000;
  return /^(?:m|mil|million|mm)$/.test(unit) ? value * 1_000_000 : value;
}

const numberWord = `(?:\\d+|${Object.keys(NUMWORDS).slice(0, 11).join('|')})`;

export function normalize(text: string): string {
  let plain = text.toLowerCase().replace(/[‘’ʼ]/g, "'").replace(/[“”]/g, '"').replace(/[–—]/g, '-').replaceAll('\u00A0', ' ');
  for (let turn = 0; turn < 3; turn += 1) plain = plain.replace(/(\d),(\d{3})(?!\d)/g, '$1$2');
  return plain
    .replace(new RegExp(`\\b(${numberWord}) and a half\\b`, 'g'), (_, whole: string) => String((NUMWORDS[whole] ?? Number(whole)) + 0.5))
    .replace(/\bhalf(?:\s+an?)?\s+acre/g, '0.5 acre')
    .replace(/\ba\s+quarter(?:\s+of)?(?:\s+an?)?\s+acre/g, '0.25 acre')
    .replace(/\b(?:an|one)\s+acre/g, '1 acre')
    .replace(/\b[a-z]+\b/g, (word) => (Object.hasOwn(NUMWORDS, word) ? String(NUMWORDS[word]) : word))
    .replace(/\bnot(?: too| that| very)? far from\b/g, 'close to')
    .replace(/\s+/g, ' ');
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
class Work {
  s: string;
  constructor(text: string) {
    this.s = text;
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

export const areaNames = ({ areas = [] }: Options): string[] =>
  areas.map((area) => (typeof area === 'string' ? area : area.name)).filter(Boolean);
const escaped = (text: string): string => text.replace(/[$()*+.?[\\\]^{|}]/g, '\\$&');

const suffixes = '(k|thousand|grand|m|mil|million|mm)?\\b';
const amount = `\\$? ?(\\d+(?:\\.\\d+)?) ?${suffixes}`;
const speaksOfMoney = /\$|\d ?(?:k|m|mil|million|thousand|grand)\b|\b(?:budget|price|spend|afford|under|below|up to|around|max(?:imum)?)\b/;
/** Numbers that count something else than money. */
const otherUnit =
  '(?! ?(?:\\+ ?)?(?:beds?|br|bd|bedrooms?|baths?|ba|bathrooms?|sq|square|sf|acres?|months?|weeks?|years?|car|stor|level|%))';

function readPrices(work: Work, profile: BuyerProfile): void {
  const hasCtx = speaksOfMoney.test(work.s);
  const priceOf = (number: string, suffix = '', hint = '', allowsBare = false): number | null => {
    let value = money(number, suffix || hint);
    if (value === null) return null;
    if (!suffix && !hint && value < 10_000) {
      if (hasCtx && value >= 50) value *= 1000;
      else if (allowsBare && value >= 100 && value < 1000) value *= 1000;
      else return null;
    }
    return value >= 10_000 && value <= 100_000_000 ? value : null;
  };
  const set = (field: 'priceMin' | 'priceMax', value: number | null): boolean => {
    if (value === null) return false;
    profile[field] = value;
    return true;
  };
  work.each(new RegExp(`\\bpre-?approved (?:for|up to|at) ${amount}${otherUnit}`, 'g'), ([, number = '', suffix]) => {
    const value = priceOf(number, suffix, '', true);
    if (value === null) return false;
    return Object.assign(profile, { preApproved: true, preApprovedAmount: value });
  });
  work.each(
    new RegExp(`(?:\\b(?:between|from) )?${amount} ?(?:-|to|and) ?${amount}${otherUnit}`, 'g'),
    ([, low = '', lowUnit, high = '', highUnit]) => {
      const [from, to] = [priceOf(low, lowUnit, highUnit, true), priceOf(high, highUnit, lowUnit, true)];
      return from !== null && to !== null && from < to && set('priceMin', from) && set('priceMax', to);
    },
  );
  const most =
    '(?:under|below|up to|max(?:imum)?(?: of)?|less than|no more than|not over|at most|budget(?: is| of| around)?|spend|afford|around|about|cap(?:ped)? at)';
  work.each(new RegExp(`\\b${most} ${amount}${otherUnit}`, 'g'), ([, number = '', suffix]) =>
    set('priceMax', priceOf(number, suffix, '', true)),
  );
  work.each(new RegExp(`\\b(?:over|above|at least|more than|from|starting at) ${amount}${otherUnit}`, 'g'), ([, number = '', suffix]) =>
    set('priceMin', priceOf(number, suffix, '', false)),
  );
  work.each(new RegExp(`(?<![\\w.])${amount}${otherUnit}`, 'g'), (match) => {
    const [whole, number = '', suffix] = match;
    if (profile.priceMax !== null || !(suffix || whole.includes('$') || Number(number) >= 10_000)) return false;
    return set('priceMax', priceOf(number, suffix));
  });
}

function readSizes(work: Work, profile: BuyerProfile): void {
  const least = (field: 'bedsMin' | 'bathsMin') => (match: RegExpExecArray) => {
    profile[field] ??= Number(match[1]);
  };
  work.each(/(\d+(?:\.\d+)?)(?: ?(?:\+|plus|or more))?(?: ?- ?\d+)?[ -]?(?:beds?|br|bd|bedrooms?)\b(?: or more)?/g, least('bedsMin'));
  work.each(
    /(\d+(?:\.\d+)?)(?: ?(?:\+|plus|or more))?(?: ?- ?\d+)?[ -]?(?:full )?(?:baths?|ba|bathrooms?)\b(?: or more)?/g,
    least('bathsMin'),
  );
  const feet = ' ?(?:sq\\.? ?f(?:ee)?t\\.?|square f(?:ee|oo)t|sqft|sf)';
  work.each(new RegExp(`(\\d{3,5}) ?(?:-|to) ?(\\d{3,5})${feet}`, 'g'), ([, low, high]) => {
    Object.assign(profile, { sqftMin: Number(low), sqftMax: Number(high) });
  });
  work.each(new RegExp(`(under |below |up to |less than |at most )?(\\d{3,5}) ?\\+?${feet}`, 'g'), ([, isMost, number]) => {
    profile[isMost ? 'sqftMax' : 'sqftMin'] = Number(number);
  });
  work.each(/(?:at least |over )?(\d+(?:\.\d+)?|\.\d+) ?\+? ?acres?(?: lot| or more)?/g, ([, number]) => {
    profile.lotMinAcres = Number(number);
  });
}

function readMoneyState(work: Work, profile: BuyerProfile): void {
  work.each(/\bnot (?:yet )?pre-?approved(?: yet)?\b/g, () => void (profile.preApproved = false));
  work.each(/\b(?:getting|working on (?:getting )?|need to get) pre-?approved\b/g, () => {
    Object.assign(profile, { preApproved: false, financing: 'Getting pre-approved' });
  });
  work.each(/\bpre-?approv(?:ed|al)\b/g, () => void (profile.preApproved ??= true));
  work.each(/\b(?:need|looking for) a lender\b/g, () => Object.assign(profile, { preApproved: false, financing: 'Needs a lender' }));
  work.each(/\b(?:(?:all |paying )?cash(?: buyers?| offer)?)\b/g, () => void (profile.financing ??= 'Cash'));
  work.each(/\b(va|fha|usda|conventional)(?: loan)?\b/g, ([, kind = '']) => {
    profile.financing ??= kind === 'conventional' ? 'Conventional' : kind.toUpperCase();
  });
}

/** What stands shortly before a thing tells whether it is wanted. */
const ruledOut = /(?:\b(?:no|not|without|avoid|don'?t want|hate|never|nothing)(?: an?| the| any| in| near| on| next to)*) $/;

function readTimes(work: Work, profile: BuyerProfile): void {
  for (const [label, words] of timelines) work.each(words, () => void (profile.timeline ??= label));
  work.each(season, ([whole]) => void (profile.timeline ??= cap(whole.replace(named, cap))));
}

function readLists(work: Work, profile: BuyerProfile): void {
  for (const [label, words] of motivations) work.each(words, () => uniqPush(profile.motivation, label));
  for (const [label, words] of homeKinds)
    work.each(words, (_, at) => uniqPush(ruledOut.test(work.s.slice(0, at)) ? profile.dealBreakers : profile.kinds, label));
  for (const [label, words] of features)
    work.each(words, (_, at) => uniqPush(ruledOut.test(work.s.slice(0, at)) ? profile.dealBreakers : profile.mustHaves, label));
}

const placeEnd = new Set('near by with close in on for to that which where or so if because since from at off of'.split(' '));
const placeSuffix = new Set('neighborhood neighbourhood area township twp county subdivision'.split(' '));
const placed =
  /\b(?:in|near|around|by|move to|moving to|live in|living in|close to|out by|over by)\s(?:the\s)?([a-z][a-z.'-]+(?:\s[a-z][a-z.'-]+){0,2})/g;

/** The words of a phrase that name the place, or nothing. */
function placeIn(captured: string): string {
  let words = captured.split(/\s/);
  const end = words.findIndex((word, at) => at > 0 && placeEnd.has(word));
  if (end > 0) words = words.slice(0, end);
  while (words.length && (FILL.has(words.at(-1)!) || (words.length > 1 && NOTPL.has(words.at(-1)!) && !placeSuffix.has(words.at(-1)!))))
    words.pop();
  const suffix = words.length > 1 && placeSuffix.has(words.at(-1)!) ? ` ${words.pop()}` : '';
  if (!words.length || words.some((word) => NOTPL.has(word)) || FILL.has(words[0]!)) return '';
  if (words.length === 1 && !suffix && LANDMARKS.has(words[0]!)) return '';
  return words.join(' ') + suffix;
}

function readKnownAreas(work: Work, profile: BuyerProfile, options: Options): void {
  for (const name of areaNames(options).toSorted((a, b) => b.length - a.length)) {
    work.each(new RegExp(`\\b${escaped(name.toLowerCase())}\\b`, 'g'), (_, at) => {
      if (NEG.test(work.s.slice(Math.max(0, at - 30), at))) return false;
      return addArea(profile.areas, name, true);
    });
  }
}

function readOtherAreas(work: Work, profile: BuyerProfile, typed: string): void {
  const lower = typed.toLowerCase();
  for (const [start, end] of clauseRanges(work.s)) {
    let from = start;
    for (;;) {
      placed.lastIndex = 0;
      const found = placed.exec(work.s.slice(from, end));
      if (!found) break;
      const [whole, captured = ''] = found;
      const at = from + found.index;
      const wordsAt = at + whole.length - captured.length;
      from = wordsAt;
      if (NEG.test(work.s.slice(Math.max(start, at - 30), at + 4))) continue;
      const phrase = placeIn(captured);
      if (!phrase) continue;
      const asTyped = lower.indexOf(phrase);
      const written = asTyped < 0 ? '' : typed.slice(asTyped, asTyped + phrase.length);
      addArea(profile.areas, /\p{Lu}/u.test(written) ? written : titleCase(phrase), false);
      work.mask(wordsAt, wordsAt + phrase.length);
    }
  }
}

export function parse(text: string, options: Options = {}): BuyerProfile {
  const profile = empty();
  const work = new Work(normalize(text));
  readSizes(work, profile);
  readPrices(work, profile);
  readMoneyState(work, profile);
  readKnownAreas(work, profile, options);
  // "In by September" names no place.
  readTimes(work, profile);
  readOtherAreas(work, profile, text);
  readLists(work, profile);
  return profile;
}
