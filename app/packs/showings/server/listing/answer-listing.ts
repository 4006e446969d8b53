import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { typedAddress } from '#core/shared/typed-recipients.ts';
import { listingAgents, listings, places } from '#packs/homes/server/door.ts';
import { dayPlace, pickPlaces } from '#packs/homes/shared/places.ts';
import { bookShowing, changeShowing, listingShowings } from '../../shared/listing-showings.ts';
import { bookOnce, removeShowing, resend } from './booking.ts';
import { showingsOf } from './days.ts';

const id = z.string().optional();
const typed = z.string().trim().max(300).optional();
const words = z.string().trim().max(2000).default('') as z.ZodType<string>;
const booking = {
  listingId: z.string(),
  listingType: words,
  date: z.iso.date('A showing needs a date.'),
  time: words,
  agentName: words,
  agentEmail: words,
  agentPhone: words,
  brokerage: words,
  notes: words,
  source: words,
};
const leastTyped = 3;
const mostPicked = 60;

export const answerListing: Answered[] = [
  answer(listingShowings, { listingId: id, agentContactId: id, companyId: id }, async (of, app) => {
    const listing = of.listingId ? app.use(listings)._bzFindListing(of.listingId) : undefined;
    const own = listing && (await app.use(listingAgents)._lsMine(app.loadConfig(), listing));
    return { ok: true, showings: await showingsOf(app, of), ...(own && { own }) };
  }),
  answer(bookShowing, booking, (sent, app) => {
    if (!sent.agentName && !sent.agentEmail) return refuse(400, 'Who booked it? A name or an email.');
    const agentEmail = typedAddress(sent.agentEmail);
    // Her mail and her page's link would reach nobody, and a booking's address can't be changed.
    if (sent.agentEmail && !isFullAddress(agentEmail)) return refuse(400, `${sent.agentEmail} is no email address.`);
    return bookOnce(app, { ...sent, agentEmail });
  }),
  answer(changeShowing, { id: z.string(), action: z.enum(['resend', 'delete']) }, async ({ id: dayId, action }, app) => {
    await (action === 'delete' ? removeShowing(app, dayId) : resend(app, dayId));
    return { ok: true };
  }),
  answer(
    dayPlace,
    { q: typed, address: typed, town: typed, create: z.boolean().optional() },
    async ({ q = '', address = '', town, create }, app) => {
      if (create) return { ok: true, ...(await app.use(places).at(address, town)) };
      if (q.length < leastTyped) return refuse(400, `Type at least ${leastTyped} letters.`);
      return { ok: true, matches: await app.use(places).like(q) };
    },
  ),
  answer(pickPlaces, { q: typed }, async ({ q = '' }, app) => {
    const { places: named } = await app.use(places).named(q, mostPicked);
    // A whole address that is pasted names its state and zip as well.
    return { ok: true, places: named.length || q.length < leastTyped ? named : await app.use(places).like(q) };
  }),
];
