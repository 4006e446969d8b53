// The questions about a home, as its agent writes them: each change lands among what buyers asked meanwhile.
import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { clipQuestion, faqHomes, saveFaq, type FaqChange } from '../shared/faq.ts';
import type { HomeQuestion } from '../shared/home-records.ts';
import { listings, places } from './door.ts';
import { questionKey } from './zones/questions.ts';

const gone = 'That home is not on file any more.';
const mostHomes = 60;
const [longestQuestion, longestAnswer] = [300, 1000];

const stored = (faq: readonly HomeQuestion[] | undefined): HomeQuestion[] =>
  (faq ?? []).filter((one) => one?.q).map((one) => ({ ...one, key: one.key || questionKey(one.q!) }));

export function changedFaq(faq: readonly HomeQuestion[] | undefined, { rows, removed }: Omit<FaqChange, 'id'>, at: string): HomeQuestion[] {
  // A question that was emptied is taken off, too.
  const emptied = rows.flatMap(({ key, q = '' }) => (key && !q.trim() ? key : []));
  const next = stored(faq).filter(({ key = '' }) => !removed.includes(key) && !emptied.includes(key));
  for (const { key: before = '', q = '', a = '', public: isPublic, source } of rows) {
    const key = questionKey(q);
    if (!key) continue;
    const own = next.findIndex((one) => one.key === before);
    const same = next.findIndex((one) => one.key === key);
    // Reworded into another that stands already, it is that one.
    if (own >= 0 && same >= 0 && own !== same) next.splice(own, 1);
    const known = next.find((one) => one.key === key) ?? (own >= 0 ? next[own] : undefined);
    const written = {
      key,
      q: q.trim().slice(0, longestQuestion),
      a: a.trim().slice(0, longestAnswer),
      public: isPublic === true,
      updatedAt: at,
    };
    if (known) Object.assign(known, written);
    else next.push({ ...written, source: source === 'buyer' ? 'buyer' : 'agent', at });
  }
  return next;
}

const text = z.string().optional();

export const answerFaq: Answered[] = [
  answer(
    saveFaq,
    {
      id: z.string(),
      rows: z.array(z.object({ key: text, q: text, a: text, public: z.boolean().optional(), source: text })),
      removed: z.array(z.string()),
    },
    async ({ id, ...change }, app) => {
      const listing = app.use(listings)._bzFindListing(id);
      if (!listing) return refuse(404, gone);
      const faq = changedFaq(listing.faq, change, new Date(app.now()).toISOString());
      await app.store.patch(listing._type, id, { faq });
      return { ok: true, faq };
    },
  ),
  answer(clipQuestion, { id: z.string(), q: z.string().trim().min(1) }, async ({ id, q }, app) => {
    const listing = app.use(listings)._bzFindListing(id);
    if (!listing) return refuse(404, gone);
    const before = stored(listing.faq);
    const question = q.slice(0, longestQuestion);
    if (before.some(({ key }) => key === questionKey(question))) return { ok: true, faq: before, already: true };
    const rows = [{ q: question, public: true, source: 'buyer' }];
    const faq = changedFaq(listing.faq, { rows, removed: [] }, new Date(app.now()).toISOString());
    await app.store.patch(listing._type, id, { faq });
    return { ok: true, faq };
  }),
  answer(faqHomes, { q: text }, async ({ q = '' }, app) => {
    const { places: found, total } = await app.use(places).named(q, mostHomes, 'listing');
    return { ok: true, homes: found.map(({ type, id, label, sub }) => ({ type, id, label, sub })), total };
  }),
];
