/** Reads what a buyer says in plain words: "3 beds under 450k near Cedar Bend, no HOA". */
import { rawLines } from '#core/shared/raw-lines.ts';
import { stateName } from '#insight/maps/shared/us-states.ts';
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
      .replace(/\b(\d) hundred (?:k|thousand|grand)\b/g, '$100k')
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
class Work {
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

export const areaNames = ({ areas = [] }: Options): string[] =>
  areas.map((area) => (typeof area === 'string' ? area : area.name)).filter(Boolean);
const escaped = (text: string): string => text.replace(/[$()*+.?[\\\]^{|}]/g, '\\$&');

const suffixes = '(k|thousand|grand|m|mil|million|mm)?\\b';
const amount = `\\$? ?(\\d+(?:\\.\\d+)?) ?${suffixes}`;
const speaksOfMoney = /\$|\d ?(?:k|m|mil|million|thousand|grand)\b|\b(?:budget|price|spend|afford|under|below|up to|around|max(?:imum)?)\b/;
/** Numbers that count something else than money. */
const otherUnit =
  '(?! ?(?:\\+ ?)?(?:beds?|br|bd|bedrooms?|baths?|ba|bathrooms?|sq|square|sf|acres?|months?|weeks?|years?|car|stor|level|%))';

const sum = '\\$? ?\\b\\d+(?:\\.\\d+)?(?: ?(?:k|thousand|grand|m|mil|million))?\\b';
const smallSum = '\\$? ?\\b\\d{2,4}(?:\\.\\d+)?\\b(?! ?(?:k|thousand|grand|m|mil|million)\\b)';
const upTo = '(?: (?:is|are|of|at|around|about|under|below|up to|over|less than|(?:no|not) more than|at most|max(?:imum)?))+ ';
/** What somebody earns, pays each month or can put down is no price. */
const otherSums = [
  `${sum} (?:saved )?(?:in )?(?:cash )?(?:to put )?(?:for (?:an? |the |our |my )?|as (?:an? )?)?down(?: ?payment)?\\b`,
  `\\b(?:down ?payment|income|salary|(?:we|i) (?:make|earn)|(?<!down )payments?)(?:${upTo}| )${sum}`,
  `(?<!\\bno )\\b(?:hoa(?: fees?| dues)?|fees?|dues|tax(?:es)?)${upTo}${smallSum}`,
].map((pattern) => new RegExp(`${pattern}(?:(?: an?| per| each| every) (?:month|year)\\b| ?/ ?(?:mo|month|yr|year)\\b)?`, 'g'));

/** Up to where a thought ends, or says when; "3 beds, 2 baths" is one. */
const clause = rawLines`
  (?:[^,;!?.]|\.(?=\d)|,(?= ?\d+(?:\.\d)? ?ba))+?
  (?=
    [;!?]|,(?! ?\d+(?:\.\d)? ?ba)|\.(?!\d)|$| (?:and|then|but|so|to|into|before|while|when|after|until|because|budget|looking|i|i'm|we|we're|want|need)
    \b| (?:next|within)\b| (?:${season.source})
  )
`;
/** Whoever sells a home tells of it in the words in which others wish for one. */
const ownHome = [
  `\\b(?:sell(?:ing)?|sold|listing) (?:our|my) ${clause}`,
  `\\b(?:ours|mine|(?:our|my)(?: \\w+){1,2})(?: \\w+){0,3}? (?:worth|bring|sell|sold|appraised|listed|valued)\\b(?: \\w+){0,3}? ${sum}`,
  `(?<=\\b(?:(?:downsiz|upsiz|upgrad|mov|relocat)(?:e|ing)|coming) )from ${clause}`,
  `\\b(?:renting|(?:i|we)(?:'m|'re| am| are)?(?: (?:already|both|currently|now|still))? (?:live|living|rent)) (?:in|near|at)\\b${clause}`,
  `\\b(?:worth|owe)(?: (?:about|around|over|at least|maybe|roughly))? ${sum}`,
  `\\b(?:currently|presently) (?:living|live|renting|rent|own|in)\\b${clause}`,
  rawLines`
    \b(?:
      (?:our|my)(?: (?:\d[\w-]*|bed(?:room)?|cramped|current|little|old|present|rented|small|tiny))*|
      (?:rent(?:ing)?|outgrown|leaving) an?(?: [\w-]+){0,2}
    ) (?:apartment|condo|flat|rental|townhouse|townhome)\b
  ` + `(?: (?:in|near)\\b(?! (?:${season.source}))${clause})?`,
].map((pattern) => new RegExp(pattern, 'g'));

const beforePrice = new RegExp(rawLines`
  \b(?:budget|price|spend|afford|max(?:imum)?|under|below|up to|over|above|than|least|most|approved (?:for|at))
  (?: is| of| about| around)? $|\b(?:between|from) (?:\$? ?\d+ (?:and|to) )?$
`);

/** Numbers that look like prices: a phone, a rent, and a zip, which is a place. */
function readOtherNumbers(work: Work, profile: BuyerProfile, options: Options): void {
  for (const other of otherSums) work.each(other, () => undefined);
  // Homes for those of an age.
  work.each(/(?<![$\d])(?:55|62) ?(?:\+|plus\b|(?:and|or) (?:over|older|up)\b)(?! ?k)/g, () => undefined);
  work.each(/(?:\+?1[ .-]?)?(?:\(\d{3}\) ?|\b\d{3}[ .-])\d{3}[ .-]\d{4}\b/g, () => undefined);
  work.each(
    /\$? ?\b\d+(?:\.\d+)?k?(?: ?(?:-|to) ?\$? ?\d+)? ?(?:(?:an?|per|each|every) |\/ ?)(?:month|mo|week|year|yr)\b|\$? ?\b\d+ monthly\b/g,
    () => undefined,
  );
  work.each(/(?<!(?<!\b\d{5})[$\d.,-] ?)\b\d{5}\b(?! ?(?:-|to|k|thousand|grand|dollars)\b| ?- ?\d)/g, ([zip], at) => {
    if (beforePrice.test(work.s.slice(0, at))) return false;
    return addArea(profile.areas, zip, areaNames(options).includes(zip));
  });
}

const roundHundreds = new RegExp(
  rawLines`
    (\b(?:up to|under|below) )?(?:\bin )?(?:\bthe )?(?:\b(?:low|mid|high|upp)(?:er|dle)?[- ](?:to[- ](?:mid|high|upper)[- ])?)?
    \$? ?(?<![\d.])([1-9])00(?:k|000)?'?s\b
  `,
  'g',
);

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
  // "In the high 400s".
  work.each(roundHundreds, ([, isMost, hundreds]) => {
    if (!isMost) profile.priceMin ??= Number(hundreds) * 100_000;
    profile.priceMax = (Number(hundreds) + 1) * 100_000;
  });
  work.each(new RegExp(`\\bpre[- ]?approved (?:(?:for|up to|at|to) )?${amount}${otherUnit}`, 'g'), ([, number = '', suffix]) => {
    const value = priceOf(number, suffix, '', true);
    if (value === null) return false;
    return Object.assign(profile, { preApproved: true, preApprovedAmount: value });
  });
  work.each(
    new RegExp(`(?:\\b(?:between|from) )?${amount} ?(?:-|to|and|&) ?${amount}${otherUnit}`, 'g'),
    ([whole, low = '', lowUnit, high = '', highUnit]) => {
      // "My parents are 70 and 75."
      if (/\d and /.test(whole) && !/between|from|\$/.test(whole) && !lowUnit && !highUnit) return false;
      const [from, to] = [priceOf(low, lowUnit, highUnit, true), priceOf(high, highUnit, lowUnit, true)];
      return from !== null && to !== null && from < to && set('priceMin', from) && set('priceMax', to);
    },
  );
  work.each(new RegExp(`(?<![\\w.])${amount}${otherUnit} ?(?:\\+|(?:or|and) (?:more|up|above)\\b)`, 'g'), ([, number = '', suffix]) =>
    set('priceMin', priceOf(number, suffix)),
  );
  const most =
    '(?:under|below|up to|max(?:imum)?(?: of| is)?|less than|no more than|not over|at most|budget(?: is| of| around)?|spend|afford|around|about|cap(?:ped)? at)';
  work.each(new RegExp(`\\b${most} ${amount}${otherUnit}`, 'g'), ([, number = '', suffix]) =>
    set('priceMax', priceOf(number, suffix, '', true)),
  );
  work.each(new RegExp(`\\b(?:over|above|at least|more than|from|starting at) ${amount}${otherUnit}`, 'g'), ([, number = '', suffix]) =>
    set('priceMin', priceOf(number, suffix, '', false)),
  );
  work.each(
    new RegExp(
      `(?<![\\w.])${amount}${otherUnit}(?: ?(max(?:imum)?|tops|or (?:less|under))\\b| ?(\\+|(?:or|and) (?:more|up|above)\\b))?`,
      'g',
    ),
    (match) => {
      const [whole, number = '', suffix, isMost, isLeast] = match;
      const field = isLeast ? 'priceMin' : 'priceMax';
      if (profile[field] !== null || !(suffix || whole.includes('$') || isMost || Number(number) >= 10_000)) return false;
      return set(field, priceOf(number, suffix));
    },
  );
}

