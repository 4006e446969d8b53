/** Requests for homes on the market: "3 bed under 500k". */
import { rawLines } from '#core/shared/raw-lines.ts';
import { findAmounts } from './listing-filter.ts';
import { type Reader, wordsOf } from './speech.ts';

const homes = /\b(?:listings?|homes?|houses?|townhouses?|townhomes?|condos?|apartments?)\b|\d ?\+? ?(?:br|bd|bdrm|beds?|bedrooms?)\b/;
/** All that a search for homes is made of: a text with other words asks for something else. */
const ofHomes = new RegExp(rawLines`
  ^(?:
    [\d$.,+–-]+(?:k|m|mil|br|bd)?|beds?|br|bd|bdrm|bedrooms?|k|m|mil|million|listings?|homes?|houses?|townhouses?|townhomes?|
    condos?|apartments?|properties|sold|pending|active|expired|withdrawn|coming|soon|escrow|my|mine|all|the|show|me|see|find|
    any|on|market|that|are|is|with|and|or|a|for|sale|under|below|over|above|less|more|than|no|max|min|up|to|at|least|starting|
    between
  )$
`);

export const listings: Reader = (text, speech) => {
  if (/^(?:(?:show|see|open) )?(?:me )?(?:my |the |all )*listings?$/.test(text)) return { view: 'listings' };
  // Alone they are records; with a price they are for sale.
  const isPriced = /\bproperties\b/.test(text) && Object.keys(findAmounts(text).amounts).length > 0;
  if (!speech.listings || !(homes.test(text) || isPriced)) return undefined;
  const without = text.replace(/\b(?:in|near|around) +.*$/, '');
  return wordsOf(without).every((word) => ofHomes.test(word)) ? { view: 'listings' } : undefined;
};
