// The homes of the agent's patch that changed hands, filed from the county's roll.
import { service, type Service } from '#core/server/feature.ts';
import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { counted } from '#core/shared/counted.ts';
import type { AnyRecord, BaseRecord } from '#core/shared/records.ts';
import { homeKey, type Town } from '#packs/homes/shared/address-key.ts';
import { contactIdOf, isOnMarket } from '#packs/homes/shared/listing.ts';
import type { Property } from '#packs/homes/shared/home-records.ts';
import { lotWords } from '#packs/homes/shared/lot-size.ts';
import { _bzNum } from '#packs/homes/shared/zone-content.ts';
import { listings, openAddressBook, sales, type AddressBook, type HomeFacts } from '#packs/homes/server/door.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { County, CountySource, PullState, ReadReport, SoldRow } from '../../shared/county.ts';
import { smallestPrice } from '../../shared/neighbourhood.ts';
import { readRows, roleFields, type Attributes } from '../rolls/layer.ts';
import { _mlrOwnerKind, ownerLabel } from '../rolls/owner-names.ts';
import { _ctyTitle } from '../../shared/title-case.ts';
import { livesElsewhere, _mlrAddress, _mlrLayerFields, _mlrPlan, _mlrPlanFields, type MailPlan } from '../rolls/post.ts';
import { _ctyCan, fieldOf } from '../rolls/roles.ts';
import { _ctyDays, _ctyMapRow, _ctyPrice, _ctyStreet, _ctyWhere, dayOf, isHome, isNumbered, type CountyRow } from '../rolls/rows.ts';
import { _ctySourceNote, _ctySources, _ctySrcCounty } from '../rolls/sources.ts';

const CTY_AUTO_EVERY_MS = 86_400_000;
const againAfterMs = 3 * 3_600_000;
/** One read brings no more homes than these. */
const mostHomes = 5000;
const mostShown = 200;
const mostLines = 200;

export interface CountyPull {
  state: PullState;
  /** Resolves when the read has ended. Refuses while another one runs. */
  _ctyPullRun(sourceId: string): Promise<void>;
  _ctyAutoSweep(): Promise<void>;
}
export const countyPull: Service<CountyPull> = service('the reading of county rolls');

/** What a roll says of a home, in the fields of its record; empty where it says nothing. */
export function factsOf(county: County, row: CountyRow, post: { away: boolean | undefined; line: string }): HomeFacts {
  return {
    address: _ctyTitle(_ctyStreet(row.fullAddress, row.city, row.zip, row.state)),
    city: _ctyTitle(row.city),
    state: row.state,
    zip: row.zip,
    county: county.name.replace(/ county$/i, ''),
    subdivision: _ctyTitle(row.subdivision),
    countySource: county.id,
    parcel: row.parcel,
    ...(_bzNum(row.lat) && _bzNum(row.lon) ? { lat: Number(row.lat), lon: Number(row.lon) } : {}),
    yearBuilt: _bzNum(row.yearBuilt) || '',
    sqft: Math.round(_bzNum(row.sqft)) || '',
    lotSize: lotWords(row.lot),
    ...ownerFacts(county, row.owner, post),
  };
}
export function ownerFacts(county: County, owner: string, { away, line }: { away: boolean | undefined; line: string }): Partial<Property> {
  return {
    owner: ownerLabel(county, owner),
    countyOwner: owner,
    ownerAbsentee: away === undefined ? '' : away ? 'Yes' : 'No',
    ownerMail: line,
  };
}

/** Where a row's post goes, and whether that is the home. */
export function postOf(attributes: Attributes, plan: MailPlan, row: CountyRow): { away: boolean | undefined; line: string } {
  const post = _mlrAddress(attributes, plan);
  const line = post.ok
    ? `${_ctyTitle([post.line1, post.line2].filter(Boolean).join(', '))}, ${_ctyTitle(post.city)}, ${post.state} ${post.zip}`
    : _ctyTitle(row.mail);
  return { away: plan.ownerOnly ? undefined : livesElsewhere(post, row), line };
}

/** Whether a linked owner is among those that the county names. */
function namesOwner(app: App, home: Property, owner: string): boolean {
  const contact = app.store.get('contact', contactIdOf(home.ownerRef));
  const known = contact ? firstText(contact, 'lastName') || displayName('contact', contact) : text(home.owner);
  const surname = known.split(/\s+/).at(-1) ?? '';
  return surname !== '' && new RegExp(`(?<!\\p{L})${surname.replaceAll(/[^\p{L}\p{N}'-]/gu, '.')}(?!\\p{L})`, 'iu').test(owner);
}

