/** What surrounds one home: read section by section, kept on the home, and used for a month. */
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isTableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { buyerPages } from '#packs/homes/server/door.ts';
import type { LocalInsights, Property } from '#packs/homes/shared/home-records.ts';
import { packReads } from '#packs/registry/server/door.ts';
import { addressOf, isOfHere } from '../shared/of-here.ts';
import { sectionTitles, type HomePoint, type SectionKey, type Surroundings } from '../shared/surroundings.ts';
import { _liWhere } from './place.ts';
import { _liAir, _liCrime, _liNearby, _liSchools } from './readers.ts';

const LI_FRESH_MS = 30 * 86_400_000;
/** Whether any service answered: without a network, a home with coordinates of its own is read and nothing is learnt. */
export const hasAnswers = (reading: LocalInsights | undefined): boolean =>
  (Object.keys(sectionTitles) as SectionKey[]).some((key) => reading?.[key] && !Object(reading[key]).none);
export const isFresh = (app: App, home: Property): boolean =>
  home.localInsights !== undefined &&
  hasAnswers(home.localInsights) &&
  isOfHere(home) &&
  app.now() - Date.parse(home.localInsights.at) < LI_FRESH_MS;

type Readers = { [Key in SectionKey]-?: () => Promise<NonNullable<Surroundings[Key]>> };
function _liTasks(app: App, where: HomePoint): Readers {
  const { lat, lon } = where;
  return {
    schools: () => _liSchools(app, lat, lon),
    nearby: () => _liNearby(app, lat, lon),
    air: () => _liAir(app, lat, lon),
    crime: () => _liCrime(app, where),
  };
}

/** A new reading, or one section of it anew. A section that fails goes on showing its earlier answer, and since when. */
export async function _liRun(app: App, home: Property, previous: LocalInsights | undefined, only = ''): Promise<LocalInsights> {
  // What failed in the others goes on standing there, with the way to read it again.
  const errors = only ? { ...previous?.errors } : {};
  delete errors[only];
  const reading: LocalInsights = { ...previous, at: new Date(app.now()).toISOString(), errors, stale: { ...previous?.stale } };
  const known = previous?.where as HomePoint | undefined;
  const where = only && known?.lat ? known : await _liWhere(app, home);
  Object.assign(reading, { where, of: addressOf(home) });
  const readers = _liTasks(app, where);
  if (only && !Object.hasOwn(readers, only)) throw new Refusal('No such section.');
  const keys = (Object.keys(readers) as SectionKey[]).filter((key) => !only || key === only);
  await Promise.all(
    keys.map(async (key) => {
      try {
        Object.assign(reading, { [key]: await readers[key]() });
        delete reading.stale![key];
      } catch (error) {
        reading.errors![key] = reasonOf(error);
        const before = previous?.[key];
        const isKept = before !== undefined && before !== null && !Object(before).none;
        if (isKept) reading.stale![key] = previous!.stale?.[key] ?? previous!.at;
        else {
          Object.assign(reading, { [key]: null });
          delete reading.stale![key];
        }
      }
    }),
  );
  return reading;
}

/** Of a section that was read anew, what is to be kept: others may have come in meanwhile. */
function withSection(kept: LocalInsights, read: LocalInsights, key: string): LocalInsights {
  const own = (marks: LocalInsights['errors'], news: LocalInsights['errors']): { [section: string]: string } => {
    const { [key]: _, ...others } = marks ?? {};
    return news?.[key] ? { ...others, [key]: news[key] } : others;
  };
  const { at, where, of, errors, stale, [key as SectionKey]: section } = read;
  return {
    ...kept,
    at,
    ...(where && { where }),
    ...(of && { of }),
    [key]: section,
    errors: own(kept.errors, errors),
    stale: own(kept.stale, stale),
  };
}

export interface HomeReading {
  insights: LocalInsights;
  cached: boolean;
  propertyId: string;
}
/** The home that a card is about. */
export function homeOf({ store }: App, type: string, id: string): Property {
  const record = id && isTableName(type) ? store.get(type, id) : null;
  if (!record) throw new Refusal('No such record.');
  const home =
    type === 'property'
      ? (record as Property)
      : store.get('property', firstText(record, 'propertyRef', 'property').replace(/^property:/, ''));
  if (!home) throw new Refusal('This listing is not attached to a home on file, so there is no address to look around.');
  return home;
}

export async function _liFor(app: App, type: string, id: string, force: boolean, asked = ''): Promise<HomeReading> {
  const home = homeOf(app, type, id);
  // Nothing that was read around another address may stand beside what is read now.
  const [previous, only] = isOfHere(home) ? [home.localInsights, asked] : [undefined, ''];
  if (!force && !only && isFresh(app, home)) return { insights: home.localInsights!, cached: true, propertyId: home.id };
  let insights: LocalInsights;
  try {
    insights = await _liRun(app, home, previous, only);
  } catch (error) {
    throw error instanceof Refusal ? error : new Refusal(`This home could not be placed: ${reasonOf(error)}.`);
  }
  const kept = only && app.store.get('property', home.id)?.localInsights;
  if (kept) insights = withSection(kept, insights, only);
  await app.store.patch('property', home.id, { localInsights: insights }, { actor: 'system', reason: 'local-insights' });
  void app.use(packReads)._packStat('area');
  app.use(buyerPages)._bzSoon(`area read for ${firstText(home, 'address', 'id')}`);
  return { insights, cached: false, propertyId: home.id };
}
