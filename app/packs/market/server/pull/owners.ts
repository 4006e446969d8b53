// The owners of the homes on file. A home is found by standing on it: its address becomes a point, and the county says
// whose parcel that point is in.
import { service, type Service } from '#core/server/feature.ts';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import { counted } from '#core/shared/counted.ts';
import { newId } from '#core/shared/records.ts';
import { firstOfCouple } from '#book/contacts/shared/person-name.ts';
import { notes } from '#book/notes/server/door.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _ctyNoUnit, mayBeSameTown } from '#packs/homes/shared/address-key.ts';
import { contactIdOf } from '#packs/homes/shared/listing.ts';
import { contactIndex } from '#packs/homes/server/door.ts';
import { type County, countyRecord, type CountySource, type OwnersState } from '../../shared/county.ts';
import { _ctyArcgis, askJson, roleFields, type Attributes } from '../rolls/layer.ts';
import { _ctyPerson, _mlrOwnerKind, _mlrStripTags, ownerLabel } from '../rolls/owner-names.ts';
import { _ctyTitle } from '../../shared/title-case.ts';
import { _mlrLayerFields, _mlrPlan, _mlrPlanFields } from '../rolls/post.ts';
import { _ctyMapRow, _ctyZip } from '../rolls/rows.ts';
import { _ctySources, _ctySrcCounty } from '../rolls/sources.ts';
import { ownerFacts, postOf } from './pull.ts';

/** In metres: the point itself first, then what lies just off the street. */
const CTY_NEAR_M = [0, 12, 30];
/** One press looks up no more homes than these. */
const mostLooked = 500;

export interface Point {
  x: number;
  y: number;
  matched?: string;
}

export async function _ctyGeocodeOnce(app: App, line: string): Promise<Point | undefined> {
  const query = new URLSearchParams({ address: line.slice(0, 300), benchmark: 'Public_AR_Current', format: 'json' });
  const { status, body } = await askJson<{
    result?: { addressMatches?: { coordinates?: Partial<Point>; matchedAddress?: string }[] };
  }>(app, `${address(app.loadConfig(), 'censusGeocoderUrl')}/locations/onelineaddress?${query}`, 30_000, 'Finding the place of an address');
  if (status < 200 || status > 299) throw new Error(`HTTP ${status} from the geocoder`);
  const [match] = body.result?.addressMatches ?? [];
  const { x, y } = match?.coordinates ?? {};
  return x === undefined || y === undefined ? undefined : { x, y, matched: match?.matchedAddress ?? '' };
}

/** Where an address lies; the geocoder knows no units, so a line that finds nothing is asked again without its own. */
export async function _ctyGeocode(app: App, line: string, street: string = ''): Promise<Point | undefined> {
  const found = await _ctyGeocodeOnce(app, line).catch(() => undefined);
  if (found) return found;
  const plain = _ctyNoUnit(street || line);
  return plain ? _ctyGeocodeOnce(app, plain + (street ? line.slice(street.length) : '')) : undefined;
}

/** The one parcel that holds a point; nothing where several are equally near, for a wrong owner is worse than none. */
export async function _ctyParcelAt(
  app: App,
  { url }: Pick<County, 'url'>,
  { x, y }: Point,
  outFields: string,
): Promise<Attributes | undefined> {
  for (const distance of CTY_NEAR_M) {
    const params = {
      geometry: JSON.stringify({ x, y, spatialReference: { wkid: 4326 } }),
      geometryType: 'esriGeometryPoint',
      inSR: '4326',
      spatialRel: 'esriSpatialRelIntersects',
      outFields,
      returnGeometry: 'false',
      f: 'json',
      ...(distance && { distance: String(distance), units: 'esriSRUnit_Meter' }),
    };
    const { features = [] } = await _ctyArcgis(app, url, params).catch(() => ({ features: [] }));
    if (features.length) return features.length === 1 ? features[0]!.attributes : undefined;
  }
  return undefined;
}

export interface CountyOwners {
  state: OwnersState;
  /** Resolves when all were looked up. */
  fill(sourceId: string): Promise<void>;
  record(propertyId: string): Promise<{ made: boolean; name: string; contactId: string }>;
}
export const countyOwners: Service<CountyOwners> = service('the owners of homes on file');

const houseNumber = (line: string): string => /^\s*(\d+)/.exec(line)?.[1] ?? '';

/** Homes of the patch whose owner nobody knows. */
async function withoutOwner(app: App, county: County, { zips = [], cities = [] }: CountySource): Promise<string[]> {
  const found: string[] = [];
  const patch = [...zips.map((zip) => ({ zip, city: '' })), ...cities.map((city) => ({ zip: '', city }))];
  const fields = ['address', 'city', 'zip', 'owner', 'ownerRef', 'countySource'];
  await eachInSteps(await app.store.findLiteSoon('property', fields), (home) => {
    const [zip, city] = [_ctyZip(home.zip), firstText(home, 'city')];
    const isOurs = firstText(home, 'countySource') || county.id;
    const isInside =
      !patch.length || patch.some((place) => (place.zip ? place.zip === zip : mayBeSameTown(place, { zip: '', city }) && city !== ''));
    if (isOurs === county.id && isInside && firstText(home, 'address') && !firstText(home, 'owner', 'ownerRef')) found.push(home.id);
  });
  return found;
}

