/** Whether a home has what somebody wished for in a few words of their own. */
import { kinds, NUMWORDS } from './find/words.ts';

const oneLevel = [
  'single-level',
  'single level',
  'one level',
  'one-level',
  'one story',
  'single story',
  'single-story',
  'one-story',
  'ranch',
];
const newKitchen = ['remodeled kitchen', 'updated kitchen', 'new kitchen', 'new kit', 'updtd kit', 'remod kit'];
/** Wishes, and the words by which a description tells that a home has it. */
const BN_SYN: { readonly [wish: string]: readonly string[] } = {
  yard: ['backyard', 'bkyd', 'bkyrd', 'garden', 'lawn', 'fenced'],
  garden: ['yard', 'raised beds', 'landscaped'],
  garage: ['gar', 'carport', 'covered parking'],
  'rv parking': ['rv pkg', 'rv pad', 'rv space', 'rv garage', 'boat parking'],
  parking: ['garage', 'carport', 'driveway', 'parking space'],
  workshop: ['shop', 'studio', 'outbuilding', 'detached garage'],
  office: ['den', 'study', 'home office', 'bonus room', 'flex room'],
  'ocean view': ['ocean vw', 'ocean vu', 'ocean vus', 'oceanview', 'oceanfront'],
  'mountain view': ['mtn view', 'mtn views', 'mtn vw', 'mtn vu', 'mtn vus', 'mt view'],
  view: ['views', 'vw', 'vws', 'vu', 'vus', 'overlooking', 'vista'],
  water: ['riverfront', 'lakefront', 'waterfront', 'oceanfront', 'river', 'lake', 'harbor'],
  waterfront: ['riverfront', 'lakefront', 'oceanfront', 'beachfront', 'bayfront', 'on the water', 'on the river', 'on the lake'],
  'fixer-upper': ['fixer', 'handyman special', 'needs work', 'needs tlc'],
  pool: ['swimming', 'swim spa'],
  fireplace: ['frplc', 'fplc', 'wood stove', 'gas stove insert', 'hearth'],
  'single level': oneLevel,
  'single story': oneLevel,
  'one level': oneLevel,
  'one story': oneLevel,
  'one floor': oneLevel,
  'move-in ready': ['turnkey', 'remodeled', 'renovated', 'updated throughout'],
  updated: ['remodeled', 'renovated', 'new kitchen', 'refreshed'],
  'new kitchen': newKitchen,
  'modern kitchen': newKitchen,
  'updated kitchen': newKitchen,
  'big kitchen': ['large kitchen', 'spacious kitchen', 'gourmet kitchen', "chef's kitchen", 'chefs kitchen', 'chef’s kitchen'],
  basement: ['bsmt', 'bsmnt', 'lower level', 'daylight basement'],
  hardwood: ['hardwoods', 'hdwd', 'hrdwd', 'wood floors'],
  deck: ['patio', 'balcony', 'terrace', 'porch'],
  patio: ['deck', 'terrace', 'courtyard'],
  acreage: ['acres', 'acre'],
  solar: ['photovoltaic', 'solar panels'],
  'a/c': ['a/c', 'ctrl air', 'ac', 'central air', 'air conditioning', 'heat pump', 'mini split'],
  stairs: ['two-story', 'two story', '2-story', '2 story', 'upstairs', 'split-level', 'split level'],
  'busy road': ['busy street', 'highway', 'freeway', 'main road'],
  'busy street': ['busy road', 'highway', 'freeway', 'main road'],
  'air conditioning': ['ctrl air', 'a/c', 'ac', 'central air', 'heat pump', 'mini split'],
  'central air': ['a/c', 'ac', 'air conditioning', 'heat pump'],
  walkable: ['walk to', 'walking distance', 'walk score', 'walkscore'],
  washer: ['w/d'],
  pets: ['fenced', 'dog run'],
  guest: ['adu', 'guest suite', 'in-law', 'mother-in-law'],
  elevator: ['lift'],
};

const idle = new Set(
  'a an and any are at be by for from has have home house i if in is it its large like lots more must my near nice no not of on one or our some that the their there to us want wants we with would'.split(
    ' ',
  ),
);
const word = /[\p{L}\p{N}]+/gu;

/** The words of a phrase that are worth looking for. */
export const _bnWords = (phrase: string): string[] =>
  [...new Set(phrase.toLowerCase().match(word) ?? [])].filter((one) => one.length > 1 && !idle.has(one));

const isLetter = (text: string, at: number): boolean => /[\p{L}\p{N}]/u.test(text.charAt(at));

/** Whether the word stands in a text as a whole word. */
export function _bnWordIn(sought: string, text: string): boolean {
  for (let at = text.indexOf(sought); sought && at >= 0; at = text.indexOf(sought, at + 1))
    if (!isLetter(text, at - 1) && !isLetter(text, at + sought.length)) return true;
  return false;
}

/** One of one, or more of many: `yard` is told by `yards`, and `stairs` by `stair`. */
const told = (sought: string, text: string): boolean =>
  text.includes(sought.length > 4 && sought.endsWith('s') ? sought.slice(0, -1) : sought) && toldWhole(sought, text);
const toldWhole = (sought: string, text: string): boolean =>
  _bnWordIn(sought, text) ||
  _bnWordIn(`${sought}s`, text) ||
  (sought.length > 4 && sought.endsWith('s') && _bnWordIn(sought.slice(0, -1), text));

/** Of "a 3-car garage" or "two car garage", for how many cars. */
const carsIn = (text: string): number[] =>
  Array.from(
    text.matchAll(/\b(\d|one|two|three|four|five|six)\+?(?:[ -]?car\b| garage\b)/g),
    ([, cars = '']) => NUMWORDS[cars] ?? Number(cars),
  );

