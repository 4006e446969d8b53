import type { App } from '#core/server/app.ts';
import { companies } from '#book/companies/server/door.ts';

/** Moves notes that were filed on a company that does not exist to the partner they were meant for; gives their number. */
export async function healOrphans({ store, use }: App): Promise<number> {
  const partners = new Set(store.findLite('partner', []).map(({ id }) => id));
  if (!partners.size) return 0;
  const onPartners: { id: string; account: string }[] = [];
  await store.eachLite('note', ['entityType', 'entityId'], ({ id, entityType, entityId }) => {
    if (entityType === 'company' && partners.has(String(entityId))) onPartners.push({ id, account: String(entityId) });
  });
  if (!onPartners.length) return 0;
  const astray = onPartners.filter(({ account }) => !use(companies)._hierFind(account));
  for (const { id } of astray) {
    const moved = { entityType: 'partner', companyId: undefined, refiledAt: new Date().toISOString() };
    await store.patch('note', id, moved, { actor: 'system', reason: 'filed on the partner it names' });
  }
  return astray.length;
}
