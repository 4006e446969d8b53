import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Refused } from '#core/shared/route.ts';
import { newId } from '#core/shared/records.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { readAgent, setAgent, type Agent } from '#zones/builder/shared/buyers.ts';
import { publishing, rooms, turns } from '#zones/hub/server/door.ts';
import { isLive, publishZone, type Zone } from '#zones/hub/shared/zone.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import {
  agentLink,
  createBuyerZone,
  isFinished,
  publishBuyerZone,
  readProcess,
  requireSignIn,
  saveProcess,
  saveZoneTemplate,
  unpublishedZones,
  type ZoneDraft,
  zoneDraft,
  zoneForDay,
  zoneInterest,
  zonesForContact,
} from '../../shared/buyer-zone.ts';
import type { HomeCard } from '../../shared/home-card.ts';
import type { BuyerZone } from '../../shared/home-records.ts';
import { _bzNameFor, _bzProcessFor, _bzTemplate } from '../../shared/zone-content.ts';
import { _bzBuyers } from '../buyers.ts';
import { contactIndex } from '../contact-index.ts';
import { listings } from '../door.ts';
import { inspectionsOn } from '../inspections/filing.ts';
import { ownContact } from '../own-contact.ts';
import { _bzFits, _bzListings } from './fits.ts';
import { _zoneInterest } from './interest.ts';
import { _bzZonesForContact, isPublished } from './zone-records.ts';

const text_ = z.string().optional();

export async function roomOf({ store }: App, zoneId: string): Promise<Zone | undefined> {
  return (await store.find('prospect_room', { entityId: zoneId })).find((room) => room.entityType === 'buyer_zone' && !room.teamZone);
}

/** The contacts that may stand for the user, and the one that does. */
async function agentAnswer(app: App): Promise<Agent> {
  const { userEmail = '', userName = '', agentContactId = '' } = app.loadConfig();
  const index = await app.use(contactIndex)();
  const byEmail = userEmail ? index.byEmail(userEmail) : undefined;
  const ids = [...new Set([byEmail, agentContactId, ...index.byName(userName)].filter((id): id is string => Boolean(id)))];
  const me = await app.use(listings)._bzMe();
  return {
    ok: true,
    candidates: app.store.findLeanIds('contact', ids).map((contact) => ({
      id: contact.id,
      name: displayName('contact', contact),
      email: text(contact.email),
      why: contact.id === byEmail ? 'your email' : contact.id === agentContactId ? 'your choice' : 'your name',
    })),
    picked: agentContactId,
    ...(me && { me: { name: displayName('contact', me) } }),
  };
}

/** One Rudi Zadu a household: people who are on one together get that one. */
async function create(app: App, contactIds: readonly string[]): Promise<BuyerZone | undefined> {
  const people = app.store.findLeanIds('contact', contactIds);
  if (!people.length) return undefined;
  const shared = _bzZonesForContact(app, people[0]!.id).find(
    (zone) => !isFinished(zone) && people.every((one) => app.store.getLinked(zone.id).includes(one.id)),
  );
  if (shared) return shared;
  // The page shows the user's own listings, which are kept under their contact.
  await ownContact(app);
  const zone = await app.store.put('buyer_zone', { id: newId('Bzn-', 5), name: _bzNameFor(people), stage: 'search', status: 'Active' });
  for (const { id } of people) await app.store.link(zone.id, id);
  return zone;
}

/** The one page of a showing day's people: the one that most of them are on, else a new one, which all of them join. */
async function forDay(app: App, dayId: string, ensure: boolean) {
  const people = _bzBuyers(app, dayId);
  const zones = new Map(people.flatMap(({ id }) => _bzZonesForContact(app, id)).map((zone) => [zone.id, zone]));
  const missing = ({ id }: BuyerZone): typeof people => people.filter((person) => !app.store.getLinked(id).includes(person.id));
  const [known] = [...zones.values()].filter((zone) => !isFinished(zone)).toSorted((a, b) => missing(a).length - missing(b).length);
  const ids = people.map(({ id }) => id);
  const zone = known ?? (ensure && people.length ? await create(app, ids) : undefined);
  const joined = known && ensure ? missing(known) : [];
  for (const { id } of joined) await app.store.link(zone!.id, id);
  const room = zone && (await roomOf(app, zone.id));
  return {
    ok: true as const,
    zone: zone
      ? { id: zone.id, name: text(zone.name), live: isPublished(zone), url: text(zone.zoneUrl), pk: text(room?.previewKey) }
      : null,
    created: Boolean(zone && !known),
    joined: joined.map(({ id, name }) => ({ id, name })),
  };
}

