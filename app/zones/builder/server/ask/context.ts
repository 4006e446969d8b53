// What is known around a zone when its chat and its business case are made.
import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { tableName } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import { nameOf, type Document } from '#book/documents/shared/document.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { zoneCampaigns, type ZoneCampaign } from '#zones/campaigns/server/door.ts';
import type { Product } from '#zones/campaigns/shared/items.ts';
import { zoneDefaults } from '#zones/defaults/server/door.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { allowed, chosen, chunks, isOrg, RES_MAX_DOCS, type Piece } from '../../shared/ask/rules.ts';
import { productInfo } from '../product.ts';

export interface Ticked {
  id: string;
  filename: string;
  chars: number;
  pieces: Piece[];
  /** Of the account, and not of the organization. */
  account: boolean;
}
export interface AskContext {
  product: string;
  productInfo: string;
  products: Product[];
  industry: string;
  industryOf(companyId: string): string;
  seller: string;
  company: string;
  email: string;
  sums?: ZoneCampaign['sums'];
  /** The zone's own ticks, and the pieces of all documents that find room. */
  documents: Ticked[];
  ids: string[];
  pieces: Piece[];
}
export type Surroundings = Omit<AskContext, 'documents' | 'ids' | 'pieces'>;
type About = Pick<Zone, 'id' | 'entityType' | 'entityId'>;

/** The pieces of a document, cut once for each text that it had. */
export const documentPieces: Service<(document: Document) => Piece[]> = service('the pieces of documents');
export function makeDocumentPieces(): NonNullable<(typeof documentPieces)['type']> {
  const kept = new Map<string, { stamp: string; pieces: Piece[] }>();
  const most = 400;
  return (document) => {
    const stamp = [document.updatedAt, document.textExtractedAt, nameOf(document)].join('|');
    const known = kept.get(document.id);
    if (known?.stamp === stamp) return known.pieces;
    const pieces = chunks(nameOf(document), document.extractedText ?? '');
    if (kept.size >= most) kept.delete(kept.keys().next().value ?? '');
    kept.set(document.id, { stamp, pieces });
    return pieces;
  };
}

async function read(app: App, ids: readonly string[], zone: About): Promise<Ticked[]> {
  const found: Ticked[] = [];
  for (const id of ids.slice(0, RES_MAX_DOCS)) {
    await pause();
    const document = app.store.get('document', id);
    if (!document || !allowed(document, { ...zone, entityType: zone.entityType || 'company' })) continue;
    const pieces = app.use(documentPieces)(document);
    const chars = document.textLength ?? document.extractedText?.trim().length ?? 0;
    found.push({ id, filename: nameOf(document), chars, pieces, account: !isOrg(document) });
  }
  return found;
}

export function tickedDocuments(app: App, zone: Zone): Promise<Ticked[]> {
  return read(app, zone.askDocs ?? [], zone);
}

/** Equal lists have equal keys. */
export function docKey(ids: readonly string[]): string {
  return createHash('sha256').update(ids.join('\n')).digest('hex').slice(0, 16);
}

/** All but the documents, which a preview does without. */
export async function surroundings(app: App, zone: About): Promise<Surroundings> {
  const { store, loadConfig } = app;
  const config = loadConfig();
  const industryOf = (companyId: string): string => firstText(store.get('company', companyId) ?? {}, 'companyIndustry').slice(0, 80);
  const [campaign, records] = await Promise.all([
    app
      .use(zoneCampaigns)(zone.id)
      .catch(() => null),
    store.find(tableName('product')).catch(() => []),
  ]);
  const products = records
    .map((one): Product => ({ id: one.id, name: firstText(one, 'name'), aliases: firstText(one, 'aliases') }))
    .filter(({ name }) => name);
  const sold = products.find(({ id, name }) => campaign?.productId && (id || name) === campaign.productId);
  const account = (zone.entityType || 'company') === 'company' ? (zone.entityId ?? '') : '';
  return {
    product: campaign?.productName || sold?.name || (products.length === 1 ? products[0]?.name : '') || '',
    productInfo: productInfo(app),
    products,
    industry: campaign?.industry || industryOf(account),
    industryOf,
    seller: ownName(config).slice(0, 80),
    company: firstText(config, 'myCompany', 'orgName', 'companyName').slice(0, 80),
    email: (config.userEmail ?? '').toLowerCase(),
    sums: campaign?.sums,
  };
}

export async function ctxFor(app: App, zone: Zone): Promise<AskContext> {
  const [around, documents] = await Promise.all([surroundings(app, zone), tickedDocuments(app, zone).catch((): Ticked[] => [])]);
  const shared = app.use(zoneDefaults).forZone({}, 'ask');
  // What every zone answers from comes after this zone's own ticks.
  const others = await read(
    app,
    shared.filter((id) => !zone.askDocs?.includes(id)),
    zone,
  ).catch((): Ticked[] => []);
  return { ...around, documents, ...chosen([...documents, ...others]) };
}
