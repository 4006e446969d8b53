// Invented zones with something of everything, for pictures and tests.
import type { HomeCard } from '#packs/homes/shared/home-card.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import type { Sender, WorkAccount } from '#zones/hub/shared/work.ts';

const inDays = (days: number): string => new Date(Math.floor(Date.now() / 3_600_000 + days * 24) * 3_600_000).toISOString();
const day = (days: number): string => inDays(days).slice(0, 10);
const slide = (words: string): string =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="960" height="480"><rect width="960" height="480" fill="#16324f"/><text x="70" y="260" fill="#fff" font-family="sans-serif" font-size="54">${words}</text></svg>`)}`;
const sharedBy = { name: 'Ann Quill', company: 'Quill Cooling', email: 'ann@quill.example', phone: '+47 555 01 234' };
const calls = [
  {
    id: 'Call-1',
    title: 'Walk through the plant',
    at: day(-9),
    ai: true,
    has: true,
    url: 'https://calls.example/1',
    pw: 'herring',
    summary: 'The old room loses two degrees a night.\nHighlights:\n• Budget is approved\nNext steps:\n- Send the layout',
  },
];

export function customerZone(): ZonePayload {
  const metrics = [
    { label: 'Insulation', value: '41', score: 41 },
    { label: 'Compressors', value: '78', score: 78 },
  ];
  const brief = {
    summary: 'A family firm that freezes at the quay.',
    whatTheyDo: ['Export: cod and haddock'],
    priorities: ['Less waste'],
    tech: [],
    signals: [],
    risks: ['A short season'],
    people: [{ name: 'Elin Berg', title: 'Operations' }],
    timeline: [{ date: day(-20), what: 'A second line opened' }],
  };
  const component = { provider: 'Site survey', generatedAt: day(-5), summary: '' };
  return {
    title: 'A new cold room for Marsvik',
    publishedAt: inDays(0),
    sharedBy,
    companyName: 'Marsvik Seafood',
    viewers: { elin: { id: 'Cont-1', name: 'Elin Berg', email: 'elin@marsvik.example' } },
    contacts: [{ name: 'Elin Berg', jobTitle: 'Head of operations', email: 'elin@marsvik.example' }],
    partners: [
      { org: 'Nord Fitters', name: 'Nord Fitters' },
      { org: 'Nord Fitters', name: 'Ola Vik', jobTitle: 'Partner team' },
    ],
    goal: { date: day(34), label: 'In use' },
    agenda: [{ time: '10:00', label: 'The layout', who: 'Ann' }],
    autoEvents: [{ id: 'Call-1', title: 'Walk through the plant', at: day(-9), kind: 'call' }],
    tasks: [
      { id: 't1', label: 'Survey the site', due: day(-5), done: true },
      { id: 't2', label: 'Agree the layout', due: day(4) },
      { id: 't3', label: 'Sign the order', due: day(12) },
    ],
    qa: [{ q: 'Can we keep packing during the work?', a: 'Yes: we build **beside** the old room.', name: 'Ann Quill' }],
    highlights: [
      { title: 'A third less power', line: 'Heat from the compressors warms the packing hall.', more: ['Measured at four plants'] },
      { title: 'No stop', line: 'The old room runs until the new one is cold.' },
    ],
    ask: { on: true, name: 'Ask Quill' },
    caseKit: {
      v: 1,
      product: 'Cold room',
      their: 'Marsvik Seafood',
      why: 'The old room costs more each year.',
      points: [{ title: 'Power', text: 'A third less.' }],
      steps: ['Agree the layout'],
    },
    blocks: [
      {
        kind: 'overview',
        body: 'Everything about the new room, in one place.\n\n### What we propose\n- **420 m³** at −25 °C\n  - two doors to the quay\n- Heat recovery for the hall\n\nSee the [prices](#Pricing).',
      },
      {
        kind: 'pricing',
        rows: [
          { item: 'Cold room', price: '$184,000', note: 'Fitted and tested' },
          { item: 'Service', price: 'First year free' },
        ],
        quoteFields: ['## Size', 'Tonnes a week', 'Doors'],
        quoteLabel: 'Proposal',
      },
      {
        kind: 'docs',
        rows: [{ label: 'Proposal', url: 'https://quill.example/proposal.pdf', pages: [slide('A new cold room'), slide('The layout')] }],
      },
      {
        kind: 'links',
        rows: [
          { label: 'How we build', url: 'https://quill.example/build', blurb: 'From slab to first frost' },
          { label: 'Tour', url: 'https://vimeo.com/12345' },
        ],
      },
      {
        kind: 'cases',
        rows: [
          { label: 'Harlow Foods', headline: 'Waste down by half', url: 'https://quill.example/harlow' },
          { label: 'Isfjord', image: slide('Isfjord') },
        ],
      },
      { kind: 'calllog', calls },
      {
        kind: 'component',
        items: [
          { ...component, id: 'c1', kind: 'scorecard', title: 'The room today', data: { groups: [{ label: 'Condition', metrics }] } },
          { ...component, id: 'c2', kind: 'summary', title: 'Account brief', data: { brief } },
        ],
      },
      { kind: 'form', title: 'About your site', fields: ['Floor load', 'Power supply'], once: true },
      {
        kind: 'emails',
        threads: [{ subject: 'The doors', msgs: [{ dir: 'in', from: 'Elin Berg', at: inDays(-3), body: 'Can both face the quay?' }] }],
      },
      { kind: 'schedule', rows: [{ label: 'Tuesday 10:00' }], url: 'https://quill.example/book' },
      { kind: 'about', name: 'Quill Cooling', tagline: 'Cold since 1987', blurb: 'We build cold rooms.', site: 'quill.example' },
      { kind: 'section', title: 'For Elin', body: 'The shift plan.', audIds: ['Cont-1'] },
      { kind: 'updates', rows: [{ label: `${day(0)} · ` }, { label: `${day(-1)} · The layout is in the documents.` }] },
    ],
    privacyPolicy: 'What you write here is kept for a year.',
  };
}