/** Beds and baths as agents write them, "3/2.5"; what has more of the second is a fraction, and other words stand before a day. */
const bedsAndBaths = new RegExp(
  rawLines`
    (?<![\d/.$]|\b(?:after|at|available|before|by|closing|dated?|from|is|lease|moving?|of|on|since|until) (?:\w+day,? )?)([1-9])/
    ([1-6](?:\.[05])?)(?![\d/]|\.\d| ?(?:stars?|acres?)\b)
  `,
  'g',
);

const squareFeetOfAcre = 43_560;

function readSizes(work: Work, profile: BuyerProfile): void {
  work.each(bedsAndBaths, ([, beds, baths]) => {
    if (Number(beds) < Math.floor(Number(baths))) return false;
    profile.bedsMin ??= Number(beds);
    profile.bathsMin ??= Number(baths);
    return undefined;
  });
  const least = (field: 'bedsMin' | 'bathsMin') => (match: RegExpExecArray) => {
    profile[field] ??= Number(match[1]);
  };
  work.each(
    /(\d+(?:\.\d+)?)(?: ?(?:\+|plus|or more))?(?: ?(?:-|to|or) ?\d+)?[ -]?(?:beds?|br|bd|bedrooms?)\b(?: or more)?/g,
    least('bedsMin'),
  );
  work.each(
    /(\d+(?:\.\d+)?)(?: ?(?:\+|plus|or more))?(?: ?(?:-|to|or) ?\d+)?[ -]?(?:full )?(?:baths?|ba|bathrooms?)\b(?: or more)?/g,
    least('bathsMin'),
  );
  const feet = ' ?(?:sq\\.? ?f(?:ee)?t\\.?|square f(?:ee|oo)t|sqft|sf)';
  const lot = `(\\d{4,6}) ?\\+?${feet} lot\\b|\\blot(?: (?:is|least|minimum|at|of|over|size))* (\\d{4,6})${feet}`;
  work.each(new RegExp(lot, 'g'), ([, before, behind]) => {
    profile.lotMinAcres = Math.round((Number(before ?? behind) / squareFeetOfAcre) * 100) / 100;
  });
  work.each(new RegExp(`(\\d{3,5}) ?(?:-|to|and) ?(\\d{3,5})${feet}`, 'g'), ([, low, high]) => {
    Object.assign(profile, { sqftMin: Number(low), sqftMax: Number(high) });
  });
  const atMost = '((?:under|below|up to|(?<!\\bnot? )less than|at most|max(?:imum)?(?: of)?) )?';
  work.each(
    new RegExp(`${atMost}(\\d{3,5}) ?\\+?${feet}( (?:max(?:imum)?|tops|or (?:less|under|smaller))\\b)?`, 'g'),
    ([, isMost, number, isTop]) => {
      profile[isMost || isTop ? 'sqftMax' : 'sqftMin'] = Number(number);
    },
  );
  work.each(
    new RegExp(
      `${atMost}(?:at least |over )?(\\d+(?:\\.\\d+)?|\\.\\d+)(?: ?(?:-|to|or) ?\\d+(?:\\.\\d+)?)? ?(?:\\+|or more)? ?acres?(?: lot| or more)?`,
      'g',
    ),
    ([whole, isMost, number]) => {
      if (isMost) uniqPush(profile.extras, cap(whole));
      else profile.lotMinAcres = Number(number);
    },
  );
}

