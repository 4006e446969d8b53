import { rawLines } from '#core/shared/raw-lines.ts';
import type { Headings } from '#book/imports/shared/column-names.ts';

const place: Headings = [
  ['city', /^(?:property |situs )?(?:city|town)(?: name)?$/i],
  ['state', /^(?:property |situs )?state(?: or province)?$/i],
  ['zip', /^(?:property |situs )?(?:zip|postal)(?: ?code)?$/i],
];
const address = /^(?:(?:street|property|site|situs|full|home|unparsed) ?)?address(?: ?(?:line ?)?1| full)?$|^street$/i;

/** What a home is like, whether or not it is for sale. */
const home: Headings = [
  ...place,
  ['beds', /^(?:(?:total|#|no\.?|number) ?(?:of )?)?(?:bed(?:room)?s?|br|bd)(?: total)?$/i],
  ['baths', /^(?:(?:total|#|no\.?|number) ?(?:of )?)?(?:bath(?:room)?s?|ba)(?: total(?: (?:decimal|integer))?)?$/i],
  [
    'sqft',
    new RegExp(
      rawLines`
        ^(?:(?:total|living|building|bldg|finished|approx\.?|heated) )?(?:sq\.? ?/?f(?:ee)?t\.?|square f(?:ee|oo)t(?:age)?|sf)$|
        ^living area$
      `,
      'i',
    ),
  ],
  ['lotSize', /^lot(?: size)?(?: (?:area|acres|sq\.? ?ft))?$|^acre(?:s|age)$/i],
  ['yearBuilt', /^(?:year|yr)\.? ?(?:built|blt)$/i],
  ['propertyType', /^(?:property|home|prop)(?: sub)? ?type$|^type$/i],
  ['hoaFee', /^(?:hoa|association)(?: (?:fees?|dues))?$/i],
  ['annualTax', /^(?:(?:annual|property|yearly) )*tax(?:es)?(?: amount)?$/i],
];
/** What a list of listings says of the homes, whose own records hold it. */
export const passedOn: { readonly [type: string]: readonly string[] } = { on_market: home.map(([field]) => field) };

/** What listing services and assessors call the columns of their lists of homes. */
export const homeHeadings: { readonly [type: string]: Headings } = {
  property: [
    ['address', address],
    ...home,
    ['owner', /^owner(?: ?name)?(?: ?1)?$/i],
    ['lastSalePrice', /^(?:last )?(?:sold|sale|closed?) price$/i],
    ['lastSaleDate', /^(?:last )?(?:sold|sale|clos(?:ed?|ing)) date$/i],
  ],
  on_market: [
    // A listing is called by its address.
    ['name', address],
    ['mlsNumber', /^(?:mls|ml)(?: ?(?:#|no\.?|number|id))?$|^listing ?(?:id|number|#)$/i],
    ['listPrice', /^(?:(?:list(?:ing)?|asking|current) )?price$/i],
    ['originalPrice', /^original(?: list)? price$/i],
    ['soldPrice', /^(?:sold|sale|closed?) price$/i],
    ['listingStatus', /^(?:(?:listing|mls|standard) )?status$/i],
    ['daysOnMarket', /^c?dom$|^(?:cumulative )?days on (?:the )?market$/i],
    ['listDate', /^(?:list(?:ing)?(?: contract)?|on market) date$/i],
    ['closeDate', /^(?:clos(?:e|ing)|sold|sale) date$/i],
    ['listingAgent', /^(?:list(?:ing)? )?agent(?: (?:full )?name)?$/i],
    ['description', /^(?:public )?remarks$/i],
    ...home,
  ],
  // What an agent has closed, as brokerages and agents keep their lists of it.
  transaction: [
    ['name', address],
    ['side', /^(?:(?:our|my|transaction|deal) )?side(?: represented)?$|^represent(?:ed|ing|ation)$/i],
    ['transactionStatus', /^(?:(?:transaction|deal|contract|escrow) )?status$/i],
    ['salePrice', /^(?:(?:sold|sales?|clos(?:ed?|ing)|purchase|final|contract) )?price$/i],
    ['closingDate', /^(?:(?:actual )?clos(?:ed?|ing)|sold|sale|settlement|coe)(?: date)?$|^date (?:closed|sold)$|^close of escrow$/i],
    ['acceptedDate', /^(?:contract|acceptance|accepted|under contract|pending|ratified) date$/i],
    ['buyer', /^(?:buyer|purchaser)(?:s|\(s\))?(?: name)?s?$/i],
    ['seller', /^seller(?:s|\(s\))?(?: name)?s?$/i],
    ['commission', /^(?:(?:gross|total) )?commission(?: (?:income|amount))?$|^gci$/i],
  ],
};
