import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { dayPlace, listingShowings } from '../../shared/listing-showings.ts';
import { showingsOf } from './days.ts';
import { makePlaceAt, matchingPlaces } from './places.ts';

const id = z.string().optional();
const typed = z.string().trim().max(300).optional();
const leastTyped = 3;

export const answerListing: Answered[] = [
  answer(listingShowings, { listingId: id, agentContactId: id, companyId: id }, async (of, app) => ({
    ok: true,
    showings: await showingsOf(app, of),
  })),
  answer(dayPlace, { q: typed, address: typed, create: z.boolean().optional() }, async ({ q = '', address = '', create }, app) => {
    if (create) return { ok: true, ...(await makePlaceAt(app, address)) };
    if (q.length < leastTyped) return refuse(400, `Type at least ${leastTyped} letters.`);
    return { ok: true, matches: await matchingPlaces(app, q) };
  }),
];
