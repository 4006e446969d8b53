import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { text } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { buyerMatches, type BuyerMatches } from '../../shared/start-routes.ts';
import { sentHomes } from '../mails/sent-homes.ts';
import { searches } from '../matching/searches.ts';

/** Each home that fits one of the buyer's searches, as well as it fits the best of them. */
export const answerBuyerMatches: Answered = answer(buyerMatches, { contact: z.string() }, async ({ contact: contactId }, app) => {
  const contact = app.store.get('contact', contactId);
  if (!contact) return refuse(404, 'That buyer is not on file any more.');
  const { _bnMatches, _bnNeedsForContact } = app.use(searches);
  const needs = await _bnNeedsForContact(contactId);
  const had = app.use(sentHomes)._mqSentMap().get(contactId);
  const best = new Map<string, BuyerMatches['rows'][number]>();
  for (const need of needs)
    for (const row of (await _bnMatches(need)).rows) {
      const status = had?.get(row.id)?.status;
      if (row.score > (best.get(row.id)?.score ?? -1)) best.set(row.id, { ...row, ...(status && { sent: { status } }) });
    }
  return {
    ok: true,
    contactId,
    name: personName(contact) || text(contact.email) || 'A buyer',
    email: text(contact.email),
    searches: needs.length,
    rows: [...best.values()].toSorted((a, b) => b.score - a.score || a.address.localeCompare(b.address)),
  };
});
