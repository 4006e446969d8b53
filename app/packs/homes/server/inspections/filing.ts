// Inspections on a home: kept on the listing and on its property, and shown on every Rudi Zadu with that home.
import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isTableName, newId, type Table } from '#core/shared/records.ts';
import type { Document } from '#book/documents/shared/document.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { inspectionKey } from '#zones/builder/shared/buyers.ts';
import { publishing } from '#zones/hub/server/door.ts';
import type { Block, InspectionRow } from '#zones/hub/shared/blocks.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import type { HomeCard } from '../../shared/home-card.ts';
import type { Property } from '../../shared/home-records.ts';
import type { Finding, Inspection, InspectedHome, InspectionResult } from '../../shared/inspection.ts';
import { _siteLive, contactIdOf, homeLabel, listingStatus, propertyIdOf } from '../../shared/listing.ts';
import { _bzBuyers } from '../buyers.ts';
import { buyerPages, listings, personKeys } from '../door.ts';
import type { FoundListing } from '../listings.ts';
import { _bzFitRows, _bzListings } from '../zones/fits.ts';

const mostRows = 40;
const mostItems = 80;
const mostPages = 40;
const reference = /^(listing|property):([\w-]{1,32})$/;

export const _inspKey = (kind: string, when: string): string =>
  `${kind
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()}|${when.trim()}`;
const rowsOf = (record: object | null | undefined): Inspection[] =>
  ((record as { inspections?: Inspection[] } | null | undefined)?.inspections ?? []).filter((row) => row?.key);

interface Home {
  listing?: FoundListing;
  property: Property | null;
}

/** The listing and the property behind a reference; of several listings of a home the live one, else the newest. */
export async function _inspHomeFor(app: App, ref: string): Promise<Home> {
  const [, kind, id = ''] = reference.exec(ref) ?? [];
  const { _bzFindListing, onOffer } = app.use(listings);
  if (kind === 'listing') {
    const listing = _bzFindListing(id);
    return { ...(listing && { listing }), property: listing ? app.store.get('property', propertyIdOf(listing)) : null };
  }
  const property = kind === 'property' ? app.store.get('property', id) : null;
  if (!property) return { property: null };
  // Offers and transactions name an agent and a property too.
  const found = await Promise.all(onOffer().map(({ type }) => app.store.find(type, { propertyRef: `property:${id}` })));
  const live = (record: object): number => Number(_siteLive(listingStatus(record)));
  const [best] = found.flat().toSorted((a, b) => live(b) - live(a) || text(b.createdAt).localeCompare(text(a.createdAt)));
  const listing = best && _bzFindListing(best.id);
  return { ...(listing && { listing }), property };
}

export interface Filing {
  home: string;
  row: Partial<Omit<Inspection, 'pages'>> & { item?: string; url?: string; pages?: string[] };
  pages?: string[];
  docId?: string;
  zoneId?: string;
  contactId?: string;
}

const isResult = (value: unknown): value is InspectionResult => value === 'clear' || value === 'items' || value === 'major';

/** What is now known of an inspection; what its new row leaves empty stays as it was. */
function withNews(
  { row, pages = [], docId, zoneId, contactId }: Filing,
  earlier: Partial<Inspection>,
): Omit<Inspection, 'key' | 'inspId' | 'kind' | 'when' | 'listingId' | 'propertyId' | 'at'> {
  const either = (given: unknown, before: string | undefined, most: number): string => (text(given) || (before ?? '')).slice(0, most);
  const note = either(row.note, earlier.note, 2000);
  return {
    who: either(row.who, earlier.who, 120),
    result: isResult(row.result) ? row.result : (earlier.result ?? ''),
    note,
    noteFor: note === earlier.note ? (earlier.noteFor ?? '') : contactId || zoneId || '',
    items: (Array.isArray(row.items) ? row.items : (earlier.items ?? [])).slice(0, mostItems),
    reportUrl: either(row.url || row.reportUrl, earlier.reportUrl, 500),
    docId: either(docId, earlier.docId, 80),
    pages: pages.length || (earlier.pages ?? 0),
    zoneId: either(zoneId, earlier.zoneId, 80),
    contactId: either(contactId, earlier.contactId, 80),
  };
}