interface Filed {
  property: Property;
  created: boolean;
  /** The owner in whose place another one came. */
  was: string;
}

/** A home that the user deleted; its next sale brings it back. */
interface DroppedHome extends BaseRecord {
  at: number;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    county_dropped: DroppedHome;
  }
}
const droppedId = (county: string, parcel: string): string => `Dropped-${county}-${parcel}`;

/** Notes that a county's home was deleted, so that the next read doesn't file it anew. */
export async function noteDropped(app: App, home: Property): Promise<void> {
  const [county, parcel] = [text(home.countySource), text(home.parcel)];
  if (county && parcel) await app.store.put('county_dropped', { id: droppedId(county, parcel), at: app.now() });
}

/** Files one home; a new owner takes the place of the former one, and what else is on file stays. Nothing for one that was deleted. */
async function fileHome(app: App, book: AddressBook, county: County, row: CountyRow, facts: HomeFacts): Promise<Filed | undefined> {
  const reason = `county:${county.id}`;
  const [deed, price] = [dayOf(row.deedMs), _ctyPrice(row)?.price ?? 0];
  const isSale = price >= smallestPrice;
  const bought = { purchaseDate: deed, purchasePrice: isSale ? price : '' };
  const sale = { source: 'county', price, closeDate: deed };
  const known = app.store.get('property', book.find(facts.address, facts as Partial<Town>) ?? '');
  if (!known) {
    const dropped = app.store.get('county_dropped', droppedId(county.id, row.parcel));
    if (dropped && row.deedMs <= dropped.at) return undefined;
    const { property } = await book.home({ ...facts, ...bought }, reason);
    if (isSale) await app.use(sales).propertySold(property, sale);
    return { property, created: true, was: '' };
  }
  const { owner = '', countyOwner = '', ownerAbsentee = '', ownerMail = '', ...ofHome } = facts;
  const knownSince = text(known.purchaseDate) || (text(known.owner) && text(known.createdAt));
  // Many put their home into a trust, and it stays theirs.
  const isOwnTrust = !isSale && text(known.owner) !== '' && _mlrOwnerKind(countyOwner) === 'trust';
  const isOthers = deed > knownSince.slice(0, 10) && !isOwnTrust && !namesOwner(app, known, countyOwner);
  await book.home(ofHome, reason);
  const property = await app.store.patch(
    'property',
    known.id,
    { countyOwner, ownerAbsentee, ownerMail, ...(isOthers && { owner, ownerRef: '', ...bought }) },
    { actor: 'system', reason, onlyChanges: true },
  );
  if (isSale) await noteSale(app, property ?? known, sale);
  return { property: property ?? known, created: false, was: isOthers ? text(known.owner) : '' };
}

/** A recorded sale ends the offer that led to it, and no later one. */
async function noteSale(app: App, property: Property, sale: { source: string; price: number; closeDate: string }): Promise<void> {
  for (const { type } of app.use(listings).onOffer())
    for (const listing of await app.store.find(type, { propertyRef: `property:${property.id}` } as Partial<AnyRecord>)) {
      const listed = firstText(listing, 'listDate', 'createdAt').slice(0, 10);
      if (isOnMarket(listing) && listed && listed <= sale.closeDate) return void (await app.use(sales)._listingSold(type, listing, sale));
      if (isOnMarket(listing)) return;
    }
  await app.use(sales).propertySold(property, sale);
}

