// The made-up team of the demonstration page. Days are counted from the present.
import type { StoredRead } from '../../shared/analysis.ts';

export interface DemoRep {
  key: string;
  name: string;
  email: string;
  title: string;
}
export const reps: readonly DemoRep[] = [
  { key: 'mara', name: 'Mara Quist', email: 'mara.quist@demo.example', title: 'Account executive' },
  { key: 'theo', name: 'Theo Lindqvist', email: 'theo.lindqvist@demo.example', title: 'Account executive' },
  { key: 'ines', name: 'Inês Duarte', email: 'ines.duarte@demo.example', title: 'Senior account executive' },
  { key: 'cal', name: 'Cal Okafor', email: 'cal.okafor@demo.example', title: 'Account executive' },
];

/** `closes` is null without a date and negative once it has passed; `touched` is how many days ago the last touch was. */
export interface OpenDeal {
  key: string;
  account: string;
  rep: string;
  name: string;
  stage: string;
  amount: number;
  closes: number | null;
  category: string;
  inStage: number;
  touched: number;
  industry: string;
}
const open = (
  key: string,
  account: string,
  rep: string,
  name: string,
  stage: string,
  amount: number,
  closes: number | null,
  category: string,
  inStage: number,
  touched: number,
  industry: string,
): OpenDeal => ({ key, account, rep, name, stage, amount, closes, category, inStage, touched, industry });
export const openDeals: readonly OpenDeal[] = [
  open('a01', 'Northgate Foods', 'mara', 'Cold chain monitoring', 'Customer Commit', 86_000, 9, 'Commit', 5, 1, 'Food'),
  open('a02', 'Tollan Freight', 'mara', 'Fleet sensors, first depot', 'Negotiation', 54_500, 21, 'Best case', 12, 3, 'Logistics'),
  open('a03', 'Bright Harbor Clinics', 'mara', 'Vaccine rooms', 'Proposal', 38_000, 44, 'Pipeline', 18, 6, 'Healthcare'),
  open('a04', 'Ostara Bakeries', 'mara', 'Oven and freezer alarms', 'Qualified', 22_400, null, '', 8, 2, 'Food'),
  open('a05', 'Kestrel Pharma', 'theo', 'Validated storage', 'Negotiation', 128_000, 16, 'Commit', 9, 0, 'Pharma'),
  open('a06', 'Redfern Wines', 'theo', 'Cellar monitoring', 'Proposal', 31_700, 33, 'Best case', 24, 8, 'Beverages'),
  open('a07', 'Lumen Labs', 'theo', 'Sample freezers', 'Qualified', 47_200, 58, '', 14, 5, 'Research'),
  open('a08', 'Harrow & Vale Hotels', 'ines', 'Kitchens, twelve sites', 'Customer Commit', 97_300, 6, 'Commit', 4, 1, 'Hospitality'),
  open('a09', 'Pelican Seafood', 'ines', 'Dock to truck', 'Negotiation', 73_900, 27, 'Best case', 11, 2, 'Food'),
  open('a10', 'Greenmantle Dairy', 'ines', 'Tank monitoring', 'Proposal', 64_100, 40, 'Pipeline', 22, 9, 'Food'),
  open('a11', 'Corvid Logistics', 'ines', 'Cross-dock pilot', 'Proposal', 58_800, -4, 'Best case', 36, 19, 'Logistics'),
  open('a12', 'Solway Blood Service', 'cal', 'Blood banks, north', 'Negotiation', 81_500, 18, 'Commit', 7, 1, 'Healthcare'),
  open('a13', 'Marlow Ice Cream', 'cal', 'Route freezers', 'Qualified', 19_600, null, '', 31, 23, 'Food'),
  open('a14', 'Fathom Aquariums', 'cal', 'Water and air', 'Prospecting', 26_300, 71, '', 6, 4, 'Leisure'),
];

