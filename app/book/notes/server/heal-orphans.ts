import type { App } from '#core/server/app.ts';

/** Moves notes that were filed on a company that does not exist to the partner they were meant for; gives their number. */
export async function healOrphans({ store }: App): Promise<number> {
  const partners = new Set(store.findLite('partner', []).map(({ id }) => id));
  if (!partners.size) return 0;
  await store.findLiteWarm('note', ['entityType', 'entityId']);
  const onPartners = store
    .findLite('note', ['entityType', 'entityId'])
    .filter(({ entityType, entityId }) => entityType === 'company' && partners.has(String(entityId)));
  if (!onPartners.length) return 0;
  await store.findLiteWarm('company', ['companyId']);
  const companies = new Set(store.findLite('company', ['companyId']).flatMap(({ id, companyId }) => [id, String(companyId)]));
  const astray = onPartners.filter(({ entityId }) => !companies.has(String(entityId)));
  for (const { id } of astray) {
    const moved = { entityType: 'partner', companyId: undefined, refiledAt: new Date().toISOString() };
    await store.patch('note', id, moved, { actor: 'system', reason: 'filed on the partner it names' });
  }
  return astray.length;
}