async function fileOn({ store }: App, type: Table, id: string, filed: Inspection): Promise<void> {
  const rows = rowsOf(store.get(type, id));
  const isThere = rows.some(({ key }) => key === filed.key);
  const next = isThere ? rows.map((one) => (one.key === filed.key ? { ...one, ...filed } : one)) : [...rows, filed];
  await store.patch(type, id, { inspections: next.slice(-mostRows) } as object);
}

/** Files an inspection with its home. Nothing for a home that is not on file. */
export async function _inspFile(app: App, filing: Filing): Promise<Inspection | undefined> {
  const { home, row } = filing;
  const { listing, property } = await _inspHomeFor(app, home);
  if (!listing && !property) return undefined;
  const kind = (text(row.kind) || text(row.item) || 'Inspection').slice(0, 60);
  const when = text(row.when).slice(0, 24);
  const key = _inspKey(kind, when);
  const earlier = [...rowsOf(listing), ...rowsOf(property)].find((one) => one.key === key);
  const pages = (filing.pages?.length ? filing.pages : (row.pages ?? [])).slice(0, mostPages);
  const filed: Inspection = {
    key,
    inspId: earlier?.inspId ?? newId('Insp-', 5),
    kind,
    when,
    ...withNews({ ...filing, pages }, earlier ?? {}),
    listingId: listing?.id ?? earlier?.listingId ?? '',
    propertyId: property?.id ?? earlier?.propertyId ?? '',
    at: new Date(app.now()).toISOString(),
  };
  if (pages.length) await app.store.put('inspection_pages', { id: filed.inspId, pages, at: filed.at });
  if (listing) await fileOn(app, listing._type, listing.id, filed);
  if (property) await fileOn(app, 'property', property.id, filed);
  return filed;
}

/** Files what an editor's inspection section says of homes on the page; gives how many rows. Each row learns its inspection's id. */
export async function _bzInspectionsFile(app: App, zoneId: string, blocks: readonly Block[]): Promise<number> {
  let count = 0;
  for (const row of blocks.flatMap(({ kind, rows = [] }) => (kind === 'bz_inspections' ? (rows as InspectionRow[]) : []))) {
    if (!/^listing:[\w-]{1,32}$/.test(text(row.home))) continue;
    const { item, when, who, result, note, items, url, pages } = row;
    // Pages that the service has already are on file here.
    const fresh = pages?.filter((page) => page.startsWith('data:'));
    const given = { item, when, who, result, note, items: items as Finding[] | undefined, url, pages: fresh } as Filing['row'];
    const filed = await _inspFile(app, { home: row.home!, row: given, zoneId }).catch(() => undefined);
    if (!filed) continue;
    row.inspId = filed.inspId;
    count += 1;
  }
  return count;
}

const asRow = (home: string, homeLabel: string, filed: Inspection): InspectionRow => ({
  home,
  homeLabel,
  item: filed.kind,
  when: filed.when,
  who: filed.who,
  result: filed.result,
  note: filed.note,
  items: filed.items,
  label: filed.docId || filed.reportUrl ? 'Inspection report' : '',
  url: filed.reportUrl,
  inspId: filed.inspId,
  pagesOnFile: filed.pages,
});

/** The inspections on file for these homes, as rows of a Rudi Zadu. Advice that was written to one household is not another's to read. */
export function inspectionsOn(app: App, homes: readonly Pick<HomeCard, 'id' | 'label'>[], zoneId: string): InspectionRow[] {
  const household = new Set(['', zoneId, ..._bzBuyers(app, zoneId).map(({ id }) => id)]);
  return homes.flatMap(({ id, label }) => {
    const listing = app.use(listings)._bzFindListing(id);
    const property = listing && app.store.get('property', propertyIdOf(listing));
    const rows = new Map([...rowsOf(property), ...rowsOf(listing)].map((row) => [row.key, row]));
    return [...rows.values()].map((row) => ({
      ...asRow(`listing:${id}`, label, row),
      ...(!household.has(row.noteFor ?? '') && { note: '' }),
    }));
  });
}

