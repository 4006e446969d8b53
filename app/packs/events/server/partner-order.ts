/** The partners of an event stand in the order in which they were put on it; links alone have none. */
import type { App } from '#core/server/app.ts';
import type { LinkChange } from '#core/server/store.ts';
import { isTableName, tableName, type TableName } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { eventRecords } from './door.ts';

/** The record types that hold partners. */
export function partnerTypes({ use }: App): TableName[] {
  const own = [...use(customTypes).all().keys()].filter((type) => /partner/i.test(type) && isTableName(type));
  return [...new Set(['partner', ...own])].map(tableName);
}

/** Keeps on an event who was put on it after whom. */
export async function followPartners(app: App, { action, a, b }: LinkChange): Promise<void> {
  const { store } = app;
  const [eventId, partner] = partnerTypes(app).some((type) => store.get(type, a)) ? [b, a] : [a, b];
  const event = app.use(eventRecords).byId(eventId);
  if (!event || !partnerTypes(app).some((type) => store.get(type, partner))) return;
  const { partnerOrder: before = [] } = event.rec;
  if (before.includes(partner) === (action === 'link')) return;
  const partnerOrder = action === 'link' ? [...before, partner] : before.filter((one) => one !== partner);
  await store.patch(event.type, eventId, { partnerOrder } as object, { actor: 'system' });
}