export interface ClosedDeal {
  rep: string;
  name: string;
  account: string;
  won: boolean;
  amount: number;
  /** Days ago. */
  closed: number;
  reason: string;
  narrative: string;
  vs?: string;
  cycle: number;
  meetings: number;
  product: string;
}
const closed = (
  rep: string,
  name: string,
  account: string,
  won: boolean,
  amount: number,
  days: number,
  reason: string,
  narrative: string,
  cycle: number,
  meetings: number,
  vs = '',
): ClosedDeal => ({
  rep,
  name,
  account,
  won,
  amount,
  closed: days,
  reason,
  narrative,
  cycle,
  meetings,
  vs,
  product: won ? 'Monitoring, yearly' : 'Monitoring',
});
export const closedDeals: readonly ClosedDeal[] = [
  closed(
    'mara',
    'Chillers, two plants',
    'Abbot Meats',
    true,
    92_000,
    12,
    'Product fit',
    'Their auditor wanted one log for both plants, and ours was the only one that had it.',
    61,
    6,
  ),
  closed(
    'mara',
    'Truck sensors',
    'Swift & Dole',
    false,
    41_000,
    25,
    'Price',
    'They liked the pilot and took a cheaper logger without alarms.',
    74,
    4,
    'A logger without alarms',
  ),
  closed(
    'mara',
    'Pharmacy fridges',
    'Wellspring Pharmacy',
    true,
    68_500,
    58,
    'Relationship',
    'The head of quality had used it at her last company and asked for us by name.',
    39,
    5,
  ),
  closed('mara', 'Greenhouse air', 'Fernley Growers', true, 57_300, 121, 'Timing', 'A frost had cost them a crop the month before.', 28, 3),
  closed(
    'mara',
    'Museum cases',
    'Aldgate Museum',
    false,
    36_200,
    166,
    'Budget',
    'The funding for the new wing was put off by a year.',
    112,
    7,
  ),
  closed(
    'theo',
    'Stability chambers',
    'Orrery Biotech',
    true,
    141_000,
    19,
    'Product fit',
    'The validation papers were ready, which saved them a quarter.',
    88,
    9,
  ),
  closed(
    'theo',
    'Reagent stores',
    'Ashdown Diagnostics',
    true,
    76_800,
    70,
    'Competition',
    'The other offer could not read their old probes.',
    66,
    6,
    'An offer that needed new probes',
  ),
  closed(
    'theo',
    'Hospital kitchens',
    'St. Anselm Hospital',
    false,
    52_000,
    83,
    'No decision',
    'The board changed, and the project lost its owner.',
    140,
    8,
  ),
  closed('theo', 'Wine warehouse', 'Bellamy Vintners', true, 48_900, 152, 'Relationship', 'Their importer vouched for us.', 45, 4),
  closed(
    'theo',
    'Server rooms',
    'Tidewater Council',
    false,
    29_500,
    240,
    'Competition',
    'They stayed with the firm that runs their doors.',
    92,
    5,
    'Their building services',
  ),
  closed(
    'ines',
    'Hotel group, south',
    'Lanyon Hotels',
    true,
    118_400,
    8,
    'Engagement',
    'Eleven people came to the last meeting, and every question was answered that day.',
    70,
    11,
  ),
  closed('ines', 'Fish market', 'Porthleven Market', true, 63_700, 47, 'Timing', 'The inspection was four weeks away.', 22, 3),
  closed(
    'ines',
    'Dairy trucks',
    'Meadowlark Dairy',
    false,
    88_000,
    64,
    'Price',
    'The price for the whole fleet was more than they had planned for one year.',
    97,
    8,
  ),
  closed(
    'ines',
    'Bakery chain',
    'Three Mills',
    true,
    71_200,
    134,
    'Product fit',
    'One alarm list for forty shops was what they had asked everybody for.',
    58,
    7,
  ),
  closed(
    'ines',
    'Cold store',
    'Quayside Storage',
    true,
    95_600,
    210,
    'Relationship',
    'A customer of ours rents half of the building.',
    51,
    5,
  ),
  closed(
    'cal',
    'Plasma freezers',
    'Tarn Blood Centre',
    true,
    84_900,
    33,
    'Product fit',
    'The freezers they own already were supported.',
    64,
    6,
  ),
  closed('cal', 'Ice rinks', 'Polar Leisure', false, 27_400, 52, 'Budget', 'The budget went to the roof.', 48, 3),
  closed('cal', 'Ambulance bags', 'Riverside Ambulance', true, 39_800, 98, 'Timing', 'A new rule came into force in spring.', 31, 4),
  closed('cal', 'School kitchens', 'Calder Schools', false, 61_000, 187, 'No decision', 'They went quiet after the holidays.', 120, 5),
  closed(
    'cal',
    'Vet practices',
    'Paws & Claws Vets',
    true,
    33_600,
    300,
    'Price',
    'The smallest plan cost less than their paper logs.',
    26,
    2,
  ),
];

