import { makePack } from '../../shared/make-pack.ts';
import type { Pack } from '../../shared/pack.ts';

export const MARKETING: Pack = makePack({
  id: 'marketing',
  label: 'Marketing',
  icon: 'megaphone',
  tagline: 'Campaigns, content and what they brought in',
  description:
    'For whoever fills the pipeline: campaigns with their budget and leads, the content that goes into them, and the press and partners who carry them.',
  usesBuiltIn: ['lead', 'company', 'contact'],
  roles: ['Marketing manager', 'Content marketer', 'Demand generation', 'Product marketer'],
  presets: ['marketing_event', 'partner'],
  clips: [
    { key: 'mk-idea', label: 'Add to a content idea', icon: 'lightbulb', types: ['content_asset'], field: 'brief', title: 'Which piece?' },
  ],
  start: {
    subtitle: 'A name, a campaign, or what you want done.',
    lists: [
      { icon: 'megaphone', title: 'Campaigns', sub: 'What runs where, and what it brings', ask: 'campaigns' },
      { icon: 'leads', title: 'Leads', sub: 'Who came in', ask: 'leads' },
    ],
    samples: ['My day', 'campaigns', 'leads'],
    hints: { press: 'press_contact', journalists: 'press_contact' },
  },
  types: [
    {
      type: 'campaign',
      called: ['Campaigns', 'Campaign'],
      icon: 'megaphone',
      description: 'What runs where, for how much, and what it brings',
      hero: ['status', 'budget', 'leadCount', 'pipelineAmount'],
      groups: {
        Campaign: { channel: 'pill', status: 'pill', audience: '', owner: '', startDate: 'date', endDate: 'date' },
        Money: { budget: 'currency', spend: 'currency', pipelineAmount: 'currency' },
        Result: { leadCount: 'number', meetingCount: 'number', resultSummary: '' },
        About: { goal: '', messageNotes: '' },
      },
    },
    {
      type: 'content_asset',
      called: ['Content', 'Piece of content'],
      icon: 'file',
      description: 'Guides, cases, posts and talks, from the idea to the link',
      hero: ['status', 'format', 'publishDate'],
      groups: {
        Piece: { campaign: 'ref:campaign', format: 'pill', status: 'pill', author: '', dueDate: 'date', publishDate: 'date', url: 'url' },
        About: { brief: '', summary: '' },
      },
    },
    {
      type: 'press_contact',
      called: ['Press contacts', 'Press contact'],
      icon: 'newspaper',
      description: 'Who writes about your field, and what they covered',
      groups: {
        Person: { outlet: '', email: 'email', phone: 'phone', beat: '', lastPitched: 'date', lastCoverage: 'date' },
        About: { coverageNotes: '' },
      },
    },
    {
      type: 'customer_story',
      called: ['Customer stories', 'Customer story'],
      icon: 'award',
      description: 'A result that a customer lets you tell',
      hero: ['status', 'approvedDate'],
      groups: {
        Story: { company: 'ref:company', person: 'ref:contact', status: 'pill', approvedDate: 'date', url: 'url' },
        Result: { summary: '', quoteNotes: '' },
      },
    },
  ],
  prompts: [
    {
      name: 'Campaign brief',
      prompt:
        'Write a one-page brief for a campaign to companies like {{company}}: whom it reaches, the one thing it says, three proofs, the channels, and how we will know that it worked.',
      showOnContact: false,
    },
    {
      name: 'Turn a story into three posts',
      prompt:
        'Write three short posts from the customer story of {{company}}, each with another angle: the problem, the moment it changed, the result in figures. Use only figures that the story holds.',
    },
  ],
  sample: {
    campaign: [
      {
        name: 'Stock audit, spring',
        channel: 'E-mail',
        status: 'Running',
        audience: 'Heads of operations at wholesalers',
        budget: 4000,
        spend: 1250,
        leadCount: 38,
        meetingCount: 6,
        goal: 'Twenty audits booked by the end of May.',
      },
    ],
    content_asset: [
      {
        name: 'What a lost pallet costs',
        campaign: 'Stock audit, spring',
        format: 'Guide',
        status: 'Draft',
        brief: 'One page, one sum, one next step.',
      },
    ],
  },
});
