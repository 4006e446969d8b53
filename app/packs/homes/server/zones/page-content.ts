// What a Rudi Zadu shows, made from the records as they are now.
import type { App } from '#core/server/app.ts';
import type { Config } from '#core/shared/config.ts';
import { text } from '#book/records/shared/first-text.ts';
import { comingShowings } from '#packs/showings/server/door.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { _bzCardSig, type HomeCard } from '../../shared/home-card.ts';
import type { BuyerZone } from '../../shared/home-records.ts';
import { propertyIdOf } from '../../shared/listing.ts';
import { _bzProcessFor, _bzZoneTeamEmails } from '../../shared/zone-content.ts';
import type { HomesPayload } from '../../shared/zone-payload.ts';
import { _bzBuyers } from '../buyers.ts';
import { homeAreas, listings } from '../door.ts';
import { areasOnPage, mostAreaPhotos } from './areas.ts';
import { _bzFits, _bzListings } from './fits.ts';
import { _bzHistory } from './history.ts';
import { photosOf, pictureOf } from './photos.ts';
import { _sdAgentCard } from './zone-records.ts';

/** What else a feature of the pack shows on every Rudi Zadu. */
export type PagePart = (zone: BuyerZone, app: App, config: Config) => Partial<ZonePayload> | Promise<Partial<ZonePayload>>;
export const pageParts: PagePart[] = [];

/** The pictures of a published page by the documents they were made from, so that none is made twice. */
function picturesOf({ listings: own = [], fits = [] }: HomesPayload): Map<string, string> {
  const made = new Map<string, string>();
  for (const { photoIds = [], photos = [] } of [...fits, ...own]) photoIds.forEach((id, at) => photos[at] && made.set(id, photos[at]));
  return made;
}

async function withPhotos(app: App, card: HomeCard, made: Map<string, string>): Promise<HomeCard> {
  const found: [id: string, picture: string][] = [];
  for (const id of card.photoIds ?? []) {
    const picture = made.get(id) ?? (await pictureOf(app, id));
    made.set(id, picture);
    if (picture) found.push([id, picture]);
  }
  return { ...card, photoIds: found.map(([id]) => id), photos: found.map(([, picture]) => picture), photo: found[0]?.[1] ?? card.photo };
}

/** The user's own homes cost the same for every page, so one run makes them once. */
export type OwnHomes = () => Promise<HomeCard[]>;
export function readOwnHomes(app: App, config: Config): OwnHomes {
  let found: Promise<HomeCard[]> | undefined;
  return async () =>
    structuredClone(
      await (found ??= app
        .use(listings)
        ._bzMe(config)
        .then((me) => _bzListings(app, config, me))),
    );
}

/**
 * `published` is what the page shows now: its pictures are used again, and homes keep the day on which they were new.
 * With `bake` the content goes out, so that days may get their recap.
 */
export async function homesContent(
  app: App,
  config: Config,
  zone: BuyerZone,
  published: HomesPayload = {},
  { bake = false, ownHomes = readOwnHomes(app, config) }: { bake?: boolean; ownHomes?: OwnHomes } = {},
): Promise<Partial<ZonePayload>> {
  const made = picturesOf(published);
  const own = await ownHomes();
  const buyers = _bzBuyers(app, zone.id);
  const fits = await _bzFits(app, config, buyers, new Map(), own);
  const newAt = new Map(published.fits?.map((card) => [card.id, card.newAt]));
  const finish = async (cards: HomeCard[]): Promise<HomeCard[]> => {
    const done: HomeCard[] = [];
    for (const card of cards) done.push(await withPhotos(app, card, made));
    return done;
  };
  const homes = [...own, ...fits].flatMap(({ id }) => {
    const listing = app.use(listings)._bzFindListing(id);
    return (listing && app.store.get('property', propertyIdOf(listing))) || [];
  });
  const areas = areasOnPage(app, homes);
  for (const area of areas) {
    const photos = await photosOf(app, 'area', area.id).catch(() => []);
    const keys = photos.slice(0, mostAreaPhotos).map(({ id }) => id);
    if (keys.length) area.heroKey = keys.join();
    const same = published.areas?.find(({ id, heroKey, hero }) => id === area.id && heroKey && heroKey === area.heroKey && hero);
    const record = same ? null : app.store.get('area', area.id);
    const cover = record && (await app.use(homeAreas)._areaCoverOpts(record));
    if (same) Object.assign(area, { hero: same.hero, credit: same.credit, more: same.more });
    else if (cover?.photo) Object.assign(area, { hero: cover.photo, credit: cover.credit, more: cover.more });
  }
  const agent = await _sdAgentCard(app, config);
  const content: Partial<ZonePayload> = {
    listings: await finish(own),
    fits: (await finish(fits)).map((card) => ({ ...card, ...(newAt.get(card.id) && { newAt: newAt.get(card.id) }) })),
    areas,
    steps: _bzProcessFor(config),
    stage: text(zone.stage),
    agent,
    requestTo: _bzZoneTeamEmails(zone, config),
    comingDays: app.use(comingShowings).upcoming(buyers),
    pastDays: await _bzHistory(app, buyers, { bake }),
  };
  for (const part of pageParts) Object.assign(content, await part(zone, app, config));
  return content;
}

/** The same for two contents in which a buyer sees no difference. */
export function homesSignature(content: Partial<ZonePayload>): string {
  const { listings: own = [], fits = [], areas = [], steps, stage, agent, comingDays = [], pastDays = [], ...rest } = content;
  const known = rest as HomesPayload & { [key: string]: unknown };
  const more = pageKeys.map((key) => known[key]);
  const cards = [own, fits].map((list) => list.map((card) => [card.id, _bzCardSig(card)]));
  return JSON.stringify([
    cards,
    areas.map(({ id, parts, heroKey }) => [id, parts, heroKey]),
    steps,
    stage,
    { ...agent, photo: agent?.photo.length },
    comingDays,
    pastDays,
    more,
  ]);
}
/** Keys of the page parts that others add, which count in the comparison too. */
export const pageKeys: string[] = [];