/** Publishes a page as its editor would: with its own sections, else those of the template. */
type Published = NonNullable<typeof publishBuyerZone.answer> | Refused | Reply;
export async function publishPage(app: App, zone: BuyerZone): Promise<Published> {
  return app.use(turns)(`publish rudi zadu ${zone.id}`, () => publishBuyer(app, zone));
}
async function publishBuyer(app: App, zone: BuyerZone): Promise<Published> {
  await ownContact(app);
  const config = app.loadConfig();
  const stored = await roomOf(app, zone.id);
  const people = _bzBuyers(app, zone.id);
  if (!people.length) return refuse(409, 'Nobody is on this Rudi Zadu yet. Add the buyer first.');
  const blocks = (stored?.rawBlocks ?? _bzTemplate(config).blocks).map((block): Block => ({ ...block, id: block.id || newId('b') }));
  const { userEmail: email = '', userName = '' } = config;
  const published = await app.api(publishZone, {
    entityType: 'buyer_zone',
    entityId: zone.id,
    title: text(zone.name),
    contacts: people.map((one) => ({ id: one.id, name: one.name, email: one.email })),
    team: email ? [{ name: userName, role: 'Your agent', email }] : [],
    blocks,
    rawBlocks: blocks,
    keepPassword: true,
  });
  if (!published.ok) return published;
  const { zoneLinks = {} } = app.store.get('buyer_zone', zone.id) ?? {};
  return { ok: true, url: published.url, links: zoneLinks };
}

async function changeSignIn(app: App, zone: BuyerZone, required: boolean): Promise<NonNullable<typeof requireSignIn.answer>> {
  await app.store.patch('buyer_zone', zone.id, { signIn: required });
  const room = await roomOf(app, zone.id);
  if (!room || !isLive(room)) return { ok: true, required, live: false };
  try {
    await app
      .use(publishing)
      .republish(room.id, (content) => ({ ...content, requireSignIn: required, publishedAt: new Date(app.now()).toISOString() }), {
        quiet: true,
      });
    return { ok: true, required, live: true };
  } catch (error) {
    return { ok: true, required, live: false, error: reasonOf(error) };
  }
}

const gone = 'That Rudi Zadu is not on file any more.';

