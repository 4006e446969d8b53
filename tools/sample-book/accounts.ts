/** The accounts that open every book, largest or smallest. */
export interface Account {
  name: string;
  industry: string;
  city: string;
  /** Numbers of the colleagues, the owner first. */
  team: readonly number[];
  customer?: boolean;
  open: { deal: string; amount: number; stage: string; next: string; dueIn: number };
  /** What they wrote last, and how many days ago. */
  wrote: readonly [subject: string, text: string, daysAgo: number];
}

export const accounts: readonly Account[] = [
  {
    name: 'Marsvik Seafood',
    industry: 'Seafood processing',
    city: 'Astoria',
    team: [0, 1],
    customer: true,
    open: { deal: 'Truck and dock sensors', amount: 48600, stage: 'Proposal', next: 'Confirm delivery date to Dana', dueIn: 0 },
    wrote: [
      'Truck and dock sensors',
      'Can the truck sensors arrive before the 9th? The Ilwaco run starts that Monday and I would like both trucks fitted the week before.',
      0,
    ],
  },
  {
    name: 'Corvane Cold Logistics',
    industry: 'Cold storage',
    city: 'Savannah',
    team: [1, 0],
    open: {
      deal: 'Eleven depots, loggers and gateways',
      amount: 312000,
      stage: 'Negotiation',
      next: 'Contract redlines back to legal',
      dueIn: 1,
    },
    wrote: ['Master agreement', 'Legal has redlines on clause 11 only. The rest stands as you sent it.', 1],
  },
  {
    name: 'Brightwater Orchards',
    industry: 'Orchards and produce',
    city: 'Yakima',
    team: [0],
    customer: true,
    open: { deal: 'Apple stores 5 to 12', amount: 208400, stage: 'Negotiation', next: 'Harvest review with Lena Ruiz', dueIn: 5 },
    wrote: ['Harvest review', 'Harvest numbers before we meet: 4,100 bins, and store 3 held 0.8° all month.', 2],
  },
  {
    name: 'Tessaly Biologics',
    industry: 'Life sciences',
    city: 'Durham',
    team: [2],
    open: { deal: 'Minus 80 freezers, two labs', amount: 176900, stage: 'Proposal', next: 'Validation pack for two freezers', dueIn: 8 },
    wrote: ['Probe certificates', 'Which probe is certified to minus 80? Our validation lead needs the number of the certificate.', 3],
  },
  {
    name: 'Fennimore Dairy',
    industry: 'Dairy',
    city: 'Green Bay',
    team: [3, 0],
    customer: true,
    open: { deal: 'Renewal and ageing rooms', amount: 142750, stage: 'Negotiation', next: 'Call plant about drifting probes', dueIn: -2 },
    wrote: [
      'Probe in ageing room 2',
      'The probe in ageing room 2 reads half a degree high again. Please call the plant before Friday.',
      24,
    ],
  },
  {
    name: 'Halden Pharma Wholesale',
    industry: 'Pharma wholesale',
    city: 'Trenton',
    team: [4],
    open: { deal: 'Cold vault and 14 vans', amount: 131200, stage: 'Negotiation', next: 'Price hold ends, ask for order', dueIn: 2 },
    wrote: ['Price until Friday', 'Our board meets on Friday. Can you hold the price until then?', 0],
  },
  {
    name: 'Ridgeline Cold Storage',
    industry: 'Cold storage',
    city: 'Boise',
    team: [1],
    customer: true,
    open: { deal: 'Docks 4 to 9', amount: 118000, stage: 'Customer Commit', next: 'Plan rollout for dock 4 to 9', dueIn: 12 },
    wrote: ['Dock wiring', 'Docks 4 to 9 are wired. Your engineer can start whenever it suits.', 8],
  },
  {
    name: 'Ostrander Meats',
    industry: 'Meat and poultry',
    city: 'Omaha',
    team: [3],
    open: { deal: 'Hanging rooms, whole plant', amount: 96300, stage: 'Proposal', next: 'Send trial results, week two', dueIn: 4 },
    wrote: ['Trial, week one', 'Week one looks good. I am sending week two as soon as the loggers are read.', 6],
  },
  {
    name: 'Norwell Blood Services',
    industry: 'Life sciences',
    city: 'Hartford',
    team: [2, 4],
    customer: true,
    open: { deal: 'Renewal, 14 loggers', amount: 88500, stage: 'Qualified', next: 'Renewal quote, 14 loggers', dueIn: 13 },
    wrote: ['Renewal', 'The renewal goes through procurement this year. I have put Ruth in copy.', 10],
  },
  {
    name: 'Willard Vaccines',
    industry: 'Pharma wholesale',
    city: 'Rockville',
    team: [2],
    open: { deal: 'Vaccine fridges, 22 clinics', amount: 81750, stage: 'Negotiation', next: 'Security answers, section 3', dueIn: 6 },
    wrote: ['Security questions', 'Two answers are missing in section 3. Can you add them today?', 0],
  },
  {
    name: 'Sable Creek Creamery',
    industry: 'Dairy',
    city: 'Burlington',
    team: [0],
    customer: true,
    open: { deal: 'Three new ageing rooms', amount: 64500, stage: 'Qualified', next: 'Visit: new ageing rooms', dueIn: 19 },
    wrote: ['New ageing rooms', 'The walls are up. Come and see where the probes could go.', 14],
  },
  {
    name: 'Larkspur Floral Supply',
    industry: 'Flowers',
    city: 'Miami',
    team: [4, 3],
    open: { deal: 'Truck sensors, 31 trucks', amount: 58900, stage: 'Proposal', next: 'Second demo, truck sensors', dueIn: 7 },
    wrote: ['Second demo', 'Could the demo show a truck door alarm? That is what our drivers ask about.', 2],
  },
  {
    name: 'Dunmore Veterinary Group',
    industry: 'Veterinary care',
    city: 'Columbus',
    team: [3],
    customer: true,
    open: { deal: 'Three more clinics', amount: 47600, stage: 'Qualified', next: 'Add three clinics to the plan', dueIn: 15 },
    wrote: ['New clinics', 'Three new clinics join in spring. The addresses are inside.', 7],
  },
  {
    name: 'Amberjack Provisions',
    industry: 'Meat and poultry',
    city: 'Tampa',
    team: [0],
    customer: true,
    open: { deal: 'Renewal after the outage', amount: 44100, stage: 'Prospecting', next: 'Credit note for August outage', dueIn: -3 },
    wrote: ['August outage', 'We still wait for the credit note. Without it I can’t bring the renewal to my director.', 20],
  },
  {
    name: 'Pellham Organ Couriers',
    industry: 'Life sciences',
    city: 'Pittsburgh',
    team: [1, 2],
    open: { deal: 'Courier cases, 40 loggers', amount: 39800, stage: 'Proposal', next: 'Reference call with Norwell', dueIn: 5 },
    wrote: ['Reference', 'Happy to speak with Norwell. Tuesday works for both of us.', 1],
  },
  {
    name: 'Kestrel Yard Brewing',
    industry: 'Breweries',
    city: 'Portland',
    team: [0],
    customer: true,
    open: { deal: 'Glycol loop, cellar 2', amount: 31500, stage: 'Qualified', next: 'Send glycol probe data sheet', dueIn: 11 },
    wrote: ['Glycol loop', 'The glycol loop is 28 m long. Does the cable reach?', 4],
  },
  {
    name: 'Vesper Ice & Fuel',
    industry: 'Cold storage',
    city: 'Duluth',
    team: [4],
    open: { deal: 'Ice store and pier', amount: 28750, stage: 'Customer Commit', next: 'Countersign and book install', dueIn: 1 },
    wrote: ['Signed contract', 'The countersigned copy is attached, see page 3 for the date.', 0],
  },
  {
    name: 'Ilmarin Fisheries',
    industry: 'Seafood processing',
    city: 'Kodiak',
    team: [0, 3],
    customer: true,
    open: {
      deal: 'Satellite gateway, spring boat',
      amount: 24300,
      stage: 'Prospecting',
      next: 'Satellite gateway, spring boat',
      dueIn: 82,
    },
    wrote: ['The spring boat', 'The new boat leaves the yard in March. Let us talk about the satellite gateway in January.', 22],
  },
  {
    name: 'Orrin & Vale Chocolate',
    industry: 'Confectionery',
    city: 'Hershey',
    team: [2],
    open: { deal: 'Tempering rooms', amount: 19900, stage: 'Proposal', next: 'Sample loggers arrive Monday', dueIn: 4 },
    wrote: ['Sample loggers', 'The samples can go to the side entrance. Ask for Vera.', 5],
  },
];