export function workZone(lens: string = 'manager'): ZonePayload {
  const kpis = { pipeline: 412_000, current: 2, openDeals: 3, movedWeek: 2, idle: 1, meetingsWeek: 1, won: 2, lost: 1, wonAmount: 96_000 };
  const sender: Sender = { ...sharedBy, title: 'Account executive', kpis };
  const record: Sender['record'] = {
    quarters: [{ key: 'q4', label: 'Q4', won: 2, wonAmount: 96_000, lost: 1, lostAmount: 30_000, quota: 150_000, current: true }],
    deals: [{ name: 'Blast freezer', account: 'Harlow Foods', amount: 96_000, at: day(-30), won: true, q: 'q4', reason: 'Price' }],
    acts: [[day(0).slice(0, 7), 6, 9, 41, 7]],
  };
  const deal = { id: 'Opp-1', name: 'Cold room', stage: 'Proposal', amount: 184_000, closeDate: day(12) };
  const marsvik: WorkAccount = {
    ...deal,
    cid: 'Comp-1',
    name: 'Marsvik Seafood',
    industry: 'Seafood',
    website: 'marsvik.example',
    sender,
    opps: [deal],
    next: inDays(2),
    nextLabel: 'Layout review',
    deal: {
      name: 'Cold room',
      grade: 'B',
      word: 'On track',
      score: 74,
      factors: [{ key: 'power', label: 'Power', score: 60, weight: 20, known: true }],
      risks: ['No date for the board'],
    },
    counts: { emailsIn: 14, emailsOut: 17, threads: 5, calls: 3, meetingsHeld: 2, notes: 4, lastTouch: day(-3) },
    contacts: [{ name: 'Elin Berg', title: 'Head of operations', email: 'elin@marsvik.example' }],
    team: [{ name: 'Ben Ash', role: 'Engineer', you: true }],
    demoPlan: { plan: '### Open with\n- The power bill' },
  };
  return {
    title: 'Ben’s accounts',
    publishedAt: inDays(0),
    zoneKind: 'work',
    sharedBy,
    viewers: { ben: { name: 'Ben Ash', email: 'ben@quill.example', kind: 'team' } },
    blocks: [{ kind: 'calllog', title: 'Calls', tab: marsvik.name, cid: marsvik.cid, calls }],
    work: {
      lens,
      visits: 3,
      senders: [{ ...sender, record }],
      accounts: [
        marsvik,
        { cid: 'Comp-2', name: 'Isfjord', sender, target: { state: 'new' } },
        { cid: 'Comp-3', name: 'Harlow Foods', sender, status: 'previous', why: 'won' },
      ],
      lists: { pipeline: [{ ...deal, cid: 'Comp-1', account: marsvik.name, deal: deal.name }] },
      week: [{ at: inDays(2), label: 'Layout review', cid: 'Comp-1', account: marsvik.name }],
      todos: [{ id: 'k1', text: 'Check the floor load', due: day(3), account: marsvik.name, own: true }],
      suggested: [{ id: 's1', text: 'Join the review', from: 'Ann', offer: true }],
      updates: [{ id: 'u1', at: inDays(-1), cid: 'Comp-1', account: marsvik.name, text: '3 new emails (2 in, 1 out)' }],
      timeline: {
        from: day(-42),
        back: 42,
        ahead: 14,
        lanes: [
          {
            cid: 'Comp-1',
            name: marsvik.name,
            pace: 'up',
            quiet: 3,
            recent: 6,
            prior: 2,
            ev: [
              [12, 'email', 2],
              [33, 'call', 1],
              [44, 'meeting', 1],
            ],
          },
        ],
      },
      sharedDocs: [{ name: 'Price list.pdf', ext: 'PDF', text: 'Prices from January.' }],
      partner: { wins: [{ id: 'w1', customer: 'Harlow Foods', source: 'page' }], events: [{ id: 'e1', name: 'Cold fair', date: day(20) }] },
    },
  };
}

