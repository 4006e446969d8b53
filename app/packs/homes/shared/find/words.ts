/** What a buyer's plain words mean: the lists that the reader of them goes by. */

import { rawLines } from '#core/shared/raw-lines.ts';

export const NUMWORDS: { readonly [word: string]: number } = {
  zero: 0,
  one: 1,
  two: 2,
  three: 3,
  four: 4,
  five: 5,
  six: 6,
  seven: 7,
  eight: 8,
  nine: 9,
  ten: 10,
  eleven: 11,
  twelve: 12,
};

/** Before a place, these say that it is not wanted. */
export const NEG: RegExp = /\b(?:not|no|don'?t|never|avoid|away from|without|hate|outside|any(?:where|thing) but|except|other than)\b/;
const set = (words: string): ReadonlySet<string> => new Set(words.split(' '));
/** They end a phrase that named a place, without being part of it. */
export const FILL: ReadonlySet<string> = set(
  'please now soon asap ideally preferably maybe if possible and or but with for the a an area-wise too also somewhere anywhere really very just first max maximum tops',
);
/** What stands after "in" or "near" and is no place. */
export const NOTPL: ReadonlySet<string> = set(
  'before after until when while the my our a an good great nice safe quiet cash month months week weeks year years january february march april may june july august september october november december school schools work mind general budget range case order fact love need house home homes place area neighborhood construction law laws laundry unit ground condition shape time no now water shopping stores store transit train highway freeway downtown-ish family kids person process total all least most ready closet closets pantry shower back front owner then addition need between person writing return question advance foreclosure rail stops hiking next few their your monday tuesday wednesday thursday friday saturday sunday today tomorrow tonight weekend noon progress buying purchasing finding getting having owning renting building viewing touring seeing looking moving living selling learning something anything homes houses places properties one this that these those it hwy route interstate i- us-',
);
/** Alone they name no place, as they do in "Mill Lake". */
export const LANDMARKS: ReadonlySet<string> = set(
  'land new river lake beach ocean sea coast bay woods forest hills foothills mountains hospital university college airport church library bus coffee city town country park parks spring summer fall autumn winter suburbs amenities shops restaurants cafes dining trails daycare elementary middle high low mid end beginning light myself ourselves',
);

const otherKind = '(?:condos?|condominiums?|townhouses?|townhomes?|duplex(?:es)?|apartments?)';
/** Kinds of home, each with the words for it. */
export const kinds: readonly [label: string, words: RegExp][] = [
  // Every home is called a house, but in "a house or condo" it is a kind.
  [
    'Single family',
    new RegExp(
      `\\bhouses?(?=(?:,| or| and| ?/) ?(?:an? )?${otherKind}\\b)|(?<=\\b${otherKind}(?:,|,? or| and| ?/) ?(?:an? )?)houses?\\b`,
      'g',
    ),
  ],
  ['Townhouse', /\b(?:townhouses?|townhomes?|row ?houses?)\b/g],
  ['Condo', /\b(?:condos?|condominiums?|apartments?|flats?|lofts?)\b/g],
  ['Multi-family', /\b(?:multi-?family|duplex(?:es)?|triplex(?:es)?|fourplex(?:es)?)\b/g],
  ['Manufactured', /\b(?:manufactured|mobile) homes?\b/g],
  ['Land', /\b(?:vacant land|raw land|building lot|land to build on)\b/g],
  ['Farm', /\b(?:farms?|ranch land|horse property)\b/g],
  ['Single family', /\b(?:single[- ]family(?: homes?)?|detached(?: homes?| houses?)?|stand-?alone(?: homes?| houses?)?)\b/g],
];

/** Things that a home has; each may be wanted or ruled out. */
export const features: readonly [label: string, words: RegExp][] = [
  ['HOA', /\bh\.?o\.?a\.?s?\b|\bhomeowners'? association\b/g],
  ['Near a highway', /\b(?:near |next to |by |on )?(?:a |the )?(?:highways?|freeways?|busy (?:road|street)s?|main roads?)\b/g],
  ['Fixer-upper', /\bfixers?(?:(?:-| )?uppers?)?\b|\bneeds work\b|\bprojects?\b/g],
  ['Shared walls', /\bshared walls?\b/g],
  ['Stairs', /\bstairs\b/g],
  ['Single level', /\b(?:single|one|1)[- ](?:level|story|storey|floor(?! ?plan))\b|\brambler\b/g],
  ['Fenced yard', /\bfenced(?:[- ]in)?(?: back)?(?: ?yard)?\b/g],
  ['Big yard', /\b(?:big|large|huge|good[- ]sized) (?:back ?)?yard\b/g],
  ['Yard', /\b(?:back ?)?yard\b(?! ?(?:work|maintenance))|\bgarden\b/g],
  ['3-car garage', /\b3[- ]?car\b(?: gar(?:age)?\b)?/g],
  ['2-car garage', /\b2[- ]?car\b(?: gar(?:age)?\b)?/g],
  ['Garage', /\b(?:\d(?:[- ]car)? )?garage\b|\b\d[- ]?car\b(?: gar\b)?/g],
  ['Workshop', /(?<!\b(?:barber|book|coffee|gift|repair) )\b(?:work)?shop\b/g],
  ['Home office', /\b(?:home )?office\b|\bden\b|\bstudy\b/g],
  ['Pool', /\b(?:swimming )?pool\b/g],
  ['Fireplace', /\bfireplace\b|\bwood stove\b/g],
  ['Finished basement', /\bfinished basement\b/g],
  ['Basement', /\bbasement\b/g],
  ['Deck or patio', /\bdeck\b|\bpatio\b|\bporch\b|\bbalcony\b/g],
  ['View', /\bviews?\b/g],
  ['Waterfront', /\bwater ?front\b|\bon the (?:water|lake|river)\b/g],
  ['New kitchen', /\b(?:new|updated|modern|remodeled) kitchen\b/g],
  ['Big kitchen', /\b(?:big|chef'?s|huge|large|spacious) kitchen\b/g],
  ['Move-in ready', /\bmove[- ]in ready\b|\bturn ?key\b/g],
  ['Open floor plan', /\bopen (?:floor ?plan|concept|kitchen|layout)\b/g],
  ['Good schools', /\b(?:good|great|top|best) schools?\b|\bschool district\b/g],
  ['Quiet street', /\bquiet (?:street|neighbou?rhood|area|road)\b/g],
  ['Walkable', /\bwalkable\b|\bwalk to (?:shops|school|work|downtown)\b/g],
  ['Close to transit', /\b(?:close to |near )?(?:transit|light rail|the train|a train|bus line)\b/g],
  ['Air conditioning', /\bair[- ]con(?:ditioning)?\b|\ba\/c\b|\bcentral air\b/g],
  ['Solar', /\bsolar(?: panels)?\b/g],
  ['Guest suite', /\b(?:guest|mother-in-law|in-law) (?:suite|house|unit|apartment)\b|\badu\b/g],
  ['RV parking', /\brv parking\b|\bboat parking\b/g],
  ['Pets welcome', /(?<!\bno )\b(?:dogs?|cats?|pets?)(?: friendly)?\b/g],
];

export const motivations: readonly [label: string, words: RegExp][] = [
  ['First home', /\b(?:first|1st)(?:[- ]time)? (?:home|house|buyers?|place)\b/g],
  ['Growing family', /\b(?:growing family|family is growing|baby|expecting|more room for (?:the )?kids)\b/g],
  ['New job', /\b(?:new job|relocat\w+|transferr?ed|moving for work)\b/g],
  ['Downsizing', /\bdownsiz\w+\b|\bempty[- ]nest\w*\b/g],
  ['Retiring', /\bretir\w+\b/g],
  ['Lease ending', /\blease (?:is |ends?|is ending|is up|runs out)[\w ]*\b/g],
  ['Investment', /\binvest(?:ment|ing)?\b|\brental property\b/g],
  ['Closer to family', /\b(?:closer?|near) to (?:my |our )?(?:family|parents|grandkids|grandchildren|kids)\b/g],
];

export const timelines: readonly [label: string, words: RegExp][] = [
  ['Just looking for now', /\bjust (?:looking|browsing|curious)(?: for now| around)?\b|\bno (?:rush|hurry)\b/g],
  [
    'As soon as possible',
    /\basap\b|\bready (?:to (?:buy|move) )?now\b|\bas soon as (?:possible|we can|i can)\b|\bright away\b|\bimmediately\b/g,
  ],
  [
    'Within 6 months',
    new RegExp(
      rawLines`
        \b(?:within |in (?:about )?)?(?:4|5) months\b|\b3 ?- ?6 months\b|
        \b(?:within|in|in about|less than|under|next) (?:the next )?6 months\b
      `,
      'g',
    ),
  ],
  ['6 months or more', /\bnext year\b|\b(?:in )?(?:a|1) year\b|\b(?:6|7|8|9|10|11|12)(?:\+| or more| plus)? months\b/g],
  [
    'Within 3 months',
    new RegExp(
      rawLines`
        \b(?:within |in (?:about )?)?(?:1|2|3) months?\b|\b(?:couple|few)(?: of)? (?:weeks|months)\b|\bnext month\b|
        \b(?:within|in|in about) (?:the next )?(?:\d+ ?(?:-|to) ?)?(?:\d+ weeks|[1-9]\d days)\b
      `,
      'g',
    ),
  ],
];
const months = rawLines`
  january|february|march|april|may|june|july|august|september|october|november|december|christmas|thanksgiving|easter|
  (?:labor|memorial) day|jan|feb|mar(?! [a-z])|apr|jun|jul|aug|sept?|oct|nov|dec
`;
export const season: RegExp = new RegExp(
  rawLines`
    \b(?:(?:by|before|after|around|this|next|in) (?:the |coming |early |late |mid-?)?(?:end of |beginning of |next )?)
    (?:spring|summer|fall|autumn|winter|the holidays|school starts|(?:new )?school year(?: starts| begins)?|${months})\b(?: \d{1,2}(?:st|nd|rd|th)?\b)?(?:,? 20\d\d\b)?|
    \b(?:spring|summer|fall|autumn|winter|${months}) 20\d\d\b|
    \b(?:(?:by|before|after|around|at) )?(?:the )?end of (?:the |this )?(?:school )?(?:year|month)\b
  `,
  'g',
);
/** Of these, what is written with a capital. */
export const named: RegExp = new RegExp(`\\b(?:${months})\\b`);

export const GROUPS = [
  'Where',
  'Budget',
  'Size',
  'Kind of home',
  'Must-haves',
  'Deal-breakers',
  'When',
  'Money',
  'Also mentioned',
] as const;
export type Group = (typeof GROUPS)[number];
