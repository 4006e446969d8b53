import { rawLines } from '#core/shared/raw-lines.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { text, type Fields } from '#book/records/shared/first-text.ts';
import { _toNumber, amountInWords } from '#book/records/shared/typed-number.ts';
import { stateName, US_STATES } from '#insight/maps/shared/us-states.ts';
import { homePrice } from './home-price.ts';

/** What a buyer looks for; zero and an empty list stand for no wish. */
export interface Criteria
  extends
    Record<'priceMin' | 'priceMax' | 'bedsMin' | 'bathsMin' | 'sqftMin', number>,
    Record<'areas' | 'types' | 'must' | 'breakers', string[]> {
  /** Who looks, as `contact:` and their id: what they sell is no home for them. */
  buyer?: string;
}

/** Also of "450K or best offer". */
export const BN_NUM = (value: unknown): number => readAmount(value) ?? amountInWords(String(value ?? '')) ?? _toNumber(value) ?? 0;
/** What people answer who have no wish. */
const noWish = new RegExp(
  rawLines`
    ^(?:(?:i[’']m|we[’']re|i am|we are)\s+)?(?:
      n/?a|no|none|nothing|any(?:thing|where)?|wherever|whatever|flexible|unsure|not sure|no preference|
      open(?: to (?:any\w*|all|ideas|suggestions))?|(?:it )?does(?:n[’']t| not) matter|do(?:n[’']t| not) (?:care|know|mind)
    )(?: (?:yet|really|special|is fine))?\W*$
  `,
  'i',
);
export const BN_LIST = (value: unknown): string[] =>
  (Array.isArray(value) ? value : text(value).split(/[,;\n]/)).map(text).filter((item) => item && !noWish.test(item));

const between = /\s+(?:or|and|but|then)\s+|\s*[/&]\s*|\s+[-–]\s+/i;
/** Of several named in one breath, as in "Cedar Bend or Mill Lake", each. */
const eachOf = (item: string): string[] => BN_LIST(item.split(between));

/** Of "no condos" the condos. */
export const ruledOut: RegExp = /^(?:no|not|any(?:thing|where)? (?:but|except)|except|other than|avoid)\s+(?:(?:an?|in|the)\s+)*(.+)$/i;

/** The kinds that somebody wants; of "no condos or townhouses", neither is. */
function kindsIn(item: string): string[] {
  const [, unwanted] = ruledOut.exec(item) ?? [];
  return unwanted ? eachOf(unwanted).map((kind) => `no ${kind}`) : eachOf(item);
}

const beforePlace = new RegExp(
  rawLines`
    ^(?!lake in the\b).*\b(?:
      in|near|around|close to|next to|
      (?:minutes?|mins?|miles?|mi|hours?|drive|side|part|outskirts|city|town|(?:north|south|east|west)\w*) (?:of|from)|within|
      inside|commut\w+(?: distance)? (?:to|of|from)
    )\s+(?=\S)
  `,
  'i',
);
const aboutPlace = new RegExp(
  rawLines`
    ^(?:
      (?:
        anywhere|somewhere|downtown|greater|the|also|even|either|ideally|mainly|maybe|mostly|perhaps|possibly|preferably|probably|
        rural|then|i|we|would|love|like|prefer|want
      )\s+
    )+(?=\S)
  `,
  'i',
);
const behindPlace = new RegExp(
  rawLines`
    (?<=\S)\s+(?:
      areas?|neighbou?rhoods?|(?:(?:elementary|middle|high) )?schools?(?: districts?)?|or nearby|nearby|metro|preferred|ideally|
      please|too|only|proper|city limits|for sure|(?:(?:our|my) )?(?:first|second|top) choice|as possible|\+ ?\d+ ?mi(?:les?)?|
      as well|if possible|(?:is|are|would be|works?)\b.*
    )\W*$
  `,
  'i',
);
const noPlace =
  /^(?:surrounding|nearby|neighbou?ring|close by|suburbs|outskirts|(?:good |great )?schools?$|(?:quiet|safe)$|town$|work$)\b/i;

