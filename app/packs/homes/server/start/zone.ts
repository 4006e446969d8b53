/** A Rudi Zadu as the start page shows it to its agent. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { type AnyRecord, tableName } from '#core/shared/records.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { briefIdOf } from '#day/briefs/shared/account-brief.ts';
import { homesForSale } from '#day/start/server/door.ts';
import { zoneDesk } from '#zones/hub/server/door.ts';
import { verbOf, type ZoneEvent } from '#zones/hub/shared/room-inbox.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import { asksInterest } from '#packs/showings/shared/questions.ts';
import type { BuyerZone, HomesByPerson } from '../../shared/home-records.ts';
import { type FeedRow, type ShowingRow, startZone, type StartZone, type ZoneHome, type ZoneTag } from '../../shared/start-routes.ts';
import { _bzProcessFor } from '../../shared/zone-content.ts';
import { type Buyer, _bzBuyers } from '../buyers.ts';
import { listings, personKeys } from '../door.ts';
import { isPublished } from '../zones/zone-records.ts';

interface Question {
  key?: string;
  label?: string;
  kind?: string;
  options?: { v?: string; l?: string }[];
}
const chips = (key: string, label: string): Question => ({ key, label, kind: 'chips' });
/** What a feedback without questions of its own is read by. */
const usual: readonly Question[] = [
  chips('interestlevel', 'Interest'),
  chips('livehere', 'Could you live here?'),
  chips('price', 'Price'),
  chips('condition', 'Condition'),
  chips('layout', 'Layout'),
];
const [longestAnswer, longestThought, mostFeed] = [400, 600, 300];

const firstName = (name: string): string => firstNameOf(name) || name;

/** One buyer's answers after a showing, by the words of the questions that they were asked. */
export function feedbackRow(said: AnyRecord, homes: ReadonlyMap<string, Pick<ZoneHome, 'id' | 'type' | 'addr' | 'thumb'>>): ShowingRow {
  const answers = Object(said['answers']) as { [key: string]: unknown };
  const own = (Array.isArray(said['questions']) ? said['questions'] : []).filter(Boolean) as Question[];
  const questions = own.length ? own : usual;
  const labelIn = (question: Question | undefined, value: string): string =>
    question?.options?.find(({ v }) => v === value)?.l || value.charAt(0).toUpperCase() + value.slice(1);
  const home = homes.get(firstText(said, 'listingId'));
  const asked = questions.find(asksInterest);
  const level = text(answers[asked?.key ?? '']) || firstText(said, 'interestLevel');
  return {
    at: firstText(said, 'showingDate', 'createdAt'),
    who: firstName(firstText(said, 'buyer')),
    home: home?.id ?? firstText(said, 'listingId'),
    homeType: home?.type ?? 'on_market',
    addr: home?.addr || firstText(said, 'property', 'listing') || 'A home',
    thumb: home?.thumb ?? '',
    level,
    interest: level && labelIn(asked, level),
    rows: questions.flatMap((question) => {
      const { key = '', label, kind } = question;
      const value = text(answers[key]);
      if (!value || question === asked || key === 'thoughts') return [];
      const isText = kind === 'text';
      return { label: label || key, value: isText ? value.slice(0, longestAnswer) : labelIn(question, value), text: isText };
    }),
    thoughts: (firstText(said, 'feedback') || text(answers['thoughts'])).slice(0, longestThought),
  };
}

/** What the buyers said after a showing; a showing may also be booked, and still to come. */
function wasSaid(showing: AnyRecord): boolean {
  const answers = Object.values(Object(showing['answers']) as object);
  return firstText(showing, 'feedback', 'interestLevel') !== '' || answers.some((answer) => text(answer) !== '');
}

/** What somebody rated was seen, and so was what was shown on a day that is over. */
function wasShown(showing: AnyRecord, today: string): boolean {
  const day = firstText(showing, 'showingDate').slice(0, 10);
  const isOff = /cancel|declin|request/i.test(`${firstText(showing, 'showingStatus')} ${firstText(showing, 'status')}`);
  return wasSaid(showing) || (day !== '' && day < today && !isOff);
}

