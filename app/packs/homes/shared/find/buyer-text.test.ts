import { expect, test } from 'vitest';
import { applyAnswer, followUps } from './questions.ts';
import { applyEdit, chips, fmtMoney, removeChip } from './chips.ts';
import { clean, empty, type BuyerProfile } from './buyer-profile.ts';
import { parse } from './buyer-text.ts';
import { money, normalize } from './plain-text.ts';
import { features, kinds, timelines } from './words.ts';

const areas = ['Cedar Bend', 'Harlow'];
const shown = (profile: BuyerProfile): Record<string, string[]> =>
  Object.fromEntries(chips(profile).flatMap(({ group, items }) => (items.length ? [[group, items.map(({ label }) => label)]] : [])));

test.each([
  [
    '3 beds under 450k near Cedar Bend, no HOA, pre-approved',
    { Where: ['Cedar Bend'], Budget: ['Up to $450K'], Size: ['3+ beds'], 'Deal-breakers': ['HOA'], Money: ['Pre-approved'] },
  ],
  [
    'We want to live in Foster Hill with a big yard, two and a half baths, $400-500k. Moving by summer.',
    { Where: ['Foster Hill'], Budget: ['$400K–$500K'], Size: ['2.5+ baths'], 'Must-haves': ['Big yard'], When: ['By summer'] },
  ],
  [
    'Condo or townhouse, 1,800 sq ft, half an acre, budget 615000, paying cash, first home',
    {
      Budget: ['Up to $615K'],
      Size: ['1,800+ sq ft', '0.5 acres+'],
      'Kind of home': ['Townhouse', 'Condo'],
      When: ['First home'],
      Money: ['Cash'],
    },
  ],
  [
    'not in Harlow, nothing near a highway, 4 bedrooms in 2 months',
    { Size: ['4+ beds'], 'Deal-breakers': ['Near a highway'], When: ['Within 3 months'] },
  ],
  [
    'pre-approved for 520k, 3 car garage, up to $1.2m',
    { Budget: ['Up to $1.2M'], 'Must-haves': ['3-car garage'], Money: ['Pre-approved for $520K'] },
  ],
  ['A home by the river. We need to be in before September', { When: ['Before September'] }],
  ['in a good school district', { 'Must-haves': ['Good schools'] }],
  ['No HOA please. Harlow or Cedar Bend', { Where: ['Cedar Bend', 'Harlow'], 'Deal-breakers': ['HOA'] }],
  ['not in Harlow, Cedar Bend or Mill Lake, no condos or townhouses', { 'Deal-breakers': ['Townhouse', 'Condo'] }],
  ['We don’t need a garage or a pool, don’t want stairs', { 'Deal-breakers': ['Stairs'] }],
  [
    'In Oregon City, Seaside or Gearhart around $500,000, 3 or 4 bedrooms',
    { Where: ['Oregon City', 'Seaside', 'Gearhart'], Budget: ['Up to $500K'], Size: ['3+ beds'] },
  ],
  ['Near St. Louis, Missouri, not more than 2000 sq ft, 400k+', { Where: ['St Louis'], Budget: ['$400K+'], Size: ['Up to 2,000 sq ft'] }],
  ['97103 or 97138. We rent for $2,400 a month; call 503-555-0134', { Where: ['97103', '97138'] }],
  ['Can’t live without a garage, without an HOA', { 'Must-haves': ['Garage'], 'Deal-breakers': ['HOA'] }],
  ['A condo, pre-approved for 95000', { 'Kind of home': ['Condo'], Money: ['Pre-approved for $95K'] }],
  ['4 beds with a walk-in closet, in 6 weeks', { Size: ['4+ beds'], When: ['Within 3 months'] }],
  ['3 beds, 2 1/2 baths, on ½ acre', { Size: ['3+ beds', '2.5+ baths', '0.5 acres+'] }],
  [
    'We make $140,000 a year and have $80,000 for a down payment; monthly payment under $2,500, HOA fees under 300 a month. 3 beds',
    { Size: ['3+ beds'] },
  ],
  ['In the high 400s, 2-3 acres, no HOA', { Budget: ['$400K–$500K'], Size: ['2 acres+'], 'Deal-breakers': ['HOA'] }],
  ['3 beds, no HOA under 450', { Budget: ['Up to $450K'], Size: ['3+ beds'], 'Deal-breakers': ['HOA'] }],
  [
    'Our max is 475, away from the highway, near light rail and restaurants, by the end of the year',
    { Budget: ['Up to $475K'], 'Must-haves': ['Close to transit'], 'Deal-breakers': ['Near a highway'], When: ['By the end of the year'] },
  ],
  ['Looking to buy in Oct, near Mar Vista', { Where: ['Mar Vista'], When: ['In Oct'] }],
  [
    'A 3/2.5 w/ 2-car gar on 3/4 acre for half a million. Call me on 5/4',
    { Budget: ['Up to $500K'], Size: ['3+ beds', '2.5+ baths', '0.75 acres+'], 'Must-haves': ['2-car garage'] },
  ],
  ['We can move by Friday, 3/2; 2/3 of it in cash', { Money: ['Cash'] }],
  ['Budget: 400000 Beds: 3 Baths: 2 City: Harlow', { Where: ['Harlow'], Budget: ['Up to $400K'], Size: ['3+ beds', '2+ baths'] }],
  [
    '4+ bdrms under half a mil in 97103, 97138, low HOA ok, in 60 days',
    { Where: ['97103', '97138'], Budget: ['Up to $500K'], Size: ['4+ beds'], When: ['Within 3 months'] },
  ],
  [
    'Selling my 3 bedroom, 2 bath home in Harlow for 650k and want 4 beds in Cedar Bend, 800k max',
    { Where: ['Cedar Bend'], Budget: ['Up to $800K'], Size: ['4+ beds'] },
  ],
  [
    'Our current home is worth about 500k. Downsizing from a 5 bedroom in Harlow to between 1,500 and 2,000 sq ft, up to 450k',
    { Budget: ['Up to $450K'], Size: ['1,500–2,000 sq ft'], When: ['Downsizing'] },
  ],
  ['No more than 15 minutes from Cedar Bend, all on one floor', { Where: ['Cedar Bend'], 'Must-haves': ['Single level'] }],
  ['Bedrooms: 3+. Bathrooms: 2.', { Size: ['3+ beds', '2+ baths'] }],
  ['Beds 3, baths 2.5, price 450000', { Budget: ['Up to $450K'], Size: ['3+ beds', '2.5+ baths'] }],
  ['Pre approved for 525,000', { Money: ['Pre-approved for $525K'] }],
  ["We don't want to go over 400k, nothing bigger than 2,000 sq ft", { Budget: ['Up to $400K'], Size: ['Up to 2,000 sq ft'] }],
  ['Not more than 350,000 dollars. We want over 1500 sq ft', { Budget: ['Up to $350K'], Size: ['1,500+ sq ft'] }],
  [
    "I'm interested in buying a house in Corvallis or Albany in the next few months, can't do stairs, waiting on pre-approval",
    { Where: ['Corvallis', 'Albany'], 'Deal-breakers': ['Stairs'], When: ['Within 3 months'], Money: ['Getting pre-approved'] },
  ],
  [
    'A small house or condo near Coeur d’Alene, preapproved $450k',
    { Where: ["Coeur d'Alene"], 'Kind of home': ['Single family', 'Condo'], Money: ['Pre-approved for $450K'] },
  ],
  [
    'Our apartment lease is up in May. Downsize from our 4 bedroom to 2 bedrooms, 55+ is fine, one or more acres, up to 400k',
    { Budget: ['Up to $400K'], Size: ['2+ beds', '1 acre+'], When: ['In May', 'Downsizing', 'Lease ending'] },
  ],
  [
    'In Seaside before he retires, walking distance to coffee shops. We want to be in before the school year starts',
    { Where: ['Seaside'], When: ['Before the school year starts', 'Retiring'] },
  ],
  ['We live in Astoria now. $100k cash to put down. Location: Seaside', { Where: ['Seaside'] }],
  ['Relocating from Denver to Bend, near a coffee shop, stairs are ok', { Where: ['Bend'], When: ['New job'] }],
  [
    'No condos, townhomes or mobile homes. Not looking for a duplex',
    { 'Deal-breakers': ['Townhouse', 'Condo', 'Multi-family', 'Manufactured'] },
  ],
  ['House only, no condos/townhomes, 3b/2b', { Size: ['3+ beds', '2+ baths'], 'Deal-breakers': ['Townhouse', 'Condo'] }],
  [
    'Renting in Harlow. Moving from Denver by June 15, 2027, no more than 30 minutes from Salem',
    { Where: ['Salem'], When: ['By June 15, 2027'] },
  ],
  ['Need to sell our house first, it’s worth around 450. For my parents, who are 70 and 75, budget 375', { Budget: ['Up to $375K'] }],
  ['Zip codes 97103 and 97138, between 350k & 400k, we rent for $1,800-2,200/mo', { Where: ['97103', '97138'], Budget: ['$350K–$400K'] }],
  ['Our limit is 400k, we don’t want to see anything over 400. Not a fixer', { Budget: ['Up to $400K'], 'Deal-breakers': ['Fixer-upper'] }],
  ['We have outgrown our 2 bed condo in Harlow and want 4 beds in Cedar Bend', { Where: ['Cedar Bend'], Size: ['4+ beds'] }],
  ['Four eighty, five hundred tops. Three beds', { Budget: ['Up to $500K'], Size: ['3+ beds'] }],
  [
    'Between four fifty and five hundred and twenty-five thousand, twelve hundred sq ft',
    { Budget: ['$450K–$525K'], Size: ['1,200+ sq ft'] },
  ],
  ['In the low four hundreds, two fifty-foot lots. Call at two thirty pm', { Budget: ['$400K–$500K'] }],
  ['3 bdr 2 bth, no yard work, near coffee and shops', { Size: ['3+ beds', '2+ baths'] }],
  ['2,000 sq ft on a 10,000 sq ft lot', { Size: ['2,000+ sq ft', '0.23 acres+'] }],
  [
    '1st time buyer, interested in new construction with a big kitchen, a pool would be nice, ready now',
    {
      'Must-haves': ['Big kitchen'],
      When: ['As soon as possible', 'First home'],
      'Also mentioned': ['Pool would be nice'],
    },
  ],
])('%s', (words, read) => {
  expect(shown(parse(words, { areas }))).toEqual(read);
});

