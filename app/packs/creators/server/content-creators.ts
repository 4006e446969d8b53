import { makePack } from '#packs/registry/shared/make-pack.ts';
import type { Pack } from '#packs/registry/shared/pack.ts';

export const CONTENT_CREATORS: Pack = makePack({
  id: 'content_creators',
  label: 'Content creator',
  icon: 'video',
  tagline: 'Channels, a content calendar and the deals with brands',
  description:
    'For people who publish and are paid by brands: what goes out when, what is owed to whom, which invoice is late, and a media kit that fills itself.',
  usesBuiltIn: ['company', 'contact'],
  roles: ['Creator', 'Creator’s manager', 'Editor', 'Partnerships'],
  clips: [{ key: 'cr-idea', label: 'Add to a piece', icon: 'lightbulb', types: ['content_piece'], field: 'hook', title: 'Which piece?' }],
  start: {
    subtitle: 'A brand, a piece, or what you want done.',
    company: { title: 'Open a brand', sub: 'Who is there and what you make for them' },
    lists: [
      { icon: 'dollar', title: 'Brand deals', sub: 'What is agreed, and what it adds up to', ask: 'brand deals' },
      { icon: 'video', title: 'Pieces', sub: 'What you are making', ask: 'pieces' },
    ],
    samples: ['My day', 'brand deals over 5k', 'pieces'],
    hints: { brand: 'company', brands: 'company', sponsor: 'company', sponsors: 'company' },
    howto: [],
  },
  types: [
    {
      type: 'creator_channel',
      called: ['Channels', 'Channel'],
      icon: 'video',
      description: 'Where you publish, with its figures and rates',
      hero: ['platform', 'followers', 'avgViews'],
      groups: {
        Channel: { platform: 'pill', handle: '', url: 'url', niche: '', postingCadence: '' },
        Audience: {
          followers: 'number',
          avgViews: 'number',
          avgEngagement: 'percent',
          audienceAge: '',
          audienceSplit: '',
          topCountries: '',
          statsAsOf: 'date',
        },
        Rates: { rateShort: 'currency', rateLong: 'currency', ratePost: 'currency', rateUsage: 'currency' },
      },
    },
    {
      type: 'content_series',
      called: ['Series', 'Series'],
      icon: 'layers',
      description: 'Pieces that belong together',
      groups: { Series: { channel: 'ref:creator_channel', status: 'pill', description: '' } },
    },
    {
      type: 'content_piece',
      called: ['Pieces', 'Piece'],
      icon: 'film',
      description: 'One video, post or issue, from the idea to its figures',
      hero: ['status', 'publishDate', 'views'],
      groups: {
        Piece: { channel: 'ref:creator_channel', series: 'ref:content_series', platform: 'pill', format: 'pill', status: 'pill' },
        'Going out': { publishDate: 'date', publishTime: '', url: 'url' },
        Brand: { sponsored: 'pill', deal: 'ref:brand_deal' },
        Result: { views: 'number', likes: 'number' },
        Words: { hook: '', repurposedFrom: 'ref:content_piece' },
      },
    },
    {
      type: 'brand_deal',
      called: ['Brand deals', 'Brand deal'],
      icon: 'handshake',
      description: 'What a brand pays for, and until when it is due',
      hero: ['status', 'rate', 'draftDue'],
      groups: {
        Deal: { brand: 'ref:company', contactPerson: 'ref:contact', channel: 'ref:creator_channel', status: 'pill' },
        Money: { rate: 'currency', paidSoFar: 'currency', invoiceNumber: '', invoiceDate: 'date', paymentDue: 'date' },
        Dates: { draftDue: 'date', publishBy: 'date', deliverableDue: 'date', exclusivityUntil: 'date' },
        Deliverables: { deliverables: '', usageTerms: '' },
      },
    },
  ],
  pageLayouts: {
    creator_channel: [
      { type: 'creator_calendar', enabled: true, w: 8, h: 7 },
      { type: 'entity_details', enabled: true, w: 4, h: 5 },
      { type: 'creator_kit', enabled: true, w: 8, h: 6 },
      { type: 'creator_due', enabled: true, w: 4, h: 4 },
    ],
    content_series: [
      { type: 'creator_calendar', enabled: true, w: 8, h: 7 },
      { type: 'entity_details', enabled: true, w: 4, h: 4 },
    ],
    content_piece: [
      { type: 'entity_details', enabled: true, w: 6, h: 5 },
      { type: 'creator_cuts', enabled: true, w: 6, h: 4 },
      { type: 'notes', enabled: true, w: 6, h: 3 },
      { type: 'activities', enabled: true, w: 6, h: 3 },
    ],
    brand_deal: [
      { type: 'creator_deal', enabled: true, w: 6, h: 5 },
      { type: 'entity_details', enabled: true, w: 6, h: 5 },
      { type: 'notes', enabled: true, w: 6, h: 3 },
      { type: 'creator_due', enabled: true, w: 6, h: 4 },
      { type: 'activities', enabled: true, w: 6, h: 3 },
    ],
  },
  // From a brand to what is made for it.
  addedPages: { company: { id: 'pg_brand', label: 'Brand deals', cards: { related_records: [1, 1, 8, 6] } } },
  assistantPrompts: [
    {
      name: 'brand_deals_due',
      description: 'What is due to brands, and what they owe.',
      arguments: [{ name: 'days', description: 'How many days ahead (default 7)', required: false }],
      template:
        'Page through the brand_deal records. List the drafts, posts and deliverables that are overdue or due within {{days}} days, then the invoices whose paymentDue has passed. Offer to add a task for each.',
    },
  ],
  prompts: [
    {
      name: 'Pitch to a brand',
      prompt:
        'Write a pitch of at most 120 words to {{contact}} at {{company}}: one idea for a piece that fits their customers and my audience, one figure that shows it works, and a question that is easy to answer.',
    },
    {
      name: 'Three hooks',
      prompt:
        'Write three opening lines for the piece: a question, a claim that surprises, and a moment in the middle of the story. At most 15 words each.',
      showOnContact: false,
    },
  ],
  sample: {
    creator_channel: [
      {
        name: 'Larch & Lathe',
        platform: 'YouTube',
        handle: '@larchandlathe',
        niche: 'Woodworking for small flats',
        followers: 48200,
        avgViews: 21000,
        avgEngagement: 5.4,
        postingCadence: 'Weekly',
        rateLong: 2400,
        rateShort: 600,
      },
    ],
    content_series: [{ name: 'One board, one evening', channel: 'Larch & Lathe', status: 'Running' }],
    content_piece: [
      {
        name: 'A shelf from one board',
        channel: 'Larch & Lathe',
        series: 'One board, one evening',
        platform: 'YouTube',
        format: 'Video',
        status: 'Published',
        views: 34100,
        likes: 2100,
      },
      {
        name: 'A stool without screws',
        channel: 'Larch & Lathe',
        series: 'One board, one evening',
        platform: 'YouTube',
        format: 'Video',
        status: 'Editing',
        sponsored: 'Yes',
        deal: 'Brightwater glue, autumn',
      },
    ],
    brand_deal: [
      {
        name: 'Brightwater glue, autumn',
        brand: 'Brightwater',
        channel: 'Larch & Lathe',
        status: 'In production',
        rate: 2400,
        deliverables: 'One video with 60 seconds of the product\nTwo Shorts\nUsage for 90 days',
      },
    ],
  },
});
