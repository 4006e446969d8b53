import { makePack } from '../../shared/make-pack.ts';
import type { Pack } from '../../shared/pack.ts';

export const INSURANCE: Pack = makePack({
  id: 'insurance',
  label: 'Insurance',
  icon: 'umbrella',
  tagline: 'Policies, renewals and claims of every client',
  description: 'For agents and brokers: what each client is covered for, when it renews, and where every claim stands.',
  usesBuiltIn: ['contact', 'company'],
  roles: ['Insurance agent', 'Broker', 'Account manager', 'Claims specialist'],
  clips: [{ key: 'ins-claim', label: 'Add to a claim', icon: 'shield', types: ['claim'], field: 'description', title: 'Which claim?' }],
  start: {
    subtitle: 'A client, a policy, or what you want done.',
    find: { title: 'Find a client', sub: 'What they are insured for' },
    lists: [
      { icon: 'shield', title: 'Policies', sub: 'Who is covered, and until when', ask: 'policies' },
      { icon: 'flag', title: 'Open claims', sub: 'What is not settled yet', ask: 'open claims' },
    ],
    samples: ['My day', 'open claims', 'policies'],
    hints: { client: 'contact', clients: 'contact', insured: 'contact' },
  },
  types: [
    {
      type: 'policy',
      called: ['Policies', 'Policy'],
      icon: 'umbrella',
      description: 'What is covered, by whom, until when',
      hero: ['status', 'premium', 'expirationDate'],
      groups: {
        Insured: { insured: 'ref:contact', company: 'ref:company', policyNumber: '', line: 'pill', status: 'pill' },
        Cover: { carrier: 'ref:carrier', coverageLimit: 'currency', deductible: 'currency', insuredItem: '' },
        Money: { premium: 'currency', billing: 'pill', commission: 'percent' },
        Dates: { effectiveDate: 'date', expirationDate: 'date', lastReviewed: 'date' },
        About: { coverNotes: '' },
      },
    },
    {
      type: 'carrier',
      called: ['Carriers', 'Carrier'],
      icon: 'landmark',
      description: 'Whose policies you sell, and what they like to insure',
      groups: {
        Carrier: { website: 'url', underwriter: 'ref:contact', phone: 'phone', claimsPhone: 'phone', lines: '' },
        Appetite: { appetiteNotes: '' },
      },
    },
    {
      type: 'claim',
      called: ['Claims', 'Claim'],
      icon: 'shield',
      description: 'A loss, from the call to the payment',
      hero: ['status', 'claimAmount', 'lossDate'],
      groups: {
        Claim: {
          policy: 'ref:policy',
          claimNumber: '',
          status: 'pill',
          adjuster: '',
          lossDate: 'date',
          reportedDate: 'date',
          closedDate: 'date',
        },
        Money: { claimAmount: 'currency', paidAmount: 'currency' },
        About: { description: '' },
      },
    },
    {
      type: 'insurance_quote',
      called: ['Quotes', 'Quote'],
      icon: 'percent',
      description: 'What carriers offer for one risk, side by side',
      hero: ['status', 'premium', 'validUntil'],
      groups: {
        Quote: {
          prospect: 'ref:contact',
          carrier: 'ref:carrier',
          line: 'pill',
          status: 'pill',
          premium: 'currency',
          deductible: 'currency',
          quotedDate: 'date',
          validUntil: 'date',
        },
        About: { coverNotes: '' },
      },
    },
  ],
  prompts: [
    {
      name: 'Yearly review',
      prompt:
        'Prepare the yearly review with {{contact}}: each policy with its limit and renewal date, what changed in their life or business since, and gaps worth a question. Promise no cover.',
    },
    {
      name: 'Explain a renewal increase',
      prompt:
        'Write to {{contact}} why the premium rises at renewal, in plain words, with two ways to lower it and what each would give up.',
    },
  ],
  sample: {
    carrier: [
      { name: 'Stonebridge Mutual', lines: 'Home, auto, small business', appetiteNotes: 'Likes newer roofs; declines wood stoves.' },
    ],
    policy: [
      {
        name: 'Okafor home',
        policyNumber: 'SM-20418',
        line: 'Home',
        status: 'Active',
        carrier: 'Stonebridge Mutual',
        coverageLimit: 420000,
        deductible: 1000,
        premium: 1480,
        billing: 'Yearly',
      },
    ],
    claim: [
      {
        name: 'Okafor, hail on the roof',
        policy: 'Okafor home',
        status: 'Inspection',
        claimAmount: 7200,
        description: 'Photographs are on file; the adjuster comes on Friday.',
      },
    ],
  },
});