test('amounts and numbers are read and written as people do', () => {
  expect([1_500_000, 12_400_000, 999_999, 950, null].map(fmtMoney)).toEqual(['$1.5M', '$12M', '$1000K', '$950', '']);
  expect([money('380', 'k'), money('2.4', 'M'), money('$615,000'), money('some')]).toEqual([380_000, 2_400_000, 615_000, null]);
  expect(normalize('Two and a half baths, 1,800 sq ft, not too far from the lake')).toBe('2.5 baths, 1800 sq ft, close to the lake');
});

test('a chip is rewritten or taken off as it is shown', () => {
  const profile = parse('2 beds in Harlow, condo or townhouse', { areas });
  applyEdit(profile, 'Budget', '450');
  expect(profile.priceMax).toBe(450_000);
  applyEdit(profile, 'Where', 'the old mill', { areas }, 'areas:0');
  applyEdit(profile, 'Where', 'astoria, or, seaside', { areas });
  applyEdit(profile, 'Must-haves', '4 beds');
  applyEdit(profile, 'Deal-breakers', 'pink walls');
  applyEdit(profile, 'Deal-breakers', 'no garage');
  expect(shown(removeChip(profile, 'kinds:1'))).toEqual({
    Where: ['Old Mill', 'Astoria', 'Seaside'],
    Budget: ['Up to $450K'],
    Size: ['2+ beds'],
    'Kind of home': ['Townhouse'],
    'Must-haves': ['Garage'],
    'Deal-breakers': ['Pink walls'],
  });
});