/** The name in "near Cedar Bend OR" and in "we love the Cedar Bend area"; none in a state's letters. */
function placeName(area: string): string {
  const place = area
    .replaceAll(/\s*\([^)]*\)/g, '')
    .replace(/(?:^|\s+)([A-Z]{2})$/, (written, code: string) => (Object.hasOwn(US_STATES, code) ? '' : written))
    .replace(beforePlace, '')
    .replace(aboutPlace, '')
    .replace(behindPlace, '')
    .replace(behindPlace, '')
    .replace(/(?<=\S )co\.?$/i, 'County');
  return noPlace.test(place) ? '' : place;
}

/** A home is ruled out by "no garage" where it has none, and by "no HOA" where there is one. */
export const lacked: RegExp = new RegExp(
  rawLines`
    ^(?:no|without|lack of|lacking|not enough)\s+(?:an?\s+)?
    (
      .*\b(?:
        garage|carport|parking|driveway|(?:back)?yard|garden|basement|storage|closets?|laundry|dishwasher|air conditioning|a/c|ac|
        deck|patio|office|privacy|fence|fireplace|pets?|(?:natural )?light|space
      )\b.*
    )$
  `,
  'i',
);

/** "We don't want stairs (bad knees)" is against stairs. */
const against = new RegExp(
  rawLines`
    ^(?:(?:i|we)(?:[’']d)?\s+)?(?:really\s+|absolutely\s+)?
    (?:
      (?:do(?:n[’']t| not)|would(?:n[’']t| not)|ca(?:n[’']t|nnot)|wo(?:n[’']t))\s+(?:want|like|need|do|have|live|buy)|hate|
      dislike|avoid|anything|nothing
    )\s+(?:(?:with|on|near|an?|any|to|that|has|have|is|in|needs?(?= an?\b))\s+)*(?=\S)
  `,
  'i',
);
/** What rules a home out by itself, so that one of "an HOA or stairs" is enough. */
const sureBreaker = /\b(?:hoas?|stairs|pools?|highways?|freeways?|busy|fixer|carpet|septic|basements?|shared walls?|flood|two[- ]story)\b/i;
function breakersIn(item: string): string[] {
  const plain = item.replaceAll(/\s*\([^)]*\)/g, '').replace(against, '');
  const each = eachOf(plain);
  return each.length > 1 && each.every((one) => sureBreaker.test(one)) ? each : BN_LIST(plain);
}

/** A search's wants; a field's older name is read where its present one is empty. */
export function _bnCriteria(need: object | null): Criteria {
  const wishes = Object(need) as Fields;
  const number = (...fields: string[]): number => fields.map((field) => BN_NUM(wishes[field])).find(Boolean) ?? 0;
  const list = (...fields: string[]): string[] => fields.map((field) => BN_LIST(wishes[field])).find((items) => items.length) ?? [];
  const breakers = list('dealBreakers', 'dealBreaker').flatMap(breakersIn);
  const places = list('areas')
    .flatMap((item) => (ruledOut.test(item) ? [] : eachOf(item)))
    .map(placeName)
    .filter(Boolean);
  // Who moves to Oregon and names a town there wants the town. New York is one.
  const towns = places.filter((place) => !stateName(place) || /^new york$/i.test(place));
  return {
    priceMin: homePrice(wishes['priceMin'], 'least'),
    priceMax: homePrice(wishes['priceMax'], 'most') || homePrice(wishes['budget'], 'most'),
    bedsMin: number('bedsMin', 'beds'),
    bathsMin: number('bathsMin', 'baths'),
    sqftMin: number('sqftMin', 'sqft'),
    areas: towns.length ? towns : places,
    types: list('propertyTypes', 'propertyType').flatMap(kindsIn),
    must: [...list('mustHaves', 'mustHave'), ...breakers.flatMap((one) => lacked.exec(one)?.[1] ?? [])],
    breakers: breakers.filter((one) => !lacked.test(one)),
    ...(text(wishes['buyerRef']) && { buyer: text(wishes['buyerRef']) }),
  };
}
