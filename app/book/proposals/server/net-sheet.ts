import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { isTableName, tableName, type TableName } from '#core/shared/records.ts';
import { readValue, whyUnread } from '#book/records/shared/typed-field.ts';
import { askingPrice, assumptionLabels, dealMoney, type NetSheet, ofPrice, saveNetSheet } from '../shared/net-sheet.ts';

const offers = tableName('offer');
const labels = new Map(Object.entries({ ...assumptionLabels, price: 'Sale price' }));
const listing = { type: z.custom<TableName>((type) => typeof type === 'string' && isTableName(type)), id: z.string() };
const gone = 'This listing is not on file any more.';

export const answerNetSheet: Answered[] = [
  answer(dealMoney, listing, async ({ type, id }, { store }) => {
    const named = await store.find(offers, { listingRef: `${type}:${id}` });
    const record = store.get(tableName(type), id);
    return record
      ? { ok: true, record, offers: store.findLeanIds(offers, [...named.map((offer) => offer.id), ...store.getLinked(id)]) }
      : refuse(404, gone);
  }),
  answer(saveNetSheet, { ...listing, netSheet: z.record(z.string(), z.string()) }, async ({ type, id, netSheet: typed }, { store }) => {
    const record = store.get(tableName(type), id);
    if (!record) return refuse(404, gone);
    const sheet = new Map(Object.entries((record['netSheet'] ?? {}) as NetSheet));
    for (const [key, text] of Object.entries(typed).filter(([name]) => labels.has(name))) {
      const kind = /Pct$|Per1000$/.test(key) ? 'percent' : 'currency';
      const share = kind === 'currency' && key !== 'price' ? ofPrice(text.trim(), sheet.get('price') ?? askingPrice(record)) : undefined;
      const amount = share ?? readValue(key, kind, text);
      // Some agents ask a fixed fee, which is no share of the price.
      if (amount === undefined || (key.endsWith('Pct') && Number(amount) > 100))
        return refuse(400, `${labels.get(key)}: ${whyUnread(kind, text)}`);
      if (amount === '') sheet.delete(key);
      else sheet.set(key, Number(amount));
    }
    await store.patch(tableName(type), id, { netSheet: Object.fromEntries(sheet) });
    return { ok: true };
  }),
];