test.each([
  ['Size', '3', '3+ beds'],
  ['Size', '1500-2000', '1,500–2,000 sq ft'],
  ['Budget', '1.5', 'Up to $1.5M'],
  ['Where', 'close to downtown', 'Downtown'],
  ['Where', 'San José', 'San José'],
  ['Where', 'Portland, Oregon 97202', 'Portland | 97202'],
] as const)('under %s, “%s” is read as %s', (group, typed, label) => {
  expect(shown(applyEdit(empty(), group, typed, { areas }))).toEqual({ [group]: label.split(' | ') });
});

test('only what is still open is asked, and each answer lands', () => {
  expect(followUps(empty(), { areas }).map(({ key }) => key)).toEqual(['where', 'budget']);
  const [, budget] = followUps(empty(), { areas });
  expect(budget?.options.map(({ v, label }) => [v, label]).slice(0, 2)).toEqual([
    ['0-300000', 'Under $300K'],
    ['300000-450000', '$300K–450K'],
  ]);
  const profile = empty();
  for (const [key, answer] of [
    ['where', 'Harlow'],
    ['budget', '800000-'],
    ['budget', 'unsure'],
    ['rooms', 3],
    ['money', 'working'],
  ] as const)
    applyAnswer(profile, key, answer, { areas });
  expect(profile).toMatchObject({ priceMin: 800_000, priceMax: null, bedsMin: 3, preApproved: false, financing: 'Getting pre-approved' });
  expect(followUps(profile, { max: 5 }).map(({ key }) => key)).toEqual(['when']);
});

test('what travels keeps its bounds and nothing else', () => {
  const given = {
    kinds: Array.from({ length: 50 }, (_, at) => `k${at}`),
    priceMin: -1,
    bedsMin: '3',
    areas: [{}, 'Harlow'],
    preApproved: 0,
    script: 'x',
  };
  const kept = clean(given);
  expect(kept).toMatchObject({ priceMin: null, bedsMin: 3, areas: [{ name: 'Harlow', known: false }], preApproved: false });
  expect(kept.kinds).toHaveLength(40);
  expect(kept).not.toHaveProperty('script');
});

test('a chip that is opened and left as it was stays the same', () => {
  const buyers: Partial<BuyerProfile>[] = [
    { priceMin: 800_000 },
    { priceMin: 400_000, priceMax: 1_250_000 },
    { sqftMin: 2000, bathsMin: 2.5, lotMinAcres: 0.5 },
    { preApproved: false, financing: 'Needs a lender' },
    { preApproved: true, preApprovedAmount: 520_000 },
    { timeline: 'Before September', areas: [{ name: 'Oregon City', known: false }] },
    ...timelines.map(([timeline]) => ({ timeline })),
    ...features.flatMap(([label]) => [{ mustHaves: [label] }, { dealBreakers: [label] }]),
    ...kinds.map(([label]) => ({ kinds: [label] })),
  ];
  for (const buyer of buyers) {
    const profile = { ...empty(), ...buyer };
    const before = shown(profile);
    for (const { group, items } of chips(profile)) for (const { id, label } of items) applyEdit(profile, group, label, { areas }, id);
    expect(shown(profile)).toEqual(before);
  }
});