const underWay = new RegExp(
  rawLines`
    \b(?:getting|working on(?: getting)?|need(?: to get)?|waiting (?:on|for)|appl(?:ied|ying) for)(?: an?| my| our| the)? pre[- ]?
    approv(?:ed|al)\b|
    \bpre[- ]?approval (?:is )?(?:in progress|pending|in the works)\b
  `,
  'g',
);

function readMoneyState(work: Work, profile: BuyerProfile): void {
  work.each(/\b(?:not|\w+n't)(?: been| yet)* pre[- ]?approved(?: yet)?\b/g, () => void (profile.preApproved = false));
  work.each(underWay, () => {
    Object.assign(profile, { preApproved: false, financing: 'Getting pre-approved' });
  });
  work.each(/\bpre[- ]?approv(?:ed|al)\b/g, () => void (profile.preApproved ??= true));
  work.each(/\b(?:needs?|looking for) a lender\b/g, () => Object.assign(profile, { preApproved: false, financing: 'Needs a lender' }));
  // What they put down, or don't pay that way.
  work.each(
    /\bcash (?:(?:to put|for (?:an? |my |our |the )?) ?)?down\b|\b(?:not|\w+n't) (?:be )?pay(?:ing)? (?:all )?cash\b/g,
    () => undefined,
  );
  work.each(/\b(?:(?:all |paying )?cash(?: buyers?| offer)?)\b/g, () => void (profile.financing ??= 'Cash'));
  work.each(/\b(va|fha|usda|conventional)(?: loan)?\b/g, ([, kind = '']) => {
    profile.financing ??= kind === 'conventional' ? 'Conventional' : kind.toUpperCase();
  });
}

const small = '(?: an?| the| any| in| near| on| next to| interested| looking| for)*';
/** In "no stairs or shared walls", what rules out the one rules out the other. */
const before = (words: string): RegExp => new RegExp(`\\b(?:${words})${small}(?: [\\w'/-]+(?: [\\w'/-]+){0,2} (?:or|nor)${small})* $`);
/** What stands shortly before a thing tells whether it is wanted. */
const ruledOut = before(
  rawLines`
    no(?! (?:more|less|need)\b)|not(?! (?:sure|only|just|too|more|less)\b)|
    (?<!\b(?:can'?t|cannot|can not|won'?t|not|no|nothing|never)(?: \w+){0,3} )without|avoid|(?:don'?t|do not) (?:want|like)|hate|
    never|nothing|anything but|instead of|rather than|except|(?:can'?t|cannot|can not) (?:do|have|handle|manage|climb|deal with)|(?:away|far) from
  `,
);
const unneeded = before("(?:don'?t|do not|doesn'?t) (?:really )?(?:need|care about|mind)|no need for");
const drawbacks: ReadonlySet<string> = new Set(['HOA', 'Near a highway', 'Shared walls', 'Stairs']);
const isOptional = /^ (?:is |are )?(?:optional|not (?:needed|necessary|required|important|a must))\b/;
const wouldBeNice = /^(?: (?:is |are |would be |'d be )?(?:an? (?:\w+ )?(?:plus|bonus)|nice|ideal|preferred)|,? but not)\b/;

const kindBefore = new RegExp(`(?:${homeKinds.map(([, words]) => words.source).join('|')})(?:,|,? (?:or|nor|and))(?: an?)? $`);
const endsInOr = /^[^ ,]+(?: [^ ,]+)?(?:, [^ ,]+(?: [^ ,]+)?)*,? (?:or|nor) /;
/** Of "no condos, townhouses or mobile homes", none is wanted. */
function isRuledOut(text: string, at: number): boolean {
  const ahead = text.slice(Math.max(0, at - 120), at);
  if (ruledOut.test(ahead)) return true;
  const former = kindBefore.exec(ahead);
  if (!former || (ahead.endsWith(', ') && !endsInOr.test(text.slice(at)))) return false;
  return isRuledOut(text, at - ahead.length + former.index);
}

function readTimes(work: Work, profile: BuyerProfile): void {
  for (const [label, words] of timelines) work.each(words, () => void (profile.timeline ??= label));
  work.each(season, ([whole]) => void (profile.timeline ??= cap(whole.replace(named, cap))));
}

function readLists(work: Work, profile: BuyerProfile): void {
  for (const [label, words] of motivations) work.each(words, () => uniqPush(profile.motivation, label));
  const read = (things: readonly (readonly [label: string, words: RegExp])[], wanted: string[]): void => {
    for (const [label, words] of things)
      work.each(words, ([whole], at) => {
        const [ahead, behind] = [work.whole.slice(Math.max(0, at - 120), at), work.whole.slice(at + whole.length)];
        if (unneeded.test(ahead) || isOptional.test(behind)) return;
        // Who can live with one doesn't ask for it.
        const isUnwanted = isRuledOut(work.whole, at);
        if (drawbacks.has(label) && !isUnwanted && work.whole.trim() !== whole) return;
        if (isUnwanted) uniqPush(profile.dealBreakers, label);
        else if (wouldBeNice.test(behind)) uniqPush(profile.extras, `${label} would be nice`);
        else uniqPush(wanted, label);
      });
  };
  read(homeKinds, profile.kinds);
  read(features, profile.mustHaves);
}

const placeEnd = new Set('near by with close in on for to that which where or so if because since from at off of'.split(' '));
const placeSuffix = new Set('neighborhood neighbourhood area township twp county subdivision'.split(' '));
const placed = new RegExp(
  rawLines`
    (?<![\w\-])(?:
      in|near|around|by|(?:mov(?:e|ing)|relocat(?:e|ing))\s+to|live in|living in|close to|out by|over by|
      (?:min(?:ute)?s?|mi(?:les?)?|hours?|drive|distance)\s(?:from|of|to)
    )\s(?:the\s)?
    (\p{Ll}[\p{Ll}.'\-]+(?:\s\p{Ll}[\p{Ll}.'\-]+){0,2})
  `,
  'gu',
);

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
  const name = words.join(' ') + suffix;
  return /^(?:city|town) (?:cent(?:er|re)|limits|hall)$/.test(name) ? '' : name;
}

/** "St. Helens" ends no sentence. */
const undotted = (text: string): string => text.replace(/\b(st|ft|mt|pt)\.(?= ?\p{L})/giu, '$1');

function readKnownAreas(work: Work, profile: BuyerProfile, options: Options): void {
  const names = areaNames(options).toSorted((a, b) => b.length - a.length);
  const patterns = names.map((name) => `\\b${escaped(undotted(name).toLowerCase())}\\b`);
  const others = new RegExp(`(?:${patterns.join('|')})(?:, (?:or |nor )?| or | nor | and )`, 'g');
  for (const [at, name] of names.entries())
    work.each(new RegExp(patterns[at]!, 'g'), (_, from) => {
      // "No stairs, in Harlow" is no word against Harlow; "not in Harlow, Cedar Bend or Mill Lake" is one against all three.
      const clause = work.whole
        .slice(0, from)
        .replace(others, '')
        .split(/[,.;!?\n]|(?<!\b(?:anywhere|anything)) but /)
        .at(-1)!;
      return !NEG.test(clause.slice(-30)) && addArea(profile.areas, name, true);
    });
}

const things = [...homeKinds, ...features, ...motivations].map(([, pattern]) => pattern.source).join('|');
const saysThing = new RegExp(things);
/** "Interested in condos" names no place, and "in Farm Valley" does. */
const isThing = new RegExp(`^(?:${things})$`);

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
      if (!phrase || isThing.test(phrase)) continue;
      const asTyped = lower.indexOf(phrase);
      const written = asTyped < 0 ? '' : typed.slice(asTyped, asTyped + phrase.length);
      addArea(profile.areas, /\p{Lu}/u.test(written) ? written : titleCase(phrase), false);
      work.mask(wordsAt, wordsAt + phrase.length);
    }
  }
}

/** The next name in "Astoria, Seaside or Gearhart"; a capital tells it from whatever else follows. */
const nextPlace = new RegExp(
  rawLines`
    ^(?:\s*[,/&]\s*(?:(?:or|and)\s+)?|\s+(?:or|and)\s+)(\p{Lu}\p{Ll}[\p{L}'-]*(?:\s\p{Lu}\p{Ll}[\p{L}'-]*){0,2})
    
    (?=\s*(?:$|[,.;!?\n/&])|\s+(?:or|and|but|with|for|under|around|near|between|up|areas?|in|by|this|next|within|before|on|if|so)\b)
  `,
  'u',
);

function readListedAreas(profile: BuyerProfile, typed: string): void {
  // Those that are found join the list, and are followed too.
  for (const { name } of profile.areas) {
    const at = typed.toLowerCase().indexOf(name.toLowerCase());
    const [, next] = (at >= 0 && nextPlace.exec(typed.slice(at + name.length))) || [];
    if (next && !stateName(next) && placeIn(next.toLowerCase()) === next.toLowerCase() && !saysThing.test(next.toLowerCase()))
      addArea(profile.areas, next, false);
  }
}

export function parse(given: string, options: Options = {}): BuyerProfile {
  const profile = empty();
  const text = undotted(given).replace(/[‘’ʼ]/g, "'");
  const work = new Work(normalize(text));
  for (const own of ownHome) work.each(own, () => undefined);
  readSizes(work, profile);
  readOtherNumbers(work, profile, options);
  readPrices(work, profile);
  readMoneyState(work, profile);
  readKnownAreas(work, profile, options);
  // "In by September" names no place.
  readTimes(work, profile);
  readOtherAreas(work, profile, text);
  readListedAreas(profile, text);
  readLists(work, profile);
  return profile;
}