export interface DemoTalk {
  key: string;
  days: number;
  kind: 'call' | 'meeting';
  title: string;
  summary: string;
}
const talk = (key: string, days: number, kind: DemoTalk['kind'], title: string, summary: string): DemoTalk => ({
  key,
  days,
  kind,
  title,
  summary,
});
export const talks: readonly DemoTalk[] = [
  talk(
    'a01',
    1,
    'call',
    'Last questions on the order',
    'Legal has no more questions. The order comes once their director is back on Monday.',
  ),
  talk('a01', 8, 'meeting', 'Walk through the rollout', 'Both sites want the same week. They asked for one contact on our side.'),
  talk('a02', 3, 'meeting', 'Terms for the first depot', 'They accept two years if the second depot can join at the same terms.'),
  talk('a03', 6, 'call', 'Who signs', 'The clinic manager decides up to forty thousand, so this one needs nobody else.'),
  talk('a05', 0, 'call', 'Scope of the first order', 'They may cut analytics from the first order and add it in spring.'),
  talk(
    'a05',
    5,
    'meeting',
    'Validation with their quality team',
    'The papers are complete. Two tests are to be repeated with their own probes.',
  ),
  talk('a06', 8, 'call', 'After the tasting season', 'They want to start once the harvest is in.'),
  talk('a07', 5, 'meeting', 'First look at the lab', 'Nineteen freezers, three makers. They lost samples twice last year.'),
  talk('a08', 1, 'meeting', 'Signature and start', 'All twelve sites are agreed. The first one starts in two weeks.'),
  talk('a09', 2, 'call', 'Trucks in or out', 'They want the trucks in the first phase, if it keeps the date.'),
  talk('a10', 9, 'meeting', 'Tanks and the plant team', 'The plant team is for it. The finance lead wants to see the payback again.'),
  talk('a11', 19, 'call', 'Results of the pilot', 'The pilot did what it should. They said that they would come back with a date.'),
  talk('a12', 1, 'meeting', 'Contract for the north', 'Only the liability clause is open, and their counsel has our wording.'),
  talk('a13', 23, 'call', 'Routes for the summer', 'Nothing is decided before the routes are.'),
  talk('a14', 4, 'meeting', 'The new hall', 'They plan a hall for next year and want the sensors in the drawings.'),
];

export const qualification: readonly [label: string, value: string][] = [
  ['Pain', 'Goods were lost in the last year'],
  ['Metrics', 'One saved load pays for a year'],
  ['Decision process', 'Quality first, then finance'],
  ['Champion', 'The head of quality'],
  ['Decision maker', 'The plant director'],
  ['Competition', 'Paper logs'],
];