/** The homes that somebody on the page marked, rated or is to see, each with what was done there. */
function homesOf(
  app: App,
  zone: BuyerZone,
  buyers: readonly Buyer[],
  showings: readonly AnyRecord[],
  needs: readonly AnyRecord[],
): ZoneHome[] {
  const { _zevirPersonKey } = app.use(personKeys);
  const nameOf = (key: string): string => {
    const id = key.replace(/^contact:/, '');
    return firstName(buyers.find((buyer) => buyer.id === id || _zevirPersonKey(buyer.id) === id)?.name ?? '');
  };
  const tags = new Map<string, ZoneTag[]>();
  const add = (id: string, tag: ZoneTag): void => void (id && tags.set(id, [...(tags.get(id) ?? []), tag]));
  const mark = (kind: ZoneTag['kind'], marked: HomesByPerson | undefined): void => {
    for (const [key, list] of Object.entries(marked ?? {}))
      for (const home of Array.isArray(list) ? list : []) add(typeof home === 'string' ? home : text(home.id), { kind, who: nameOf(key) });
  };
  mark('asked', zone.requestedHomes);
  mark('want', zone.wantHomes);
  mark('starred', zone.starredHomes);
  mark('hidden', zone.hiddenHomes);
  for (const said of showings)
    add(firstText(said, 'listingId'), {
      kind: 'toured',
      who: firstName(firstText(said, 'buyer')),
      level: firstText(said, 'interestLevel'),
    });
  for (const need of needs)
    for (const { id, fit } of (need['matches'] as { rows?: { id: string; fit: string }[] } | undefined)?.rows ?? [])
      if (fit === 'high') add(id, { kind: 'fit' });
  const { _bzFindListing } = app.use(listings);
  return [...tags].flatMap(([id, of]) => {
    const listing = _bzFindListing(id);
    const home = listing && app.use(homesForSale).summary(listing, listing._type);
    if (!home) return [];
    const { addr, town, price, status, thumb = '' } = home;
    return { id, type: listing._type, addr, town, price, status, thumb, tags: of };
  });
}

function feedRow(event: ZoneEvent, answers: ReadonlyMap<string, string>): FeedRow {
  const { at, name = '', kind, text: said = '', label = '' } = event;
  const about = said || label;
  return {
    at,
    who: name || 'Somebody',
    text: [verbOf(event), about].filter(Boolean).join(': '),
    ...(kind === 'question' && { question: { answer: answers.get(at) ?? '' } }),
  };
}

async function readZone(app: App, zone: BuyerZone): Promise<StartZone> {
  const { store } = app;
  const room = (await store.find('prospect_room', { entityId: zone.id })).find((one) => !one.teamZone) as Zone | undefined;
  const buyers = _bzBuyers(app, zone.id);
  const showing = tableName('showing');
  const of = await Promise.all(
    buyers.flatMap(({ id }) => [
      store.find(showing, { buyerRef: `contact:${id}` }),
      store.find('buyer_need', { buyerRef: `contact:${id}` }),
    ]),
  );
  const [showings = [], needs = []] = [0, 1].map((odd) => of.filter((_, at) => at % 2 === odd).flat()) as AnyRecord[][];
  const today = localDay(new Date(app.now()));
  const homes = homesOf(
    app,
    zone,
    buyers,
    showings.filter((one) => wasShown(one, today)),
    needs,
  );
  const isUp = room ? isLive(room) : isPublished(zone);
  const byId = new Map(homes.map((home) => [home.id, home]));
  const answers = new Map((room?.content?.qa ?? []).map(({ at = '', a }) => [at, text(a)]));
  const events = room ? (await app.use(zoneDesk).events()).filter(({ roomId }) => roomId === room.id) : [];
  return {
    id: zone.id,
    name: text(zone.name) || buyers.map(({ name }) => name).join(' & ') || 'A Rudi Zadu',
    roomId: room?.id ?? '',
    url: isUp ? text(room?.url) || text(zone.zoneUrl) : '',
    live: isUp,
    people: buyers.map(({ id, name, email }) => ({ id, name, email, link: (isUp && zone.zoneLinks?.[id]) || '' })),
    feed: events.slice(0, mostFeed).map((event) => feedRow(event, answers)),
    brief: text(store.get('account_brief', briefIdOf(zone.id))?.summary),
    stage: text(zone.stage),
    steps: _bzProcessFor(app.loadConfig()),
    homes,
    feedback: showings
      .filter(wasSaid)
      .map((said) => feedbackRow(said, byId))
      .toSorted((a, b) => b.at.localeCompare(a.at)),
  };
}

export const answerStartZone: Answered = answer(startZone, { id: z.string() }, async ({ id }, app) => {
  const zone = app.store.get('buyer_zone', id);
  return zone ? { ok: true, ...(await readZone(app, zone)) } : refuse(404, 'not found');
});
