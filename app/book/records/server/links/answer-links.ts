import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { tableName } from '#core/shared/records.ts';
import { meantType } from '#book/companies/server/door.ts';
import { deals as dealsDoor } from '#book/deals/server/door.ts';
import { pruneLinks, recordDeals, recordLinks, type LinkEntry } from '../../shared/link-routes.ts';
import { displayName } from '../../shared/record-name.ts';
import { singularLabel } from '../../shared/type-label.ts';
import { customTypes, type AnyFound } from '../door.ts';
import { recordType } from '../record-type.ts';
import { findByIds } from './find-by-id.ts';

/** In which of its fields a deal names the record. */
const dealField: { readonly [type: string]: 'companyId' | 'contactId' | 'partnerId' } = {
  company: 'companyId',
  contact: 'contactId',
  partner: 'partnerId',
};

export const answerLinks: Answered[] = [
  answer(recordLinks, { id: z.string() }, ({ id }, app) => {
    const ids = app.store.getLinked(id);
    const found = findByIds(app.store, ids);
    const links = ids.flatMap((other) => (found.has(other) ? [entryOf(app, found.get(other)!)] : []));
    return { ok: true, links, dangling: ids.length - links.length };
  }),
  answer(pruneLinks, { id: z.string().min(1) }, async ({ id }, { store }) => {
    const ids = store.getLinked(id);
    const found = findByIds(store, ids);
    const dangling = ids.filter((other) => !found.has(other));
    for (const other of dangling) await store.unlink(id, other);
    return { ok: true, pruned: dangling.length };
  }),
  answer(recordDeals, { id: z.string(), type: recordType.optional() }, async ({ id, type: given = 'company' }, app) => {
    const type = meantType(app.store, given, id);
    const field = dealField[type];
    const naming = field ? await app.store.find('opportunity', { [field]: id }) : [];
    const loose = type === 'company' ? await app.use(dealsDoor).dealsOfAccount(id) : [];
    const ids = new Set([...naming.map((deal) => deal.id), ...app.store.getLinked(id), ...loose]);
    const deals = app.store.findLeanIds(tableName('opportunity'), [...ids]);
    return { ok: true, links: deals.map((record) => entryOf(app, { type: tableName('opportunity'), record })) };
  }),
];

function entryOf({ use }: App, { type, record }: AnyFound): LinkEntry {
  const { id } = record;
  const entityLabel = singularLabel(type, use(customTypes).all().get(type));
  return { id, entityId: id, entityType: type, entityLabel, name: displayName(type, record) || id, record };
}
