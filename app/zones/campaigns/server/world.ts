// What a series reads around its zone.
import type { App } from '#core/server/app.ts';
import type { Config } from '#core/shared/config.ts';
import { tableName } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { productInfo } from '#zones/builder/server/door.ts';
import { hasAudience } from '#zones/hub/shared/blocks.ts';
import { closesAt, isCustomerZone, isLive, type Zone } from '#zones/hub/shared/zone.ts';
import { campaignId, type Campaign, type Track } from '../shared/campaign.ts';
import { items, type Product, type ZoneItem } from '../shared/items.ts';
import { lensOf } from '../shared/plan.ts';

export const notEligible = 'A campaign runs on a published customer zone.';

/** The links of a page that is down, or has expired by then, lead nowhere; and what was put away writes to nobody. */
export function eligible(zone: Zone | null | undefined, { now }: App, at: number = now()): zone is Zone {
  return Boolean(
    zone && isLive(zone) && !zone.archivedAt && !(closesAt(zone) < at) && !zone.teamZone && !zone.variant && isCustomerZone(zone),
  );
}

export interface World {
  config: Config;
  products: Product[];
  productInfo: string;
  theirCompany: string;
  theirIndustry: string;
  industryOf(companyId: string): string;
  senderName: string;
  senderCompany: string;
}

/** The company that a zone is on; empty for a zone on another record. */
export const accountOf = ({ entityType, entityId = '' }: Zone): string => ((entityType || 'company') === 'company' ? entityId : '');

export function world(app: App, zone: Zone): World {
  const [config, { store }] = [app.loadConfig(), app];
  const companyOf = (id: string): object => (id ? store.findLiteIds('company', ['companyName', 'companyIndustry'], [id])[0] : {}) ?? {};
  const account = companyOf(accountOf(zone));
  return {
    config,
    products: store
      .getAll(tableName('product'))
      .map(({ id, ...fields }) => ({ id, name: firstText(fields, 'name'), aliases: firstText(fields, 'aliases') }))
      .filter(({ name }) => name),
    productInfo: productInfo(app),
    theirCompany: (zone.content?.companyName || firstText(account, 'companyName') || zone.entityName || '').slice(0, 80),
    theirIndustry: firstText(account, 'companyIndustry').slice(0, 80),
    industryOf: (id) => firstText(companyOf(id), 'companyIndustry'),
    senderName: ownName(config).slice(0, 80) || 'Your account team',
    senderCompany: firstText(config, 'myCompany', 'orgName', 'companyName').slice(0, 80),
  };
}

export type Person = Pick<Track, 'ref' | 'name' | 'role' | 'email' | 'kind' | 'lens'>;

/** Somebody who is on the zone twice, as of two records with one address, counts once. */
export function people({ content }: Zone, kinds?: readonly string[]): Person[] {
  const known = new Set<string>();
  return Object.entries(content?.viewers ?? {}).flatMap(([ref, { name = '', role = '', email = '', kind: given }]) => {
    const [address, kind] = [email.trim().toLowerCase(), given || 'buyer'];
    if (!address.includes('@') || known.has(address) || (kinds && !kinds.includes(kind))) return [];
    known.add(address);
    return { ref, name: name.slice(0, 80), role: role.slice(0, 80), email: address, kind, lens: lensOf(role) };
  });
}

/** The sections that everybody may read; with a reader, theirs too. */
export function sectionsFor({ title, content = {} }: Zone, ref?: string): ZoneItem[] {
  const id = ref && content.viewers?.[ref]?.id;
  const blocks = (content.blocks ?? []).filter((block) => !hasAudience(block) || (id && (block.audIds ?? block.aud)?.includes(id)));
  return items({ title: title ?? '', content: { ...content, blocks } });
}

/** Reads, changes and writes a series in one turn, so that nothing that happened meanwhile is undone. */
export async function change(app: App, roomId: string, edit: (campaign: Campaign) => unknown): Promise<Campaign | null> {
  const campaign = app.store.get('zone_campaign', campaignId(roomId));
  if (!campaign) return null;
  edit(campaign);
  return app.store.put('zone_campaign', campaign, { actor: 'system', onlyChanges: true });
}
