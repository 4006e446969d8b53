import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { accountIdOf, accountWith, dealsAt, peopleAt } from '#book/companies/server/door.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { categoryOf } from '../../shared/document-category.ts';
import {
  documentsFor,
  listDocuments,
  orgShelf,
  ownerOf,
  shelfDocuments,
  type Document,
  type ListedDocument,
  type Owner,
} from '../../shared/document.ts';
import { recordOf } from '../vault/tree.ts';

export const heavyFields: string[] = ['extractedText', 'thumb'];

/** A listed document's category; one that only its name told so far is stored, without anybody waiting. */
export function _catHeal({ store }: App, document: Parameters<typeof categoryOf>[0] & { id: string }): string {
  const docCategory = categoryOf(document);
  if (docCategory && !document.docCategory) store.patch('document', document.id, { docCategory }, { actor: 'system' }).catch(() => {});
  return docCategory;
}

/** Picks by name, so that the heavy fields are never read. */
function listed(app: App, document: Document): ListedDocument {
  const light = Object.keys(document).filter((field) => !heavyFields.includes(field)) as (keyof Document)[];
  const textLength = document.textLength ?? (document.textExtractedAt ? (document.extractedText?.length ?? 0) : 0);
  return {
    ...Object.fromEntries(light.map((field) => [field, document[field]])),
    id: document.id,
    textLength,
    // The name of a heavy field tells that it is there, without a look at it.
    ...('thumb' in document && { hasThumb: true }),
    docCategory: _catHeal(app, document),
  };
}

const newestFirst = (documents: ListedDocument[]): ListedDocument[] =>
  documents.toSorted((a, b) => (b.uploadedAt ?? '').localeCompare(a.uploadedAt ?? ''));

export async function documentsOf(app: App, { entityType, entityId }: Owner): Promise<ListedDocument[]> {
  const found = await app.store.findAny('document', { entityId: [entityId], companyId: [entityId] });
  const own = found.filter((one) => ownerOf(one).entityType === entityType && ownerOf(one).entityId === entityId);
  return newestFirst(own.map((one) => listed(app, one)));
}

/** The records that lend their documents: to an account its people and deals, to any other record its account. */
async function relatives(app: App, owner: Owner): Promise<Map<string, { type: string; name: string }>> {
  const { store } = app;
  if (!isAccount(owner.entityType)) {
    const account = accountWith(store, accountIdOf(store, recordOf(app, owner) ?? { id: '' }));
    return new Map(account ? [[account.id, account]] : []);
  }
  const found = new Map<string, { type: string; name: string }>();
  const account = { type: owner.entityType, id: owner.entityId };
  for (const person of await peopleAt(store, account)) found.set(person.id, { type: 'contact', name: displayName('contact', person) });
  for (const deal of await dealsAt(store, account.id)) found.set(deal.id, { type: 'opportunity', name: firstText(deal, 'name') });
  return found;
}

export async function borrowedBy(app: App, owner: Owner): Promise<ListedDocument[]> {
  const lenders = await relatives(app, owner);
  const linked = isAccount(owner.entityType) ? app.store.getLinked(owner.entityId) : [];
  /** What else belongs to an account lends its own too, such as a contract; a list that it is on doesn't. */
  function lenderOf(document: Document): { type: string; name: string } | undefined {
    const { entityType } = ownerOf(document);
    const record = recordOf(app, ownerOf(document));
    const belongs = record && !isAccount(entityType) && accountIdOf(app.store, record) === owner.entityId;
    return belongs ? { type: entityType, name: displayName(entityType, record) } : undefined;
  }
  const found = await app.store.findAny('document', { entityId: [...new Set([...lenders.keys(), ...linked])] });
  const borrowed = found.flatMap((one): ListedDocument[] => {
    const lender = lenders.get(one.entityId ?? '') ?? lenderOf(one);
    return lender ? [{ ...listed(app, one), _relation: lender.type, _relationName: lender.name }] : [];
  });
  return newestFirst(borrowed);
}

/** What is filed on other records and linked with this one, such as a deal's quote among the files of its account. */
export function linkedWith(app: App, id: string): ListedDocument[] {
  const found = app.store.findLeanIds('document', app.store.getLinked(id)).filter(({ entityId }) => entityId !== id);
  return found.map((one) => {
    const owner = ownerOf(one);
    const name = owner.entityType === 'shared_room' ? 'the shared account' : displayName(owner.entityType, recordOf(app, owner) ?? {});
    return { ...listed(app, one), _relation: owner.entityType, _relationName: name };
  });
}

async function withRelated(app: App, owner: Owner): Promise<ListedDocument[]> {
  return [...(await documentsOf(app, owner)).map((one) => ({ ...one, _relation: 'self' })), ...(await borrowedBy(app, owner))];
}

export const answerLists: Answered[] = [
  answer(listDocuments, { entityType: z.string(), entityId: z.string(), includeRelated: z.stringbool().optional() }, async (sent, app) => ({
    ok: true,
    documents: await (sent.includeRelated ? withRelated : documentsOf)(app, sent),
  })),
  answer(documentsFor, { entityId: z.string() }, async ({ entityId }, app) => ({
    ok: true,
    documents: newestFirst((await app.store.find('document', { entityId })).map((one) => listed(app, one))),
  })),
  answer(shelfDocuments, {}, async (_, app) => ({ ok: true, documents: await documentsOf(app, orgShelf) })),
];
