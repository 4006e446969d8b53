import { makePack } from '../../shared/make-pack.ts';
import type { Pack } from '../../shared/pack.ts';

export const AGENCY: Pack = makePack({
  id: 'agency',
  label: 'Agency',
  icon: 'palette',
  tagline: 'Retainers, deliverables and approvals',
  description: 'For agencies and studios: what each client pays for, what is due to them, who has to approve it, and the hours it took.',
  usesBuiltIn: ['company', 'contact', 'opportunity'],
  roles: ['Account director', 'Project manager', 'Creative director', 'Strategist', 'Producer'],
  clips: [
    {
      key: 'ag-feedback',
      label: 'Add to a deliverable',
      icon: 'message',
      types: ['deliverable'],
      field: 'feedbackNotes',
      title: 'Which deliverable?',
    },
  ],
  start: {
    subtitle: 'A client, a deliverable, or what you want done.',
    company: { title: 'Open a client', sub: 'Who is there and what you do for them' },
    lists: [
      { icon: 'briefcase', title: 'Engagements', sub: 'What you do for whom', ask: 'engagements' },
      { icon: 'dollar', title: 'Open deals', sub: 'Every open deal and what it adds up to', ask: 'open deals' },
    ],
    samples: ['My day', 'engagements', 'open deals over 50k'],
    hints: { client: 'company', clients: 'company' },
  },
  types: [
    {
      type: 'engagement',
      called: ['Engagements', 'Engagement'],
      icon: 'handshake',
      description: 'A retainer or a project for a client',
      hero: ['status', 'monthlyFee', 'hoursUsed', 'endDate'],
      groups: {
        Client: { client: 'ref:company', clientLead: 'ref:contact', ourLead: '', kind: 'pill', status: 'pill' },
        Terms: {
          startDate: 'date',
          endDate: 'date',
          monthlyFee: 'currency',
          budget: 'currency',
          hoursIncluded: 'number',
          hoursUsed: 'number',
        },
        Scope: { scope: '' },
      },
    },
    {
      type: 'deliverable',
      called: ['Deliverables', 'Deliverable'],
      icon: 'package',
      description: 'What is owed, until when, and who approves it',
      hero: ['status', 'dueDate', 'round'],
      groups: {
        Deliverable: {
          engagement: 'ref:engagement',
          kind: 'pill',
          status: 'pill',
          assignee: '',
          dueDate: 'date',
          round: 'number',
          url: 'url',
        },
        Approval: { approver: 'ref:contact', sentDate: 'date', approvedDate: 'date', feedbackNotes: '' },
      },
    },
    {
      type: 'creative_brief',
      called: ['Briefs', 'Brief'],
      icon: 'note',
      description: 'What the work is for, agreed before it starts',
      hero: ['status', 'agreedDate'],
      groups: {
        Brief: { engagement: 'ref:engagement', status: 'pill', agreedDate: 'date', audience: '' },
        Content: { goal: '', messageNotes: '', mandatoryTerms: '' },
      },
    },
    {
      type: 'freelancer',
      called: ['Freelancers', 'Freelancer'],
      icon: 'user',
      description: 'Who helps out, for what, and when they are free',
      groups: {
        Person: {
          email: 'email',
          phone: 'phone',
          craft: 'pill',
          dayRate: 'currency',
          availableFrom: 'date',
          portfolioUrl: 'url',
          rating: 'number',
        },
      },
    },
  ],
  prompts: [
    {
      name: 'Status mail to the client',
      prompt:
        'Write this week’s status for {{contact}}: done, in work, waiting for them, each with its date. Put what waits for them first.',
    },
    {
      name: 'Scope check',
      prompt:
        'Compare what {{company}} asked for lately with the scope of the engagement. List what lies outside it, and write two friendly sentences that offer it as an extra.',
      showOnContact: false,
    },
  ],
  sample: {
    engagement: [
      {
        name: 'Brand refresh',
        kind: 'Project',
        status: 'Active',
        budget: 36000,
        hoursIncluded: 240,
        hoursUsed: 96,
        scope: 'Logo, type, colors and ten templates. No website.',
      },
    ],
    creative_brief: [
      {
        name: 'Brand refresh, brief',
        engagement: 'Brand refresh',
        status: 'Agreed',
        audience: 'Buyers at regional grocers',
        goal: 'Look like the company that they have become.',
      },
    ],
    deliverable: [
      { name: 'Logo, second round', engagement: 'Brand refresh', kind: 'Design', status: 'With the client', round: 2 },
      { name: 'Templates for offers', engagement: 'Brand refresh', kind: 'Design', status: 'In work', round: 1 },
    ],
  },
});