export function makeCountyOwners(app: App): CountyOwners {
  const { store } = app;
  const state: OwnersState = { running: false, log: [], failed: '', report: null };
  /** What one press could not place lets the others go first at the next. */
  const missed = new Set<string>();
  const log = (line: string): void => void (state.log = [...state.log, line].slice(-200));

  async function fillAll(source: CountySource, county: County): Promise<NonNullable<OwnersState['report']>> {
    const report = { found: 0, looked: 0, away: 0, missed: 0 };
    const all = await withoutOwner(app, county, source);
    const homes = all.toSorted((a, b) => Number(missed.has(a)) - Number(missed.has(b)));
    log(homes.length ? `${counted(homes.length, 'home')} on file without an owner.` : 'Every home on file here has its owner already.');
    if (homes.length > mostLooked) log(`The first ${mostLooked} are looked up now; press again for the others.`);
    const plan = _mlrPlan(county, await _mlrLayerFields(app, county));
    const outFields = [...new Set([...roleFields(county.map), ..._mlrPlanFields(county, plan)])].join(',');
    let failures = 0;
    for (const id of homes.slice(0, mostLooked)) {
      const home = store.get('property', id);
      const street = firstText(home ?? {}, 'address');
      if (!home || !street) continue;
      report.looked += 1;
      const line = [
        street,
        firstText(home, 'city'),
        [firstText(home, 'state') || county.state, _ctyZip(home.zip)].filter(Boolean).join(' '),
      ];
      const point = await _ctyGeocode(app, line.filter(Boolean).join(', '), street).catch((error: unknown) => {
        if ((failures += 1) >= 3) throw error;
        return undefined;
      });
      const parcel = point && (await _ctyParcelAt(app, county, point, outFields));
      const row = parcel && _ctyMapRow(county, parcel);
      // A geocoder places a number somewhere along its street, which may be before the neighbour's door.
      const isNeighbour = row && houseNumber(row.fullAddress) && houseNumber(row.fullAddress) !== houseNumber(street);
      if (!parcel || !row?.owner || isNeighbour) {
        report.missed += 1;
        missed.add(id);
        log(`${street}: not placed on the county’s map.`);
        continue;
      }
      const { away, line: post } = postOf(parcel, plan, row);
      const known = store.get('property', id);
      if (!known || text(known.owner) || text(known.ownerRef)) continue;
      const facts = { countySource: county.id, ...ownerFacts(county, row.owner, { away, line: post }) };
      await store.patch('property', id, facts, { actor: 'system', reason: `county:${county.id}` });
      report.found += 1;
      if (away) report.away += 1;
      log(`${street}: ${ownerLabel(county, row.owner)}`);
    }
    return report;
  }

  return {
    state,
    async fill(sourceId) {
      if (state.running) throw new Refusal('Owners are being looked up already.');
      const source = _ctySources(app.loadConfig()).find(({ id }) => id === sourceId);
      const county = _ctySrcCounty(source);
      if (!source || !county) throw new Refusal('That county is not among those you watch any more.');
      Object.assign(state, { running: true, log: [], failed: '', report: null } satisfies OwnersState);
      try {
        state.report = await fillAll(source, county);
      } catch (error) {
        state.failed = `The owners were not all looked up: ${reasonOf(error)}`;
      } finally {
        state.running = false;
      }
    },
    async record(propertyId) {
      const home = store.get('property', propertyId);
      if (!home) throw new Refusal('That home is not on file any more.');
      const linked = store.get('contact', contactIdOf(home.ownerRef));
      if (linked) return { made: false, name: displayName('contact', linked), contactId: linked.id };
      const asCounty = text(home.countyOwner) || text(home.owner);
      if (!asCounty) throw new Refusal('Nobody is on file as the owner of this home.');
      const source = _ctySources(app.loadConfig()).find(({ county }) => county === home.countySource);
      const county = _ctySrcCounty(source);
      const nameOrder = text(home.countyOwner) ? county?.nameOrder || 'last-first' : 'first-last';
      const kind = _mlrOwnerKind(asCounty);
      const { firstName, lastName } =
        kind === 'person'
          ? _ctyPerson({ nameOrder }, firstOfCouple(_mlrStripTags(asCounty.split(/[/;]/)[0]!)))
          : { firstName: '', lastName: _ctyTitle(_mlrStripTags(asCounty)) };
      const name = `${firstName} ${lastName}`.trim();
      const namesakes = (await app.use(contactIndex)()).byName(name);
      // Of two people with one name nobody can say which it is.
      const known = namesakes.length === 1 ? store.get('contact', namesakes[0]!) : null;
      const contact = known ?? (await store.put('contact', { id: newId('Cont-', 8), firstName, lastName, source: countyRecord }));
      await store.patch('property', propertyId, { owner: displayName('contact', contact), ownerRef: `contact:${contact.id}` });
      await store.link(contact.id, propertyId);
      const post = text(home.ownerMail);
      const words = `Owner of ${text(home.address) || text(home.name)}. ${county?.name ?? 'The county'} writes the name: ${asCounty}.`;
      await app.use(notes).addNoteToEntity('contact', contact.id, {
        text: post ? `${words} Their post goes to ${post}.` : words,
        date: new Date(app.now()).toISOString(),
        source: 'county',
      });
      return { made: !known, name: displayName('contact', contact) || name, contactId: contact.id };
    },
  };
}
