import { makePack } from '#packs/registry/shared/make-pack.ts';
import type { Pack } from '#packs/registry/shared/pack.ts';
import { gridColumns } from './columns.ts';
import { addedPages, pageLayouts } from './layouts.ts';
import { sample } from './sample.ts';
import { types } from './types.ts';

export const REAL_ESTATE: Pack = makePack({
  id: 'real_estate',
  label: 'Real Estate',
  icon: 'home',
  tagline: 'Buyers, homes and showings, each matched with the others',
  description:
    'For agents: every listing is judged against what each buyer looks for, buyers follow their homes on a live page of their own, and a showing day brings back what everybody thought.',
  usesBuiltIn: ['contact', 'company'],
  roles: ['Real estate agent', 'Listing agent', 'Buyer’s agent', 'Broker', 'Transaction coordinator'],
  places: {
    place: { type: 'property', label: 'property' },
    engage: { type: 'on_market', label: 'listing', ref: 'property' },
  },
  clips: [
    { key: 're-need', label: 'Add to a buyer’s search', icon: 'search', types: ['buyer_need'], field: 'notes', title: 'Whose search?' },
    { key: 're-listing', label: 'Add to a listing', icon: 'home', types: ['on_market'], field: 'description', title: 'Which listing?' },
  ],
  start: {
    subtitle: 'A name, a home, or what you want done.',
    find: { title: 'Find someone', sub: 'A buyer or seller and where they stand' },
    company: { title: 'Open a company', sub: 'An office, a lender, a vendor' },
    lists: [
      { icon: 'home', title: 'Listings', sub: 'The homes on the market', ask: 'listings' },
      { icon: 'search', title: 'Buyer searches', sub: 'Who looks for what', ask: 'buyer searches' },
    ],
    samples: ['My day', 'listings under 750k', 'bring up '],
    hints: { client: 'contact', clients: 'contact', seller: 'contact', sellers: 'contact', offer: 'offer', offers: 'offer' },
    howto: [
      { id: 'showing_day', icon: 'car', title: 'Plan a showing day', sub: 'Several homes in one tour' },
      { id: 'open_house', icon: 'door', title: 'Set up an open house', sub: 'The page, the sign-in and the invitations' },
      { id: 'seller_page', icon: 'home', title: 'Create a seller page', sub: 'What your seller sees of the sale' },
      { id: 'add_buyer', icon: 'useradd', title: 'Add a buyer', sub: 'Their search, and a page of their own' },
      {
        id: 'find_home',
        icon: 'link',
        title: 'Find my home link',
        sub: 'Buyers tell you what they want, from a card, a code or your website',
      },
      { id: 'add_seller', icon: 'useradd', title: 'Add a seller', sub: 'Their home, and what they need to tell you' },
    ],
  },
  types,
  pageLayouts,
  addedPages,
  columns: gridColumns,
  prompts: [
    {
      name: 'Describe a home',
      prompt:
        'Write the public description of this listing in 120 words from the facts on its record. Name what a buyer notices first, claim nothing that is not on file, and leave out every word that speaks of who should live there.',
      showOnContact: false,
    },
    {
      name: 'What this buyer wants',
      prompt:
        'From the notes, mails and showing feedback of {{contact}}, say in five lines what this buyer really looks for, what has changed since the search began, and which question would help most at the next showing.',
    },
    {
      name: 'Price talk with a seller',
      prompt:
        'Prepare a talk with the seller about the price: days on the market, showings and their feedback, and what sold nearby, each with its figure. End with one proposal and the reason for it.',
      showOnContact: false,
    },
  ],
  assistantPrompts: [
    {
      name: 'prepare_showings',
      description: 'Get ready for tomorrow’s showings.',
      arguments: [],
      template:
        'Find tomorrow’s showing records with query_records. For each, read get_record_context on the buyer and on the property. In the order of the day, say what the buyer wants, where the home meets and misses that, and two things to point out.',
    },
    {
      name: 'match_buyers',
      description: 'The buyers whom a listing fits.',
      arguments: [{ name: 'listing', description: 'The listing (address or id)', required: true }],
      template:
        'Find the property {{listing}} with search_records and read it. Page through the buyer_need records, and name those whose budget, area and needs it fits, the best first, each with the reason. Offer to draft a mail to them with draft_email.',
    },
  ],
  sample,
});
