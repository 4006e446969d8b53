/**
 * Turns what a buyer says in plain words ("3 beds under 450k near Cedar Bend, no HOA") into a profile, shows that as chips
 * which can be taken off or rewritten, and picks the questions that are still worth asking. The buyer's page and the agent's
 * install share it.
 */
import {
  features,
  FILL,
  GROUPS,
  kinds as homeKinds,
  LANDMARKS,
  motivations,
  named,
  NEG,
  NOTPL,
  NUMWORDS,
  season,
  timelines,
  type Group,
} from './words.ts';

export { GROUPS, type Group } from './words.ts';

export interface AreaEntry {
  name: string;
  /** Whether it is a place that the agent serves, and not only read from free words. */
  known: boolean;
}
export interface BuyerProfile {
  priceMin: number | null;
  priceMax: number | null;
  bedsMin: number | null;
  bathsMin: number | null;
  sqftMin: number | null;
  sqftMax: number | null;
  lotMinAcres: number | null;
  areas: AreaEntry[];
  kinds: string[];
  mustHaves: string[];
  dealBreakers: string[];
  timeline: string | null;
  financing: string | null;
  preApproved: boolean | null;
  preApprovedAmount: number | null;
  motivation: string[];
  extras: string[];
}
type NumberField = 'priceMin' | 'priceMax' | 'bedsMin' | 'bathsMin' | 'sqftMin' | 'sqftMax' | 'lotMinAcres' | 'preApprovedAmount';
const numberFields: readonly NumberField[] = [
  'priceMin',
  'priceMax',
  'bedsMin',
  'bathsMin',
  'sqftMin',
  'sqftMax',
  'lotMinAcres',
  'preApprovedAmount',
];
const listFields = ['kinds', 'mustHaves', 'dealBreakers', 'motivation', 'extras'] as const;

export interface Options {
  /** The places that the agent serves. */
  areas?: readonly (string | { name: string })[];
  budgetSteps?: readonly number[];
  /** How many questions at most. */
  max?: number;
}

export function empty(): BuyerProfile {
  return {
    priceMin: null,
    priceMax: null,
    bedsMin: null,
    bathsMin: null,
    sqftMin: null,
    sqftMax: null,
    lotMinAcres: null,
    areas: [],
    kinds: [],
    mustHaves: [],
    dealBreakers: [],
    timeline: null,
    financing: null,
    preApproved: null,
    preApprovedAmount: null,
    motivation: [],
    extras: [],
  };
}

export function money(number: string, suffix: string = ''): number | null {
  const plain = number.replace(/[$,\s]/g, '');
  const value = Number(plain);
  if (!plain || Number.isNaN(value)) return null;
  const unit = suffix.toLowerCase();
  if (/^(?:k|thousand|grand)$/.test(unit)) return value * 1000;
  return /^(?:m|mil|million|mm)$/.test(unit) ? value * 1_000_000 : value;
}

export function fmtMoney(value: number | null | undefined): string {
  if (value === null || value === undefined || !Number.isFinite(value)) return '';
  const millions = value / 1_000_000;
  if (millions >= 1) return `$${millions >= 10 ? Math.round(millions) : Math.round(millions * 100) / 100}M`;
  return value >= 1000 ? `$${Math.round(value / 1000)}K` : `$${Math.round(value)}`;
}
const fmtNum = (value: number): string => Math.round(value).toLocaleString('en-US');
const fmtAcres = (value: number): string => `${value} ${value === 1 ? 'acre' : 'acres'}`;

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

function uniqPush(list: string[], item: string): void {
  if (!list.includes(item)) list.push(item);
}
export function addArea(areas: AreaEntry[], name: string, known: boolean): void {
  const same = areas.find((area) => area.name.toLowerCase() === name.toLowerCase());
  if (same) same.known ||= known;
  else areas.push({ name, known });
}
const areaNames = ({ areas = [] }: Options): string[] => areas.map((area) => (typeof area === 'string' ? area : area.name)).filter(Boolean);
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