/** Accounts may keep what no generator would invent: the people and deals that the documents and pictures show. */
export const marsvik = {
  people: [
    ['Dana Castell', 'Purchasing'],
    ['Ingrid Moreau', 'Operations director'],
    ['Tomas Whitlock', 'Plant engineer'],
    ['Ruth Solheim', 'Quality and audits'],
    ['Anouk Varga', 'Accounts payable'],
    ['Marek Brandt', 'Fleet, Ilwaco'],
    ['Pete Weiss', 'Warehouse manager'],
  ] as const,
  deals: [
    ['Renewal 2027, three cold rooms', 31240, 'Negotiation', 13],
    ['Second plant, Warrenton', 104760, 'Qualified', 127],
    ['Spare probes 2026', 1180, 'Closed Won', -76],
    ['Pilot, cold room 1', 6900, 'Closed Won', -222],
  ] as const,
  /** Who wrote, how many days ago, hour, minute and text. */
  thread: [
    ['Elin Hale', 6, 14, 20, 'The quote is attached. One gateway serves trucks and docks.'],
    ['Dana Castell', 3, 10, 12, 'Two trucks and four dock doors is right. Can you split it by site?'],
    ['Elin Hale', 3, 11, 40, 'Done. Q-2291 now has two totals: Astoria $31,900 and Ilwaco $16,700.'],
    ['Tomas Whitlock', 0, 9, 12, 'Both trucks are in the yard on the 4th from two o’clock. An hour each, and the lift is free.'],
    [
      'Dana Castell',
      0,
      9,
      42,
      'Can the truck sensors arrive before the 9th? The Ilwaco run starts that Monday and I would like both trucks fitted the week before.',
    ],
  ] as const,
  facts: {
    companyPhone: '(503) 555-0148',
    companyAddress: '1180 Pier Street',
    companyEmployees: 240,
    companyRevenue: 38_000_000,
    companyDescription:
      'Freezes the catch of eleven boats on the pier, then trucks it to Ilwaco and Warrenton. A second plant opens in spring.',
    rating: 88,
    icpScore: 91,
    icpGrade: 'A',
    source: 'Trade fair, Seattle',
  },
};
