import { makePack } from '../../shared/make-pack.ts';
import type { Pack } from '../../shared/pack.ts';

export const CONTRACTING: Pack = makePack({
  id: 'contracting',
  label: 'Contracting',
  icon: 'hardhat',
  tagline: 'Jobs from the first estimate to the last item on the list',
  description:
    'For builders and trades: each job with its bids, daily logs, change orders and inspections, and a page on which the customer follows and approves.',
  usesBuiltIn: ['company', 'contact'],
  roles: ['General contractor', 'Project manager', 'Estimator', 'Site supervisor'],
  clips: [
    { key: 'job-log', label: 'Add to a daily log', icon: 'note', types: ['daily_log'], field: 'workDone', title: 'Which day?' },
    {
      key: 'job-change',
      label: 'Add to a change order',
      icon: 'pencil',
      types: ['change_order'],
      field: 'description',
      title: 'Which change?',
    },
  ],
  start: {
    subtitle: 'A client, a project, or what you want done.',
    find: { title: 'Find someone', sub: 'A client or a subcontractor' },
    lists: [
      { icon: 'wrench', title: 'Projects', sub: 'What is built where', ask: 'projects' },
      { icon: 'dollar', title: 'Open bids', sub: 'What you offered and wait to hear of', ask: 'open bids' },
    ],
    samples: ['My day', 'open bids over 50k', 'projects'],
    hints: { client: 'contact', clients: 'contact', job: 'project', jobs: 'project', sub: 'subcontractor', subs: 'subcontractor' },
    howto: [],
  },
  types: [
    {
      type: 'project',
      called: ['Projects', 'Project'],
      icon: 'hardhat',
      description: 'A job for a customer',
      hero: ['phase', 'contractAmount', 'targetCompletion'],
      groups: {
        Job: { client: 'ref:company,contact', siteContact: 'ref:contact', address: '', status: 'pill', phase: 'pill' },
        Dates: { startDate: 'date', targetCompletion: 'date', completedDate: 'date', permitNumber: '' },
        Money: { contractAmount: 'currency', changesAmount: 'currency', invoicedAmount: 'currency', paidAmount: 'currency' },
        Scope: { scope: '' },
      },
    },
    {
      type: 'bid',
      called: ['Bids', 'Bid'],
      icon: 'receipt',
      description: 'An estimate, and what became of it',
      hero: ['status', 'amount', 'validUntil'],
      groups: {
        Bid: {
          project: 'ref:project',
          status: 'pill',
          amount: 'currency',
          sentDate: 'date',
          validUntil: 'date',
          decisionDate: 'date',
          outcome: 'pill',
        },
        Scope: { scope: '', exclusionNotes: '' },
      },
    },
    {
      type: 'change_order',
      called: ['Change orders', 'Change order'],
      icon: 'pencil',
      description: 'What changed after signing, with its price and its signature',
      hero: ['status', 'amount', 'daysAdded'],
      groups: {
        Change: {
          project: 'ref:project',
          status: 'pill',
          amount: 'currency',
          daysAdded: 'number',
          requestedDate: 'date',
          approvedDate: 'date',
          signedBy: '',
        },
        About: { description: '' },
      },
    },
    {
      type: 'daily_log',
      called: ['Daily logs', 'Daily log'],
      icon: 'note',
      description: 'Who was on site, what was done, what held it up',
      groups: {
        Day: { project: 'ref:project', logDate: 'date', weather: '', crewCount: 'number', hours: 'number' },
        Work: { workDone: '', delays: '', safetyNotes: '' },
      },
    },
    {
      type: 'subcontractor',
      called: ['Subcontractors', 'Subcontractor'],
      icon: 'wrench',
      description: 'Who works for you, and whether their insurance is good',
      hero: ['trade', 'insuranceExpires'],
      groups: {
        Trade: { company: 'ref:company,partner', trade: 'pill', phone: 'phone', email: 'email', rating: 'number', hourlyRate: 'currency' },
        Papers: { licenseNumber: '', insuranceExpires: 'date', taxFormReceived: 'date' },
      },
    },
    {
      type: 'inspection',
      called: ['Inspections', 'Inspection'],
      icon: 'search',
      description: 'What the authority looks at, and its verdict',
      hero: ['status', 'scheduledDate'],
      groups: {
        Inspection: { project: 'ref:project', kind: 'pill', scheduledDate: 'date', inspector: '', status: 'pill' },
        Result: { resultNotes: '' },
      },
    },
    {
      type: 'punch_item',
      called: ['Punch items', 'Punch item'],
      icon: 'check',
      description: 'What is left before the job is handed over',
      groups: {
        Item: { project: 'ref:project', room: '', subcontractor: 'ref:subcontractor', status: 'pill', dueDate: 'date', doneDate: 'date' },
        About: { description: '' },
      },
    },
  ],
  prompts: [
    {
      name: 'Weekly job update',
      prompt:
        'Write this week’s update for the customer of the job, from its daily logs: what was done, what comes next week, and what we need from them. No trade words without a short explanation.',
    },
    {
      name: 'Explain a change order',
      prompt:
        'Explain the change order to {{contact}} in five sentences: why it came up, what it costs, how many days it adds, what happens without it, and how to approve.',
    },
  ],
  sample: {
    project: [
      {
        name: 'Larch Road kitchen',
        client: 'Okafor family',
        address: '9 Larch Road, Cedar Bend',
        status: 'Active',
        phase: 'Rough-in',
        contractAmount: 64000,
        changesAmount: 2400,
        scope: 'New kitchen with an opened wall, wiring and floor.',
      },
    ],
    bid: [{ name: 'Larch Road kitchen, first estimate', project: 'Larch Road kitchen', status: 'Accepted', amount: 64000, outcome: 'Won' }],
    change_order: [
      {
        name: 'Move the gas line',
        project: 'Larch Road kitchen',
        status: 'Waiting for approval',
        amount: 2400,
        daysAdded: 2,
        description: 'The line runs through the wall that opens.',
      },
    ],
    daily_log: [
      {
        name: 'Larch Road, Monday',
        project: 'Larch Road kitchen',
        crewCount: 3,
        hours: 24,
        workDone: 'Old cabinets out, wall opened, props set.',
      },
    ],
    subcontractor: [{ name: 'Brightwater Electric', trade: 'Electrical', rating: 5, hourlyRate: 95 }],
    punch_item: [{ name: 'Caulk behind the sink', project: 'Larch Road kitchen', room: 'Kitchen', status: 'Open' }],
  },
});
