/** How large a buyer's home is to be. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { uniqPush, type BuyerProfile } from './buyer-profile.ts';
import { cap, type Work } from './plain-text.ts';

/** Beds and baths as agents write them, "3/2.5"; what has more of the second is a fraction, and other words stand before a day. */
const bedsAndBaths = new RegExp(
  rawLines`
    (?<![\d/.$]|\b(?:after|at|available|before|by|closing|dated?|from|is|lease|moving?|of|on|since|until) (?:\w+day,? )?)([1-9])/
    ([1-6](?:\.[05])?)(?![\d/]|\.\d| ?(?:stars?|acres?)\b)
  `,
  'g',
);

const squareFeetOfAcre = 43_560;

export function readSizes(work: Work, profile: BuyerProfile): void {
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