/** The homes that a payload shows, those of its showing days among them. */
function homesOn({ listings: own = [], fits = [], pastDays = [] }: ZonePayload): { id: string; label: string }[] {
  const toured = pastDays.flatMap(({ stops }) => stops.flatMap(({ home, label }) => (home ? { id: home.id, label } : [])));
  return [...new Map([...toured, ...fits, ...own].map(({ id, label }) => [id, { id, label }])).values()];
}

const saidIn = ({ note, result, items, pagesOnFile = 0 }: InspectionRow): string => JSON.stringify([note, result, items, pagesOnFile]);

/** The pages of the reports go out with their rows. */
export function addReportPages({ store }: App, { blocks = [] }: ZonePayload): void {
  for (const row of blocks.flatMap(({ kind, rows = [] }) => (kind === 'bz_inspections' ? (rows as InspectionRow[]) : []))) {
    const filed = row.inspId && !row.pages?.length ? store.get('inspection_pages', row.inspId) : null;
    if (filed?.pages.length) row.pages = filed.pages;
  }
}

/** Puts into a page the inspections of its homes that it lacks, and takes out those that left them; gives how many. */
export function _bzInspectionsMerge(app: App, payload: ZonePayload, zoneId: string): number {
  const block = payload.blocks?.find(({ kind }) => kind === 'bz_inspections');
  const off = new Set(block?.brought);
  const homes = homesOn(payload);
  const filed = inspectionsOn(app, homes, zoneId);
  const isGone = ({ home, inspId }: InspectionRow): boolean =>
    Boolean(inspId) && homes.some(({ id }) => home === `listing:${id}`) && !filed.some((row) => row.inspId === inspId);
  const shown = (block?.rows ?? []) as InspectionRow[];
  const rows = shown.filter((row) => !isGone(row));
  const known = new Map(rows.map((row) => [row.inspId || `${row.home}|${_inspKey(text(row.item), text(row.when))}`, row]));
  let added = shown.length - rows.length;
  for (const row of filed) {
    const before = known.get(text(row.inspId)) ?? known.get(`${row.home}|${_inspKey(text(row.item), text(row.when))}`);
    row.note ||= before?.note ?? '';
    if (!before && off.has(inspectionKey(row))) continue;
    if (!before) rows.push(row);
    else if (saidIn(before) === saidIn(row)) continue;
    else Object.assign(before, { ...row, url: row.url || before.url, pages: undefined });
    added += 1;
  }
  if (!added) return 0;
  if (block) block.rows = rows;
  else payload.blocks = [...(payload.blocks ?? []), { id: newId('b'), kind: 'bz_inspections', title: '', rows }];
  return added;
}

export interface ZonesRefreshed {
  refreshed: number;
  rooms: { id: string; added?: number; unchanged?: true; error?: string }[];
}

/** Shows a home's new inspections on the live pages that have it; the rest of each page stays. */
export async function _bzInspectionsRefresh(app: App, listingId: string, why = ''): Promise<ZonesRefreshed> {
  const result: ZonesRefreshed = { refreshed: 0, rooms: [] };
  for (const { roomId, token, zoneId } of listingId ? app.use(buyerPages)._mqRooms() : []) {
    const content = app.store.get('prospect_room', roomId)?.content;
    if (!content || !homesOn(content).some(({ id }) => id === listingId)) continue;
    try {
      const at = new Date(app.now()).toISOString();
      let added = 0;
      const fields = { autoRefreshedAt: at, autoRefreshWhy: why };
      await app.use(publishing).republish(
        roomId,
        (now) => {
          added = _bzInspectionsMerge(app, now, zoneId);
          if (added) addReportPages(app, now);
          return added ? { ...now, publishedAt: at } : undefined;
        },
        { fields },
      );
      result.rooms.push(added ? { id: roomId, added } : { id: roomId, unchanged: true });
      if (!added) continue;
      result.refreshed += 1;
      app.log(`[buyer-zone] ${token.slice(0, 8)} republished with ${added} inspection row(s) (${why || 'auto'})`);
    } catch (error) {
      result.rooms.push({ id: roomId, error: reasonOf(error) });
      app.log(`[buyer-zone] inspections refresh failed for ${roomId}: ${reasonOf(error)}`);
    }
  }
  return result;
}

