/** The cards of a showing day's record, and the showings of a listing; what draws them comes when one is first opened. */
import { ask } from '#core/page/ask.ts';
import { type Loader, loader, on } from '#core/page/handlers.ts';
import { registerSection } from '#core/page/sections.ts';
import { unreadFor } from '#core/page/unread-card.ts';
import { packCards } from '#packs/homes/shared/pack-cards.ts';
import { dayFeedback } from '../shared/day-feedback.ts';
import { listingShowings, type ShowingsOf } from '../shared/listing-showings.ts';
import { questionBank } from '../shared/questions.ts';
import type { Showings } from './listing/showings.ts';

export const cards: Loader<typeof import('./record-cards/index.ts')> = loader(() => import('./record-cards/index.ts'));
const ofListing: Loader<typeof import('./listing/index.ts')> = loader(() => import('./listing/index.ts'));

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** The showings of a home, of an agent or of an agency, or why they could not be read. */
    ls?: Showings | string;
    lsScope?: 'agent' | 'agency';
  }
}

const dayCard = { fits: ['showing_day'], tables: ['showing_day'] };
for (const name of ['sd_stops', 'zevir_questions', 'sd_feedback', 'listing_showings']) packCards.add(name);

registerSection({
  ...dayCard,
  type: 'sd_stops',
  label: 'Stops',
  desc: 'The homes of the day, who is coming, and the page on which they rate them',
  defaultSize: { w: 7, h: 7 },
  async loadEntity({ id, record }) {
    const { readKept, readPeople } = await cards();
    const [sdPeople, sdKept] = await Promise.all([readPeople(id), readKept(record)]);
    return { sdPeople, sdKept };
  },
  renderEntity: (context) => cards.loaded?.drawDay(context) ?? '',
  afterRender: ({ id }) => void on._sdZoneLine(id),
});

registerSection({
  ...dayCard,
  type: 'zevir_questions',
  label: 'Vozi Zevir questions',
  desc: 'What your buyers are asked about each home',
  defaultSize: { w: 5, h: 5 },
  async loadEntity() {
    const [answer] = await Promise.all([ask(questionBank, {}), cards()]);
    return { vqBank: answer.ok ? answer.bank : answer.error };
  },
  renderEntity: (context) => cards.loaded?.drawQuestions(context) ?? '',
});

registerSection({
  type: 'sd_feedback',
  label: 'Feedback',
  desc: 'What buyers said of the homes they saw',
  defaultSize: { w: 7, h: 5 },
  fits: ['showing_day', 'contact'],
  tables: ['showing'],
  async loadEntity({ type, id }) {
    const forContact = type === 'contact';
    if (forContact && !on._reZonesOn()) return {};
    const [answer] = await Promise.all([ask(dayFeedback, forContact ? { contactId: id } : { recordId: id }), cards()]);
    return { sdFb: answer.ok ? { forContact, days: answer.days, advice: answer.advice } : answer.error };
  },
  renderEntity: ({ id, sdFb }) => (sdFb && cards.loaded?.drawFeedback(id, sdFb)) || '',
});

const scopes = { contact: 'agent', company: 'agency' } as const;
registerSection({
  type: 'listing_showings',
  label: 'Showings of this home',
  desc: 'Who books this home for their buyers, how they get in, and what was said',
  defaultSize: { w: 7, h: 6 },
  fits: ['carried', 'contact', 'company'],
  tables: ['showing_day', 'showing'],
  async loadEntity({ type, id }) {
    if (type === 'property' || !on._reZonesOn()) return {};
    const lsScope = type === 'contact' || type === 'company' ? scopes[type] : undefined;
    const of: ShowingsOf = lsScope === 'agent' ? { agentContactId: id } : lsScope ? { companyId: id } : { listingId: id };
    const [answer] = await Promise.all([ask(listingShowings, of), ofListing()]);
    return { ls: answer.ok ? { showings: answer.showings, own: answer.own } : answer.error, ...(lsScope && { lsScope }) };
  },
  count: ({ ls }) => (typeof ls === 'object' && ls.showings.length) || undefined,
  renderEntity({ type, id, record, ls, lsScope }) {
    if (!ls || !ofListing.loaded) return '';
    if (typeof ls === 'string') return unreadFor(ls, 'listing_showings');
    if (lsScope === 'agent' && !ls.showings.length) return '';
    return ofListing.loaded._lsCardHtml(type, id, record, lsScope ?? 'listing', ls);
  },
});