/** What to look for, made once for each phrase: every home is asked for the same few. */
interface Plan {
  wish: string;
  /** Texts that tell it, and words that do. */
  texts: string[];
  synonyms: string[];
  words: string[];
  enough: number;
  /** It names a thing and says no more of it, as "small yard" does. */
  isPlain: boolean;
  /** For how many a garage has to be. */
  cars: number | undefined;
  /** It is a kind of home, which listing services call by other names: "Townhouse". */
  isKind: boolean;
}
const kindNames = new RegExp(`^(?:${kinds.map(([label, words]) => `${label}|${words.source}`).join('|')})$`, 'i');
const plans = new Map<string, Plan>();
const mostPlans = 2000;

function planOf(phrase: string): Plan {
  const known = plans.get(phrase);
  if (known) return known;
  const wish = phrase
    .toLowerCase()
    .trim()
    .replaceAll(/\b(?:(single)|one|1)[ -](?=level|storey|story|floor)/g, (_, single: string | undefined) => `${single ?? 'one'} `);
  // A garage is no place for a motor home.
  const isLarge = /\b(?:rv|boat|trailer)\b/.test(wish);
  // Nor is any view one of the ocean.
  const isCertain = /\b(?:ocean|sea|mountain|lake|river|water|city|valley|golf|bay|harbou?r) views?\b/.test(wish);
  // And a lake nearby makes no waterfront.
  const isFront = wish.includes('waterfront');
  const isOther = (key: string): boolean => (isLarge && key === 'parking') || (isCertain && key === 'view') || (isFront && key === 'water');
  const keys = Object.keys(BN_SYN).filter((key) => wish.includes(key) && !isOther(key));
  const all = keys.flatMap((key) => BN_SYN[key]!);
  const words = _bnWords(wish);
  // A single-family home of two stories has each of these words, and is none.
  const isOneLevel = /\b(?:one|single) (?:level|storey|story|floor)\b/.test(wish);
  const plan = {
    wish,
    texts: all.filter((one) => one.includes(' ')),
    synonyms: all.filter((one) => !one.includes(' ')),
    words,
    enough: isOneLevel ? Infinity : Math.max(1, Math.ceil(words.length * 0.6)),
    isPlain: words.every((one) => keys.some((key) => _bnWordIn(one, key) || _bnWordIn(one.replace(/s$/, ''), key))),
    cars: carsIn(wish)[0],
    isKind: kindNames.test(wish),
  };
  if (plans.size >= mostPlans) plans.clear();
  plans.set(phrase, plan);
  return plan;
}

/**
 * Whether a home’s text, in lower case, shows what was wished for; undefined for a phrase that names nothing to look for.
 * Where it is to rule a home out, any fenced yard is no "small yard".
 */
export function _bnPhraseHit(phrase: string, hay: string, isToRuleOut: boolean = false): boolean | undefined {
  const { wish, texts, synonyms, words, enough, isPlain, cars } = planOf(phrase);
  if (!wish) return undefined;
  if (cars) return carsIn(hay).some((has) => (isToRuleOut ? has === cars : has >= cars));
  if (wish.length >= 4 && hay.includes(wish)) return true;
  if ((isPlain || !isToRuleOut) && (texts.some((one) => hay.includes(one)) || synonyms.some((one) => told(one, hay)))) return true;
  if (!words.length) return undefined;
  return words.filter((one) => told(one, hay)).length >= enough;
}

const families: readonly (readonly string[])[] = [
  [
    'single family',
    'detached',
    'sfr',
    'sfh',
    'sfd',
    'ranch',
    'craftsman',
    'bungalow',
    'colonial',
    'split level',
    'cape',
    'cabin',
    'cottage',
    'farmhouse',
  ],
  ['condo', 'condominium', 'apartment', 'flat', 'loft', 'high rise', 'hi rise', 'mid rise', 'low rise'],
  ['co op', 'cooperative', 'stock cooperative'],
  ['townhouse', 'townhome', 'row house', 'attached'],
  ['multi family', 'duplex', 'triplex', 'fourplex', 'quadruplex', 'quadplex', 'multi', '2 4 unit', 'income'],
  ['land', 'lot', 'acreage', 'vacant'],
  ['manufactured', 'mobile', 'modular'],
  ['commercial', 'retail', 'office', 'industrial', 'mixed use'],
];
function plainType(type: string): string {
  const rest = type
    .toLowerCase()
    .replaceAll(/\b(?:residence|residential|homes?|houses?|property)\b/g, ' ')
    .replaceAll(/[^a-z\d]+/g, ' ')
    .trim();
  // "A house with a yard" is what one family lives in.
  const isHouse = /\bhouses?\b/i.test(type) && !families.some((family) => isOf(rest, family));
  return isHouse ? 'single family' : rest;
}
const isOf = (type: string, family: readonly string[]): boolean =>
  family.some((one) => ` ${type}`.includes(` ${one === 'row house' ? 'row' : one}`));
/** Whether it tells one kind of home from another, which "Home" and "Residential" do not. */
export const saysType = (type: string): boolean => plainType(type) !== '';

/** Whether a home of type `have` is what somebody means who wants a `want`. */
export function _bnTypeHit(want: string, have: string): boolean {
  const [wanted, home] = [plainType(want), plainType(have)];
  if (!wanted || !home) return false;
  if (wanted.includes(home) || home.includes(wanted)) return true;
  return families.some((family) => isOf(wanted, family) && isOf(home, family));
}

/** Whether a home of type `have` is of the kind that somebody ruled out. */
export const isRuledOutKind = (phrase: string, have: string): boolean => planOf(phrase).isKind && _bnTypeHit(phrase, have);
