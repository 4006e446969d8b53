import type { App } from '#core/server/app.ts';
import { isInactive } from '#book/contacts/shared/contact-status.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { pick, type AccountPartner } from '../shared/account-partners.ts';
import type { Partner } from '../shared/company.ts';

export interface PartnersAsked {
  toOthers?: boolean;
  all?: boolean;
}

/** Colleagues are not told by `toOthers` whom a deal that the user keeps to themselves names. With `all`, none is one too many. */
export async function forAccount(
  { store }: App,
  accountId: string,
  { toOthers = false, all = false }: PartnersAsked = {},
): Promise<AccountPartner[]> {
  const cid = accountId.slice(0, 80);
  if (!cid) return [];
  const isTold = (record: Opportunity | Partner | Contact): boolean => !isUnderReview(record) && !(toOthers && record.teamSyncOff);
  const opps = (await store.find('opportunity', { companyId: cid })).filter(isTold);
  const linkedTo = new Map([cid, ...opps.map(({ id }) => id)].map((id) => [id, store.getLinked(id)]));
  const named = [...[...linkedTo.values()].flat(), ...opps.flatMap(({ partnerId }) => partnerId || [])];
  const records = new Map(
    store
      .findLeanIds('partner', named)
      .filter(isTold)
      .map((partner) => [partner.id, partner]),
  );
  const people = records.size ? await store.findAny('contact', { partnerId: [...records.keys()] }) : [];
  const contacts = all ? people : people.filter((person) => isTold(person) && !isInactive(person));
  return pick({ cid, opps, linkedTo, partnerOf: (id) => records.get(id), contacts, all });
}
