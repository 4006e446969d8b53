/** What a buyer can pay, and how. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { addArea, areaNames, type BuyerProfile, type Options } from './buyer-profile.ts';
import { money, type Work } from './plain-text.ts';

const suffixes = '(k|thousand|grand|m|mil|million|mm)?\\b';
const amount = `\\$? ?(\\d+(?:\\.\\d+)?) ?${suffixes}`;
const speaksOfMoney =
  /\$|\d ?(?:k|m|mil|million|thousand|grand)\b|\b(?:budget|price|spend|afford|under|below|up to|around|max(?:imum)?|tops)\b/;
/** Numbers that count something else than money. */
const otherUnit =
  '(?! ?(?:\\+ ?)?(?:beds?|br|bd|bedrooms?|baths?|ba|bathrooms?|sq|square|sf|acres?|months?|weeks?|years?|car|stor|level|%))';

export const sum = '\\$? ?\\b\\d+(?:\\.\\d+)?(?: ?(?:k|thousand|grand|m|mil|million))?\\b';
const smallSum = '\\$? ?\\b\\d{2,4}(?:\\.\\d+)?\\b(?! ?(?:k|thousand|grand|m|mil|million)\\b)';
const upTo = '(?: (?:is|are|of|at|around|about|under|below|up to|over|less than|(?:no|not) more than|at most|max(?:imum)?))+ ';
/** What somebody earns, pays each month or can put down is no price. */
const otherSums = [
  `${sum} (?:saved )?(?:in )?(?:cash )?(?:to put )?(?:for (?:an? |the |our |my )?|as (?:an? )?)?down(?: ?payment)?\\b`,
  `\\b(?:down ?payment|income|salary|(?:we|i) (?:make|earn)|(?<!down )payments?)(?:${upTo}| )${sum}`,
  `(?<!\\bno )\\b(?:hoa(?: fees?| dues)?|fees?|dues|tax(?:es)?)${upTo}${smallSum}`,
].map((pattern) => new RegExp(`${pattern}(?:(?: an?| per| each| every) (?:month|year)\\b| ?/ ?(?:mo|month|yr|year)\\b)?`, 'g'));

const beforePrice = new RegExp(rawLines`
  \b(?:budget|price|spend|afford|max(?:imum)?|under|below|up to|over|above|than|least|most|approved (?:for|at))
  (?: is| of| about| around)? $|\b(?:between|from) (?:\$? ?\d+ (?:and|to) )?$
`);

/** Numbers that look like prices: a phone, a rent, and a zip, which is a place. */
export function readOtherNumbers(work: Work, profile: BuyerProfile, options: Options): void {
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

export function readPrices(work: Work, profile: BuyerProfile): void {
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

const underWay = new RegExp(
  rawLines`
    \b(?:getting|working on(?: getting)?|need(?: to get)?|waiting (?:on|for)|appl(?:ied|ying) for)(?: an?| my| our| the)? pre[- ]?
    approv(?:ed|al)\b|
    \bpre[- ]?approval (?:is )?(?:in progress|pending|in the works)\b
  `,
  'g',
);

export function readMoneyState(work: Work, profile: BuyerProfile): void {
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
