/** The cards of a listing: what buyers thought of it, and what they ask. */
import { addToContextMenu, selectionGroups } from '#core/page/context-menu.ts';
import { type Loader, loader, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { registerSection } from '#core/page/sections.ts';
import type { Listing } from '../../shared/home-records.ts';
import { packCards } from '../../shared/pack-cards.ts';
import { _lfbTiles } from './bars.ts';
import './listing.css';

export const listingCode: Loader<typeof import('./index.ts')> = loader(() => import('./index.ts'));
const shortestQuestion = 8;

for (const name of ['listing_feedback', 'listing_faq']) packCards.add(name);

registerSection({
  type: 'listing_feedback',
  label: 'Buyer Feedback',
  desc: 'What buyers thought of the home when they saw it, all of them together',
  defaultSize: { w: 7, h: 4 },
  fits: ['carried'],
  count: ({ record }) => (record as Listing).sdFeedback?.structured?.n || undefined,
  renderEntity({ record }) {
    const { structured, narrative = [] } = (record as Listing).sdFeedback ?? {};
    const notes = narrative.flatMap(({ text }) => (text ? html`<p class="lfb-note">“${text}”</p>` : []));
    return structured?.n ? html`${_lfbTiles(structured.byField)}${notes}` : '';
  },
});

registerSection({
  type: 'listing_faq',
  label: 'FAQ',
  desc: 'What buyers ask about the home, with your answers; the public ones show on their pages',
  defaultSize: { w: 5, h: 4 },
  fits: ['carried'],
  loadEntity: async () => void (await listingCode()),
  count: ({ record }) => (record as Listing).faq?.length || undefined,
  renderEntity: ({ type, id, record }) => listingCode.loaded?.drawFaq(type, id, (record as Listing).faq) ?? '',
});

addToContextMenu(({ selection }) =>
  on._reZonesOn() && selection.trim().length >= shortestQuestion
    ? [{ group: selectionGroups.packs, label: 'Save as a question on a home…', icon: 'home', run: () => on._faqClipOpen() }]
    : [],
);