async function readSource(app: App, source: CountySource, county: County, log: (line: string) => void): Promise<ReadReport> {
  const where = _ctyWhere(county, source, app.now());
  const days = _ctyDays(source.days);
  log(`Asking ${county.name} which homes changed hands in the last ${counted(days, 'day')}…`);
  const plan = _mlrPlan(county, await _mlrLayerFields(app, county));
  const { rows, more } = await readRows(app, county, {
    where,
    fields: [...new Set([...roleFields(county.map), ..._mlrPlanFields(county, plan)])],
    most: mostHomes,
    order: `${fieldOf(county.map, 'deedDate')} DESC`,
  });
  log(`${counted(rows.length, 'deed')} read${more ? ', the latest of more' : ''}. Filing the homes…`);
  const book = await openAddressBook(app);
  const report: ReadReport = {
    county: county.name,
    at: new Date(app.now()).toISOString(),
    days,
    homes: 0,
    changedOwner: 0,
    absentee: 0,
    rows: [],
    more,
  };
  const seen = new Set<string>();
  let skipped = 0;
  const found: SoldRow[] = [];
  const ready: { row: CountyRow; facts: HomeFacts; away: boolean | undefined }[] = [];
  await eachInSteps(rows, (attributes) => {
    const row = _ctyMapRow(county, attributes);
    const post = postOf(attributes, plan, row);
    const facts = factsOf(county, row, post);
    // Of flats that their county doesn't tell apart, one stands for the house.
    const keys = [row.parcel, `${homeKey(facts.address)} ${row.zip || row.city}`].filter(Boolean);
    // A plot without a house number is no home that anybody could find.
    if (keys.some((key) => seen.has(key)) || !isNumbered(facts.address) || (source.homesOnly && !isHome(county.map, row)))
      return void (skipped += 1);
    for (const key of keys) seen.add(key);
    ready.push({ row, facts, away: post.away });
  });
  for (const { row, facts, away } of ready) {
    const due = pause();
    if (due) await due;
    const filed = await fileHome(app, book, county, row, facts);
    if (!filed) {
      skipped += 1;
      continue;
    }
    const { property, created, was } = filed;
    report.homes += 1;
    if (!created) report.changedOwner += 1;
    if (away) report.absentee += 1;
    if (found.length < mostShown)
      found.push({
        propertyId: property.id,
        address: facts.address,
        city: facts.city ?? '',
        zip: row.zip,
        owner: facts.owner ?? '',
        was,
        deed: dayOf(row.deedMs),
        price: _ctyPrice(row)?.price ?? 0,
        known: !created,
        away,
        contact: text(property.ownerRef) !== '',
      });
    if (report.homes % 250 === 0) log(`${counted(report.homes, 'home')} filed…`);
  }
  if (skipped) log(`${counted(skipped, 'parcel')} left out: no home, no house number, the same home again, or one that you deleted.`);
  return { ...report, rows: found };
}

export function makeCountyPull(app: App): CountyPull {
  const state: PullState = { running: false, county: '', log: [], report: null, failed: '' };
  const log = (line: string): void => void (state.log = [...state.log, line].slice(-mostLines));
  /** A county that is down waits a while, so that the others get their turn. */
  const failedAt = new Map<string, number>();

  async function _ctyPullRun(sourceId: string): Promise<void> {
    if (state.running) throw new Error(`${state.county} is being read. Wait until that is done.`);
    const source = _ctySources(app.loadConfig()).find(({ id }) => id === sourceId);
    const county = _ctySrcCounty(source);
    if (!source || !county) throw new Error('That county is not among those you watch any more.');
    Object.assign(state, { running: true, county: county.name, log: [], report: null, failed: '' } satisfies PullState);
    try {
      const { homes, changedOwner, absentee, ...more } = await readSource(app, source, county, log);
      state.report = { homes, changedOwner, absentee, ...more };
      log(`${counted(homes, 'home')} changed hands, ${changedOwner} of them on file before.`);
      await _ctySourceNote(app, sourceId, { lastRunAt: more.at, last: { homes, changedOwner, absentee }, failed: '' });
    } catch (error) {
      state.failed = reasonOf(error);
      log(`${county.name} was not read: ${state.failed}`);
      failedAt.set(sourceId, app.now());
      await _ctySourceNote(app, sourceId, { failed: state.failed });
    } finally {
      state.running = false;
    }
  }

  return {
    state,
    _ctyPullRun,
    async _ctyAutoSweep() {
      if (state.running) return;
      const since = ({ lastRunAt = '' }: CountySource): number => Date.parse(lastRunAt) || 0;
      const isDue = (source: CountySource): boolean =>
        Math.abs(app.now() - since(source)) >= CTY_AUTO_EVERY_MS && Math.abs(app.now() - (failedAt.get(source.id) ?? 0)) >= againAfterMs;
      const [due] = _ctySources(app.loadConfig())
        .filter((source) => source.auto && _ctyCan(_ctySrcCounty(source)?.map).sold && isDue(source))
        .toSorted((a, b) => since(a) - since(b));
      if (!due) return;
      app.log(`[county] automatic pull: ${due.name || _ctySrcCounty(due)?.name || due.county}`);
      await _ctyPullRun(due.id);
    },
  };
}
