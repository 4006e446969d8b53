// An accepted offer goes on as a contract, with all that it says already.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { turns } from '#zones/hub/server/door.ts';
import type { Offer } from '../shared/home-records.ts';
import { contactIdOf, homeLabel, idOf } from '../shared/listing.ts';
import { isOpen, startContract, type Transaction } from '../shared/transaction.ts';
import { listingAgents, listings } from './door.ts';

const isWaived = (words: unknown): boolean => /^(?:waived?|no|none)\b/i.test(text(words));

/** The user sells their own listings, and buys with those who look for a home through them. */
async function sideOf(app: App, offer: Offer): Promise<string> {
  const listing = app.use(listings)._bzFindListing(idOf(offer.listingRef));
  const isSeller = listing && (await app.use(listingAgents)._lsMine(app.loadConfig(), listing)).mine;
  const isOwnBuyer =
    !text(offer.buyerAgent) && text(offer.buyerRef) && (await app.store.find('buyer_need', { buyerRef: offer.buyerRef! })).length;
  if (!isSeller) return 'Buyer';
  return isOwnBuyer ? 'Both' : 'Seller';
}

/** The agent at the other side, whom the commission is split with. */
function otherAgent(app: App, side: string, offer: Offer): Pick<Transaction, 'coAgent' | 'coAgentRef'> {
  if (side === 'Seller') return { coAgent: text(offer.buyerAgent), coAgentRef: text(offer.buyerAgentRef) };
  const listing = side === 'Buyer' && app.use(listings)._bzFindListing(idOf(offer.listingRef));
  if (!listing) return {};
  const { id, name } = app.use(listingAgents)._lsListingAgent(listing);
  return { coAgent: name, coAgentRef: id && `contact:${id}` };
}

async function contractOf(app: App, offer: Offer): Promise<string> {
  const { store } = app;
  const listingRef = text(offer.listingRef);
  const standing = listingRef ? (await store.find('transaction', { listingRef })).find(isOpen) : undefined;
  if (standing) return standing.id;
  const listing = app.use(listings)._bzFindListing(idOf(listingRef));
  const { buyer = '', buyerRef = '', property = '', propertyRef = '', closingDateRequested = '' } = offer;
  const [seller, sellerRef] = [firstText(listing ?? {}, 'seller'), firstText(listing ?? {}, 'sellerRef')];
  const side = await sideOf(app, offer);
  const contract: Transaction = {
    id: newId('Tran-'),
    name: property || (listing && homeLabel(listing)) || firstText(offer, 'name'),
    listing: firstText(offer, 'listing'),
    listingRef,
    property,
    propertyRef,
    buyer,
    buyerRef,
    seller,
    sellerRef,
    side,
    ...otherAgent(app, side, offer),
    transactionStatus: 'Under contract',
    salePrice: offer.offerAmount ?? '',
    acceptedDate: localDay(new Date(app.now())),
    closingDate: closingDateRequested,
    milestoneStatus: {
      ...(isWaived(offer.inspectionContingency) && { inspection: 'waived' }),
      ...(isWaived(offer.appraisalContingency) && { appraisal: 'waived' }),
      ...(isWaived(offer.financingContingency) && { financing: 'waived' }),
    },
  };
  await store.put('transaction', contract);
  for (const other of [
    idOf(listingRef),
    idOf(propertyRef),
    contactIdOf(buyerRef),
    contactIdOf(sellerRef),
    contactIdOf(contract.coAgentRef),
  ])
    if (other) await store.link(contract.id, other);
  return contract.id;
}

export const answerContract: Answered = answer(startContract, { offerId: z.string() }, async ({ offerId }, app) => {
  const offer = app.store.get('offer', offerId);
  if (!offer) return refuse(404, 'That offer is not on file any more.');
  return { ok: true, id: await app.use(turns)(`contract on ${text(offer.listingRef) || offerId}`, () => contractOf(app, offer)) };
});
