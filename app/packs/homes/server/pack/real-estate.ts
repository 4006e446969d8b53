import { makePack } from '#packs/registry/shared/make-pack.ts';
import type { Pack } from '#packs/registry/shared/pack.ts';
import { pageLayouts } from './layouts.ts';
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
  types,
  pageLayouts,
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
  sample,
});
