import { makePack } from '../../shared/make-pack.ts';
import type { Pack } from '../../shared/pack.ts';

export const SALES: Pack = makePack({
  id: 'sales',
  label: 'Sales team',
  icon: 'target',
  tagline: 'Competitors, contracts, pilots and everything around a deal',
  description:
    'For teams that sell to other businesses: what surrounds a deal, from the first trial to the renewal, each on a record of its own.',
  usesBuiltIn: ['company', 'contact', 'opportunity', 'lead'],
  roles: ['Account executive', 'Sales development', 'Account manager', 'Sales manager', 'Solutions engineer'],
  presets: ['partner', 'marketing_event'],
  clips: [
    {
      key: 'sales-objection',
      label: 'Add to a competitor',
      icon: 'swords',
      types: ['competitor'],
      field: 'objections',
      title: 'Which competitor?',
    },
    {
      key: 'sales-request',
      label: 'Add to a feature request',
      icon: 'lightbulb',
      types: ['feature_request'],
      field: 'description',
      title: 'Which request?',
    },
  ],
  types: [
    {
      type: 'competitor',
      called: ['Competitors', 'Competitor'],
      icon: 'swords',
      description: 'Whom you meet in deals, and how you win against them',
      hero: ['winRate', 'dealsFaced', 'priceRange', 'researchedDate'],
      groups: {
        Profile: { website: 'url', hqLocation: '', ownership: '', category: '', status: 'pill' },
        Offer: { positioning: '', pricing: '', priceRange: 'pill', strengths: '', weaknesses: '' },
        'In a deal': { objections: '', objectionHandling: '', trapQuestions: '', whyWeWin: '', whyWeLose: '' },
        Record: {
          dealsFaced: 'number',
          dealsWon: 'number',
          dealsLost: 'number',
          winRate: 'percent',
          researchedDate: 'date',
          researchSources: 'number',
        },
      },
    },
    {
      type: 'contract',
      called: ['Contracts', 'Contract'],
      icon: 'contract',
      description: 'What was signed, what it is worth and when it ends',
      hero: ['status', 'amount', 'renewalDate'],
      groups: {
        Contract: { company: 'ref:company', signedBy: 'ref:contact', status: 'pill', owner: '' },
        Term: { startDate: 'date', endDate: 'date', renewalDate: 'date', noticeDays: 'number' },
        Money: { amount: 'currency', billing: 'pill', paymentTerms: '' },
        Terms: { specialTerms: '' },
      },
    },
    {
      type: 'pilot',
      called: ['Pilots', 'Pilot'],
      icon: 'flask',
      description: 'A trial with a goal and an end',
      hero: ['status', 'endDate', 'activeUsers'],
      groups: {
        Pilot: { company: 'ref:company', champion: 'ref:contact', status: 'pill' },
        Dates: { startDate: 'date', endDate: 'date', decisionDate: 'date' },
        Success: { successCriteria: '', activeUsers: 'number', resultSummary: '' },
      },
    },
    {
      type: 'territory',
      called: ['Territories', 'Territory'],
      icon: 'map',
      description: 'Who works which accounts',
      hero: ['owner', 'quota'],
      groups: { Territory: { owner: '', region: '', industries: '', quota: 'currency' }, About: { description: '' } },
    },
    {
      type: 'sales_play',
      called: ['Plays', 'Play'],
      icon: 'route',
      description: 'A way of selling that has worked, step by step',
      groups: { Play: { audience: '', trigger: '', status: 'pill' }, How: { steps: '', proofNotes: '' } },
    },
    {
      type: 'reference_customer',
      called: ['References', 'Reference'],
      icon: 'award',
      description: 'Customers who speak for you, and when they last did',
      hero: ['status', 'lastUsed'],
      groups: {
        Reference: { company: 'ref:company', person: 'ref:contact', status: 'pill', lastUsed: 'date', industry: '' },
        Story: { summary: '', quoteNotes: '' },
      },
    },
    {
      type: 'security_review',
      called: ['Security reviews', 'Security review'],
      icon: 'shield',
      description: 'A customer’s questionnaire and where it stands',
      hero: ['status', 'dueDate'],
      groups: {
        Review: { company: 'ref:company', askedBy: 'ref:contact', status: 'pill', receivedDate: 'date', dueDate: 'date' },
        Open: { openNotes: '' },
      },
    },
    {
      type: 'feature_request',
      called: ['Feature requests', 'Feature request'],
      icon: 'lightbulb',
      description: 'What customers ask the product for, and what it would win',
      hero: ['status', 'dealValue'],
      groups: {
        Request: { company: 'ref:company', status: 'pill', priority: 'pill', dealValue: 'currency', promisedDate: 'date' },
        About: { description: '' },
      },
    },
    {
      type: 'renewal',
      called: ['Renewals', 'Renewal'],
      icon: 'refresh',
      description: 'A contract that comes up again, and its risk',
      hero: ['risk', 'amount', 'renewalDate'],
      groups: {
        Renewal: { company: 'ref:company', contract: 'ref:contract', renewalDate: 'date', amount: 'currency' },
        State: { status: 'pill', risk: 'pill', riskReason: '', nextStep: '' },
      },
    },
  ],
  prompts: [
    {
      name: 'Discovery questions',
      prompt:
        'Write eight discovery questions for a first call with {{contact}} at {{company}}. Go from how they work today to what it costs them and who decides.',
    },
    {
      name: 'Renewal risk',
      prompt:
        'Say how likely {{company}} is to renew, from what the record holds. Name the three strongest signs, each with its source, and one thing to do this week.',
      showOnContact: false,
    },
    {
      name: 'What changed at the account',
      prompt:
        'Look for news of {{company}} from the last three months that matters to somebody who sells to them, each with its date and source.',
      webSearch: true,
      showOnContact: false,
    },
  ],
  sample: {
    competitor: [
      {
        name: 'Nordlight Systems',
        category: 'Order management',
        priceRange: 'High',
        status: 'Active',
        strengths: 'Known name; many integrations',
        weaknesses: 'Takes half a year to set up',
        trapQuestions: 'How long until your first order runs through it?',
      },
      {
        name: 'Tallyport',
        category: 'Order management',
        priceRange: 'Low',
        status: 'Active',
        strengths: 'Cheap and quick to try',
        weaknesses: 'No approvals; one warehouse only',
      },
    ],
    sales_play: [
      {
        name: 'New head of operations',
        audience: 'Wholesalers with 50 to 500 people',
        trigger: 'A new head of operations in the last 90 days',
        status: 'In use',
        steps: 'Congratulate, ask what they found, offer the stock audit, bring a peer to the second call.',
      },
    ],
    contract: [{ name: 'Framework agreement', status: 'Signed', amount: 48000, billing: 'Yearly', noticeDays: 90 }],
    renewal: [{ name: 'Framework agreement, next year', contract: 'Framework agreement', status: 'Open', risk: 'Low', amount: 48000 }],
  },
});