type Read = Pick<StoredRead, 'metric' | 'metricLabel' | 'headline' | 'evaluation' | 'keyAccounts' | 'highlights' | 'nextSteps'> & {
  rep: string;
};
export const reads: readonly Read[] = [
  {
    rep: '',
    metric: 'revenue',
    metricLabel: 'Revenue',
    headline: 'The quarter is within reach if two commits sign on time.',
    evaluation:
      'What is committed covers most of what is missing. Harrow & Vale Hotels and Northgate Foods are both days from a signature, and Kestrel Pharma is the one deal whose size could still change. Nothing in the pipeline could replace it this late.',
    keyAccounts: [
      { account: 'Kestrel Pharma', status: 'Largest deal of the quarter; the scope is still moving' },
      { account: 'Harrow & Vale Hotels', status: 'Agreed, waiting for the signature' },
    ],
    highlights: ['Most of the deals won lately took five meetings or more', 'Healthcare and food make up three quarters of what was won'],
    nextSteps: ['Agree on the smallest order that Kestrel may place this quarter'],
  },
  {
    rep: '',
    metric: 'meetingsHeld',
    metricLabel: 'Meetings held',
    headline: 'Deals with a next meeting move; those without one do not.',
    evaluation:
      'Every deal that changed its stage this month had met the customer within the week before. Corvid Logistics and Marlow Ice Cream have no meeting ahead, and both have stood still since.',
    keyAccounts: [{ account: 'Corvid Logistics', status: 'No answer since the pilot ended' }],
    highlights: ['Most meetings now have more than one person from the customer'],
    nextSteps: ['Ask for a date with Corvid’s operations lead'],
  },
  {
    rep: 'mara',
    metric: 'won',
    metricLabel: 'Closed won',
    headline: 'Wins come where quality asks first.',
    evaluation:
      'Mara’s wins all began with the quality team, and her losses with purchasing. Northgate Foods follows the winning way; Tollan Freight is on the other.',
    keyAccounts: [{ account: 'Tollan Freight', status: 'Purchasing leads; quality has not been met yet' }],
    highlights: ['Three wins in four months'],
    nextSteps: ['Meet the quality lead at Tollan Freight before the terms are final'],
  },
  {
    rep: 'theo',
    metric: 'opsAdvanced',
    metricLabel: 'Deals advanced',
    headline: 'Kestrel carries the quarter.',
    evaluation: 'Kestrel Pharma moved to negotiation within two weeks. The other deals are earlier, and none of them is near a signature.',
    keyAccounts: [{ account: 'Kestrel Pharma', status: 'Two tests are to be repeated' }],
    highlights: ['The validation papers shorten every pharma deal'],
    nextSteps: ['Put the repeated tests into this week'],
  },
  {
    rep: 'ines',
    metric: 'revenue',
    metricLabel: 'Revenue',
    headline: 'Hotels and fish came in; one deal is to be decided on.',
    evaluation:
      'Lanyon Hotels and Porthleven Market both signed within the last two months. Corvid Logistics is still in her forecast although nobody there has answered for weeks.',
    keyAccounts: [{ account: 'Corvid Logistics', status: 'Its close date has passed' }],
    highlights: ['The Lanyon order is her largest'],
    nextSteps: ['Move Corvid out of the quarter, or get a date'],
  },
  {
    rep: 'cal',
    metric: 'calls',
    metricLabel: 'Calls',
    headline: 'Solway is close; the rest is early.',
    evaluation:
      'Cal’s calls went to Solway Blood Service, and it shows: only one clause is open. Marlow Ice Cream had none in three weeks.',
    keyAccounts: [{ account: 'Solway Blood Service', status: 'One clause from a contract' }],
    highlights: ['Two new accounts this month'],
    nextSteps: ['Call Marlow Ice Cream about the routes'],
  },
];
export const notes: { readonly [key: string]: string } = {
  a11: 'Gone quiet. I need a second opinion before I take it out of the quarter.',
  a05: 'They may cut analytics from the first order. Is a smaller start acceptable?',
};