export interface Chip {
  id: string;
  label: string;
  /** Shown as not certain. */
  soft?: true;
  /** Something that is not wanted. */
  neg?: true;
}
export interface ChipGroup {
  group: Group;
  items: Chip[];
}

const range = (low: number | null, high: number | null, write: (value: number) => string, unit = ''): string => {
  if (low !== null && high !== null) return `${write(low)}–${write(high)}${unit}`;
  return high === null ? `${write(low ?? 0)}+${unit}` : `Up to ${write(high)}${unit}`;
};

export function chips(profile: BuyerProfile): ChipGroup[] {
  const { priceMin, priceMax, bedsMin, bathsMin, sqftMin, sqftMax, lotMinAcres, preApproved, preApprovedAmount, financing, timeline } =
    profile;
  const listed = (field: 'kinds' | 'mustHaves' | 'dealBreakers' | 'motivation' | 'extras', more: Partial<Chip> = {}): Chip[] =>
    profile[field].map((label, at) => ({ id: `${field}:${at}`, label, ...more }));
  const one = (id: string, label: string | false | null): Chip[] => (label ? [{ id, label }] : []);
  const approved = preApproved
    ? `Pre-approved${preApprovedAmount ? ` for ${fmtMoney(preApprovedAmount)}` : ''}`
    : preApproved === false && !financing && 'Not pre-approved yet';
  const items: Record<Group, Chip[]> = {
    Where: profile.areas.map(({ name, known }, at) => ({ id: `areas:${at}`, label: name, ...(!known && { soft: true as const }) })),
    Budget: one('price', (priceMin !== null || priceMax !== null) && range(priceMin, priceMax, fmtMoney)),
    Size: [
      ...one('bedsMin', bedsMin !== null && `${bedsMin}+ ${bedsMin === 1 ? 'bed' : 'beds'}`),
      ...one('bathsMin', bathsMin !== null && `${bathsMin}+ ${bathsMin === 1 ? 'bath' : 'baths'}`),
      ...one('sqft', (sqftMin !== null || sqftMax !== null) && range(sqftMin, sqftMax, fmtNum, ' sq ft')),
      ...one('lotMinAcres', lotMinAcres !== null && `${fmtAcres(lotMinAcres)}+`),
    ],
    'Kind of home': listed('kinds'),
    'Must-haves': listed('mustHaves'),
    'Deal-breakers': listed('dealBreakers', { neg: true }),
    When: [...one('timeline', timeline), ...listed('motivation')],
    Money: [...one('preApproved', approved), ...one('financing', financing)],
    'Also mentioned': listed('extras', { soft: true }),
  };
  return GROUPS.map((group) => ({ group, items: items[group] }));
}

export function removeChip(profile: BuyerProfile, id: string): BuyerProfile {
  const [field = '', at] = id.split(':');
  const list = profile[field as keyof BuyerProfile];
  if (at !== undefined && Array.isArray(list)) list.splice(Number(at), 1);
  else if (field === 'price') Object.assign(profile, { priceMin: null, priceMax: null });
  else if (field === 'sqft') Object.assign(profile, { sqftMin: null, sqftMax: null });
  else if (field === 'preApproved') Object.assign(profile, { preApproved: null, preApprovedAmount: null });
  else if (Object.hasOwn(profile, field)) Object.assign(profile, { [field]: Array.isArray(list) ? [] : null });
  return profile;
}

const GROUP_FIELDS: Record<Group, readonly (keyof BuyerProfile)[]> = {
  Where: ['areas'],
  Budget: ['priceMin', 'priceMax'],
  Size: ['bedsMin', 'bathsMin', 'sqftMin', 'sqftMax', 'lotMinAcres'],
  'Kind of home': ['kinds'],
  'Must-haves': ['mustHaves'],
  'Deal-breakers': ['dealBreakers'],
  When: ['timeline', 'motivation'],
  Money: ['preApproved', 'preApprovedAmount', 'financing'],
  'Also mentioned': ['extras'],
};