export const answerZones: Answered[] = [
  answer(readAgent, {}, (_, app) => agentAnswer(app)),
  answer(setAgent, { contactId: z.string() }, async ({ contactId }, app) => {
    if (contactId && !app.store.get('contact', contactId)) return refuse(404, 'That contact is not on file any more.');
    await app.saveConfig({ agentContactId: contactId || undefined });
    return agentAnswer(app);
  }),
  answer(zonesForContact, { id: z.string() }, ({ id }, app) => ({
    ok: true,
    zones: _bzZonesForContact(app, id).map((zone) => ({ id: zone.id, name: text(zone.name), live: isPublished(zone) })),
  })),
  answer(unpublishedZones, {}, async (_, app) => {
    const built = new Set((await app.store.find('prospect_room', { entityType: 'buyer_zone' })).map(({ entityId }) => entityId));
    const others = (await app.store.findLiteSoon('buyer_zone', ['name'])).filter(({ id }) => !built.has(id));
    const peopleOf = (id: string): string =>
      _bzBuyers(app, id)
        .map(({ name }) => name)
        .join(', ');
    return { ok: true, zones: others.map(({ id, name }) => ({ id, name: text(name) || 'A Rudi Zadu', people: peopleOf(id) })) };
  }),
  answer(agentLink, { rotate: z.boolean().optional() }, async ({ rotate = false }, app) => {
    const config = app.loadConfig();
    const { agentConsoleUrl: known = '' } = config;
    if (!rotate && known.startsWith('https://')) return { ok: true, url: known };
    // Whether or not an answer comes back, the address of before may be dead.
    if (rotate) await app.saveConfig({ agentConsoleUrl: undefined });
    const { url } = await app.use(rooms)._roomFnCall(config, { op: 'agentLink', rotate });
    if (!url) return refuse(502, 'The zones service gave no address.');
    await app.saveConfig({ agentConsoleUrl: url, agentConsoleAt: new Date(app.now()).toISOString() });
    return { ok: true, url };
  }),
  answer(createBuyerZone, { contactIds: z.array(z.string()).min(1, 'Choose who the page is for.') }, async ({ contactIds }, app) => {
    const zone = await app.use(turns)('new rudi zadu', () => create(app, contactIds));
    return zone ? { ok: true, id: zone.id, name: text(zone.name) } : refuse(404, 'None of these contacts is on file any more.');
  }),
  answer(zoneForDay, { id: z.string(), ensure: z.literal('1').optional() }, ({ id, ensure }, app) =>
    app.use(turns)('new rudi zadu', () => forDay(app, id, ensure === '1')),
  ),
  answer(publishBuyerZone, { id: z.string() }, async ({ id }, app) => {
    const zone = app.store.get('buyer_zone', id);
    return zone ? publishPage(app, zone) : refuse(404, gone);
  }),
  answer(
    saveZoneTemplate,
    { blocks: z.array(z.record(z.string(), z.unknown())).optional(), reset: z.boolean().optional() },
    async ({ blocks = [], reset }, app) => {
      // Whom a section is for is a matter of one page.
      const kept = blocks
        .filter((block) => firstText(block, 'kind'))
        .map((block) => Object.fromEntries(Object.entries(block).filter(([field]) => field !== 'audIds' && field !== 'aud')));
      if (!reset && !kept.length) return refuse(400, 'There are no sections to keep.');
      await app.saveConfig({ buyerZoneTemplate: reset ? undefined : { blocks: kept, savedAt: new Date(app.now()).toISOString() } });
      return { ok: true };
    },
  ),
  answer(requireSignIn, { id: z.string(), required: z.boolean() }, async ({ id, required }, app) => {
    const zone = app.store.get('buyer_zone', id);
    return zone ? changeSignIn(app, zone, required) : refuse(404, gone);
  }),
  answer(readProcess, {}, (_, app) => ({ ok: true, steps: _bzProcessFor(app.loadConfig()) })),
  answer(saveProcess, { steps: z.array(z.looseObject({})) }, async ({ steps }, app) => {
    const buyingProcess = steps.length ? _bzProcessFor({ buyingProcess: steps }) : undefined;
    await app.saveConfig({ buyingProcess });
    return { ok: true, steps: _bzProcessFor(app.loadConfig()) };
  }),
  answer(zoneDraft, { recordId: z.string() }, async ({ recordId }, app) => {
    const zone = app.store.get('buyer_zone', recordId);
    if (!zone) return refuse(404, gone);
    const room = await roomOf(app, recordId);
    const config = app.loadConfig();
    const me = await app.use(listings)._bzMe();
    const buyers = _bzBuyers(app, recordId);
    // By their names alone: pictures are made when the page goes out.
    const own = await _bzListings(app, config, me);
    const fits = await _bzFits(app, config, buyers, new Map(), own);
    const named = (homes: readonly HomeCard[]): ZoneDraft['listings'] => homes.map(({ id, label }) => ({ id, label }));
    return {
      ok: true,
      roomId: room?.id ?? '',
      buyers: buyers.map(({ id, name, email }) => ({ id, name, email })),
      signInAsks: strangers(room, buyers),
      me: me ? { id: me.id, name: displayName('contact', me) } : false,
      listings: named(own),
      fits: named(fits),
      inspections: inspectionsOn(app, [...own, ...fits], recordId),
      steps: _bzProcessFor(config),
    };
  }),
  answer(zoneInterest, { contact: text_, listing: text_ }, (sent, app) => _zoneInterest(app, sent)),
];

/** Readers who gave an address that nobody on the page has. */
function strangers(room: Zone | undefined, buyers: readonly { email: string }[]): { email: string; name?: string }[] {
  const known = new Set([
    ...buyers.map(({ email }) => email),
    ...Object.values(room?.content?.viewers ?? {}).map(({ email = '' }) => email.toLowerCase()),
  ]);
  const asks = new Map<string, { email: string; name?: string }>();
  for (const { email = '', name } of room?.activity ?? []) {
    const address = email.trim().toLowerCase();
    if (address.includes('@') && !known.has(address)) asks.set(address, { email: address, ...(name && { name }) });
  }
  return [...asks.values()];
}
