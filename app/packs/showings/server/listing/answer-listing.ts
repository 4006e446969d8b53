import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { places } from '#packs/homes/server/door.ts';
import { dayPlace, pickPlaces } from '#packs/homes/shared/places.ts';
import { listingShowings } from '../../shared/listing-showings.ts';
import { showingsOf } from './days.ts';

const id = z.string().optional();
const typed = z.string().trim().max(300).optional();
const leastTyped = 3;
const mostPicked = 60;

export const answerListing: Answered[] = [
  answer(listingShowings, { listingId: id, agentContactId: id, companyId: id }, async (of, app) => ({
    ok: true,
    showings: await showingsOf(app, of),
  })),
  answer(dayPlace, { q: typed, address: typed, create: z.boolean().optional() }, async ({ q = '', address = '', create }, app) => {
    if (create) return { ok: true, ...(await app.use(places).at(address)) };
    if (q.length < leastTyped) return refuse(400, `Type at least ${leastTyped} letters.`);
    return { ok: true, matches: await app.use(places).like(q) };
  }),
  answer(pickPlaces, { q: typed }, async ({ q = '' }, app) => ({
    ok: true,
    places: (await app.use(places).named(q, mostPicked)).places,
  })),
];