/** What was typed into a group, read as that group suggests. */
function parseFor(group: Group, text: string, options: Options): BuyerProfile {
  if (group === 'Where') {
    const found = parse(`in ${text}`, options);
    return found.areas.length ? found : { ...empty(), areas: [{ name: titleCase(text), known: false }] };
  }
  if (group === 'Budget') {
    const isBare = /^\d/.test(text) && !/[km$]/i.test(text) && Number(text) < 10_000;
    return parse(`budget ${text}${isBare ? 'k' : ''}`, options);
  }
  if (group !== 'Deal-breakers') return parse(text, options);
  const found = parse(`no ${text}`, options);
  return { ...found, dealBreakers: found.dealBreakers.length ? found.dealBreakers : [cap(text)], mustHaves: [] };
}

/** Adds what a parse found in these fields; tells whether there was any. `keepsOwn` leaves single values that are set. */
function land(profile: BuyerProfile, found: BuyerProfile, fields: readonly (keyof BuyerProfile)[], keepsOwn = false): boolean {
  let isAny = false;
  for (const field of fields) {
    const value = found[field];
    if (value === null || (Array.isArray(value) && !value.length)) continue;
    isAny = true;
    if (field === 'areas') for (const { name, known } of found.areas) addArea(profile.areas, name, known);
    else if (Array.isArray(value)) for (const item of value as string[]) uniqPush(profile[field] as string[], item);
    else if (!keepsOwn || profile[field] === null) Object.assign(profile, { [field]: value });
  }
  return isAny;
}

export function applyEdit(profile: BuyerProfile, group: Group, typed: string, options: Options = {}, replaceId?: string): BuyerProfile {
  if (replaceId) removeChip(profile, replaceId);
  const text = typed.trim();
  if (!text) return profile;
  const found = parseFor(group, text, options);
  if (land(profile, found, GROUP_FIELDS[group])) return profile;
  const others = (Object.keys(found) as (keyof BuyerProfile)[]).filter((field) => field !== 'extras');
  if (land(profile, found, others, true)) return profile;
  const words = cap(text);
  if (group === 'When') profile.timeline = words;
  else uniqPush(profile[group === 'Kind of home' ? 'kinds' : group === 'Must-haves' ? 'mustHaves' : 'extras'], words);
  return profile;
}

export type AnswerKey = 'where' | 'budget' | 'rooms' | 'when' | 'money';
export interface Question {
  key: AnswerKey;
  ask: string;
  options: { v: string | number; label: string }[];
}
export const FOLLOW: { readonly [key in AnswerKey]: string } = {
  where: 'Where would you like to live?',
  budget: 'What would you like to spend?',
  rooms: 'How many bedrooms, at least?',
  when: 'When would you like to move?',
  money: 'How will you pay for it?',
};
const usualSteps = [300_000, 450_000, 600_000, 800_000];

function budgetOptions(steps: readonly number[]): Question['options'] {
  const [first = 0, last = 0] = [steps[0], steps.at(-1)];
  const between = steps.slice(1).map((high, at) => {
    const low = steps[at] ?? 0;
    return { v: `${low}-${high}`, label: `${fmtMoney(low)}–${fmtMoney(high).slice(1)}` };
  });
  return [
    { v: `0-${first}`, label: `Under ${fmtMoney(first)}` },
    ...between,
    { v: `${last}-`, label: `${fmtMoney(last)}+` },
    { v: 'unsure', label: 'Not sure yet' },
  ];
}