/** With its report an inspection leaves the home, and the pages that show it: it may have been another home's. */
export async function followReport(app: App, { table, action, record, into }: Write): Promise<void> {
  if (table !== 'document' || action !== 'delete' || into) return;
  const { id, entityType, entityId } = record as Document;
  const { listing, property } = await _inspHomeFor(app, `${entityType === 'property' ? 'property' : 'listing'}:${entityId}`);
  const isOf = ({ docId }: Inspection): boolean => docId === id;
  const gone = [...rowsOf(listing), ...rowsOf(property)].filter(isOf);
  if (!gone.length) return;
  const left = (home: object): object => ({ inspections: rowsOf(home).filter((row) => !isOf(row)) });
  if (listing) await app.store.patch(listing._type, listing.id, left(listing));
  if (property) await app.store.patch('property', property.id, left(property));
  for (const inspId of new Set(gone.map((row) => row.inspId))) await app.store.remove('inspection_pages', inspId);
  await _bzInspectionsRefresh(app, listing?.id ?? '', 'an inspection report that was deleted');
}

/** The homes that an inspection can be filed on from a buyer's page: those they saw, those that fit, and the agent's own. */
export async function _inspHomesForContact(app: App, contactId: string): Promise<InspectedHome[]> {
  const key = app.use(personKeys)._zevirPersonKey(contactId);
  const homes = new Map<string, string>();
  const add = (id: string | undefined, label: string): void =>
    void (id && !homes.get(`listing:${id}`) && homes.set(`listing:${id}`, label));
  for (const showing of await app.store.find('showing'))
    if (contactIdOf(showing.buyerRef) === contactId || showing.buyerKey === key || showing.buyerKey === `contact:${contactId}`)
      add(showing.listingId, firstText(showing, 'property', 'listing').replace(/ — Listing$/, ''));
  for (const { id, label } of await _bzFitRows(app, [{ id: contactId, name: '' }]).catch(() => [])) add(id, label);
  const config = app.loadConfig();
  const me = await app.use(listings)._bzMe(config);
  for (const { id, label } of await _bzListings(app, config, me).catch(() => [])) add(id, label);
  return [...homes].map(([id, label]) => ({ id, label }));
}

export interface InspectionRead {
  type: string;
  id: string;
  homes: InspectedHome[];
  rows: (Inspection & { homeLabel: string })[];
}

/** What is on file for a home, or for all the homes of a buyer. */
export async function _inspFor(app: App, type: string, id: string): Promise<InspectionRead | undefined> {
  if (!isTableName(type) || !id || !app.store.get(type, id)) return undefined;
  const ofRecord = async (): Promise<InspectedHome[]> => {
    if (type === 'contact') return _inspHomesForContact(app, id);
    const { listing, property } = await _inspHomeFor(app, `${type === 'property' ? 'property' : 'listing'}:${id}`);
    if (listing) return [{ id: `listing:${listing.id}`, label: homeLabel(listing, property) }];
    return property ? [{ id: `property:${property.id}`, label: firstText(property, 'address', 'name') }] : [];
  };
  const homes = await ofRecord();
  if (!homes.length && type !== 'contact') return undefined;
  const rows = new Map<string, Inspection & { homeLabel: string }>();
  for (const home of homes) {
    const { listing, property } = await _inspHomeFor(app, home.id);
    home.label ||= listing ? homeLabel(listing, property) : firstText(property ?? {}, 'address', 'name');
    for (const row of [...rowsOf(listing), ...rowsOf(property)]) {
      const key = `${home.id} ${row.key}`;
      if (!rows.has(key)) rows.set(key, { ...row, homeLabel: home.label });
    }
  }
  return { type, id, homes, rows: [...rows.values()].toSorted((a, b) => b.when.localeCompare(a.when)) };
}
