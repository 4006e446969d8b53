import type { App } from '#core/server/app.ts';
import { pick, type AccountPartner } from '../shared/account-partners.ts';

export async function forAccount({ store }: App, accountId: string): Promise<AccountPartner[]> {
  const cid = accountId.slice(0, 80);
  if (!cid) return [];
  const opps = await store.find('opportunity', { companyId: cid });
  const linkedTo = new Map([cid, ...opps.map(({ id }) => id)].map((id) => [id, store.getLinked(id)]));
  const named = [...[...linkedTo.values()].flat(), ...opps.flatMap(({ partnerId }) => partnerId || [])];
  const records = new Map(store.findLeanIds('partner', named).map((partner) => [partner.id, partner]));
  const contacts = records.size ? await store.findAny('contact', { partnerId: [...records.keys()] }) : [];
  return pick({ cid, opps, linkedTo, partnerOf: (id) => records.get(id), contacts });
}