export function followUps(profile: BuyerProfile, options: Options = {}): Question[] {
  const { budgetSteps = usualSteps, max = 2 } = options;
  const choice = (label: string, v: string): { v: string; label: string } => ({ v, label });
  const all: [AnswerKey, boolean, () => Question['options']][] = [
    [
      'where',
      !profile.areas.length,
      () =>
        areaNames(options)
          .slice(0, 8)
          .map((name) => choice(name, name)),
    ],
    ['budget', profile.priceMin === null && profile.priceMax === null, () => budgetOptions(budgetSteps)],
    ['rooms', profile.bedsMin === null, () => [1, 2, 3, 4, 5].map((v) => ({ v, label: `${v}+` }))],
    [
      'when',
      !profile.timeline,
      () => [
        choice('As soon as I can', 'As soon as possible'),
        choice('1–3 months', 'Within 3 months'),
        choice('3–6 months', 'Within 6 months'),
        choice('6+ months', '6 months or more'),
        choice('Just looking', 'Just looking for now'),
      ],
    ],
    [
      'money',
      profile.preApproved === null && !profile.financing,
      () => [
        choice('I’m pre-approved', 'preapproved'),
        choice('Working on it', 'working'),
        choice('Paying cash', 'cash'),
        choice('I need a lender', 'lender'),
        choice('Not sure yet', 'unsure'),
      ],
    ],
  ];
  return all
    .filter(([, isOpen]) => isOpen)
    .slice(0, max)
    .map(([key, , choices]) => ({ key, ask: FOLLOW[key], options: choices() }));
}

const moneyAnswers: { readonly [answer: string]: Partial<BuyerProfile> } = {
  preapproved: { preApproved: true },
  working: { preApproved: false, financing: 'Getting pre-approved' },
  cash: { financing: 'Cash' },
  lender: { preApproved: false, financing: 'Needs a lender' },
};

export function applyAnswer(profile: BuyerProfile, key: string, answer: unknown, options: Options = {}): BuyerProfile {
  const text = String(answer ?? '').trim();
  if (key === 'where') {
    for (const one of [answer].flat()) if (String(one ?? '').trim()) applyEdit(profile, 'Where', String(one), options);
  } else if (key === 'budget' && text && text !== 'unsure') {
    const [, low, high] = /^(\d*)-(\d*)$/.exec(text) ?? [];
    if (low === undefined) return applyEdit(profile, 'Budget', text, options);
    Object.assign(profile, { priceMin: Number(low) || null, priceMax: high ? Number(high) : null });
  } else if (key === 'rooms' && Number(text) > 0) profile.bedsMin = Number(text);
  else if (key === 'when' && text) profile.timeline = text;
  else if (key === 'money' && Object.hasOwn(moneyAnswers, text)) Object.assign(profile, moneyAnswers[text]);
  return profile;
}

const mostItems = 40;
const isBlank = (value: unknown): boolean => value === null || value === undefined || value === '';

/** The one shape in which a profile travels and is kept; whatever else was sent is left out. */
export function clean(given: unknown): BuyerProfile {
  const from = Object(given) as Record<string, unknown>;
  const listAt = (field: string): unknown[] => (Array.isArray(from[field]) ? (from[field] as unknown[]).slice(0, mostItems) : []);
  const textOf = (value: unknown, most: number): string =>
    isBlank(value) || typeof value === 'object' ? '' : String(value).slice(0, most);
  const profile = empty();
  profile.areas = listAt('areas').flatMap((area) => {
    const name = textOf(typeof area === 'object' ? Object(area).name : area, 80);
    return name ? [{ name, known: Boolean(Object(area).known) }] : [];
  });
  for (const field of listFields) profile[field] = listAt(field).flatMap((item) => textOf(item, 160) || []);
  for (const field of ['timeline', 'financing'] as const) profile[field] = textOf(from[field], 80) || null;
  profile.preApproved = isBlank(from['preApproved']) ? null : from['preApproved'] !== false && from['preApproved'] !== 0;
  for (const field of numberFields) {
    const value = isBlank(from[field]) ? Number.NaN : Number(from[field]);
    profile[field] = Number.isFinite(value) && value >= 0 ? value : null;
  }
  return profile;
}