export function bookingPage(): ZonePayload {
  const slots = [1, 1.125, 2].map((days) => ({ s: inDays(days), e: inDays(days + 0.05) }));
  const logo = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="120" height="40"><rect width="40" height="40" rx="8" fill="#2563eb"/><path d="M52 20h60" stroke="#1e293b" stroke-width="8"/></svg>')}`;
  return {
    publishedAt: inDays(0),
    sharedBy: { name: 'Ann Quill', company: 'Quill Cooling', logo },
    booking: { host: 'Ann Quill', org: 'Quill Cooling', slotMin: 60, slots },
  };
}

const house = (colour: string): string =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="1200" height="800"><rect width="1200" height="800" fill="#bcd7e8"/><rect y="560" width="1200" height="240" fill="#7fa36b"/><path d="M300 380 600 180 900 380v260H300z" fill="${colour}"/><rect x="540" y="480" width="120" height="160" fill="#5b3f2c"/></svg>`)}`;

/** The page of a household that looks for a home. */
export function buyersPage(): ZonePayload {
  const home = (id: string, label: string, priceNum: number, colour: string, more: Partial<HomeCard> = {}): HomeCard => ({
    id,
    label,
    priceNum,
    price: `$${priceNum.toLocaleString('en-US')}`,
    photos: [house(colour), house('#8fa9b8')],
    photoIds: ['a', 'b'],
    status: 'Active',
    sub: '3 bd · 2 ba · 1,720 sq ft · Single Family',
    town: 'Cedar Bend',
    state: 'OR',
    taxRate: 0.83,
    facts: [
      ['Beds', '3'],
      ['Built', '1996'],
    ],
    description: 'A single-level home with a fenced yard and a workshop behind the garage.',
    faq: [{ q: 'How old is the roof?', a: 'It is from 2019.' }],
    docRows: [{ id: 'd', label: 'Seller disclosure', kind: 'Legal', when: day(-4) }],
    ...more,
  });
  const fits = { fit: 'high' as const, why: ['in Cedar Bend', '3 beds', 'has: workshop'], forWho: ['Ana'] };
  return {
    title: 'Whitfield Rudi Zadu',
    publishedAt: inDays(0),
    sharedBy: { name: 'Ida Berg', company: 'Berg Homes', email: 'ida@homes.example' },
    companyName: 'Ana and Marcus',
    viewers: { ana: { id: 'Cont-2', name: 'Ana Whitfield', email: 'ana@whitfield.example' } },
    fits: [
      home('h1', '18 Juniper Lane', 438_000, '#e9dfc9', { ...fits, score: 96, newAt: inDays(-1) }),
      home('h2', '1260 Alder Street', 415_000, '#c98f6b', { ...fits, score: 81 }),
    ],
    listings: [home('h3', '402 River Road', 525_000, '#b9b3a4'), home('h4', '7 Mill Court', 349_000, '#a34f3d', { status: 'Pending' })],
    areas: [{ id: 'a1', name: 'Cedar Bend', parts: [['What it is like', 'A river town with a working harbor.']] }],
    steps: [
      { key: 'talk', label: 'First talk', blurb: 'What you need, and by when.' },
      { key: 'search', label: 'Search', blurb: 'Homes that fit appear here by themselves.' },
      { key: 'offer', label: 'Offer', blurb: 'Backed by what sold nearby.' },
    ],
    stage: 'search',
    agent: {
      name: 'Ida Berg',
      initials: 'IB',
      title: 'Agent',
      firm: 'Berg Homes',
      phone: '(503) 555-0100',
      email: 'ida@homes.example',
      photo: '',
    },
    blocks: ['steps', 'fits', 'listings', 'history', 'inspections', 'agent'].map((key) => ({ id: key, kind: `bz_${key}`, title: '' })),
  };
}
