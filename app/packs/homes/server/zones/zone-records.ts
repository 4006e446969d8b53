import { createHmac, randomBytes } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address, noAddress } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName, personName } from '#book/records/shared/record-name.ts';
import { personalLink } from '#zones/hub/shared/addresses.ts';
import type { HandOver } from '#team/policy/server/door.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import type { BuyerZone } from '../../shared/home-records.ts';
import { initialsOf, type AgentCard } from '../../shared/buyer-zone.ts';
import { listings, type PersonKeys } from '../door.ts';

const patienceMs = 60_000;

/** A page that a colleague published is known here by its address alone. */
export const isPublished = ({ zoneUrl }: BuyerZone): boolean => text(zoneUrl) !== '';

/** By the lost install that this computer replaces: the seed of the keys in its people's links, where two people's pages stand here. */
const handedSeeds = ({ handedKeySeeds = '' }: Config): Record<string, string> => (handedKeySeeds ? JSON.parse(handedKeySeeds) : {});

export function makePersonKeys(app: App): PersonKeys {
  const keys = new Map<string, string>();
  let seed = '';
  let handed = '';
  return {
    _zevirPersonKey(id) {
      const config = app.loadConfig();
      const { personKeySeed, handedKeySeeds = '' } = config;
      if (!personKeySeed || personKeySeed !== seed || handedKeySeeds !== handed) {
        keys.clear();
        seed = personKeySeed || randomBytes(24).toString('hex');
        handed = handedKeySeeds;
        // Written at once: an answer that came under a key must find its way back after a restart.
        if (!personKeySeed)
          app
            .saveConfig({ personKeySeed: seed })
            .catch((error: unknown) => app.log(`[zones] the keys of people's links: ${reasonOf(error)}`));
      }
      const known = keys.get(id);
      if (known) return known;
      const maker = handed && app.store.get('contact', id)?.createdByInstallId;
      const own = (maker && handedSeeds(config)[maker]) || seed;
      const key = `p${createHmac('sha256', own).update(id).digest('hex').slice(0, 23)}`;
      keys.set(id, key);
      return key;
    },
  };
}

/** The keys in people's links must lead to the same people on the computer that replaces a lost one. */
export const keySeedHandOver: HandOver = {
  kind: 'link seed',
  keep({ loadConfig }) {
    const { personKeySeed = '', handedKeySeeds = '' } = loadConfig();
    return [personKeySeed, handedKeySeeds].filter(Boolean);
  },
  async take(app, seed, { from, ownPages }) {
    // The lost computer had replaced another one.
    if (seed.startsWith('{')) {
      await app.saveConfig((now) => ({ handedKeySeeds: JSON.stringify({ ...JSON.parse(seed), ...handedSeeds(now) }) }));
      return 'took';
    }
    // Links that people have from this computer itself must go on as well.
    await app.saveConfig((now) =>
      ownPages && now.personKeySeed ? { handedKeySeeds: JSON.stringify({ ...handedSeeds(now), [from]: seed }) } : { personKeySeed: seed },
    );
    return 'took';
  },
};

/** Where the service behind the showing days' pages is reached; throws what to set where it has no address. */
export function _zevirBase(config: Config): string {
  const base = address(config, 'zevirFnUrl');
  if (!base) throw new Refusal(noAddress('zevirFnUrl'));
  return base;
}

/** Asks the service behind the showing days' pages; throws its sentence when it refuses. */
export async function _zevirFnCall(app: App, config: Config, path: string, body: object): Promise<AnyRecord> {
  const base = _zevirBase(config);
  const envelope = { email: (config.userEmail ?? '').toLowerCase(), installId: config.installId ?? '', token: config.appToken ?? '' };
  const signal = AbortSignal.timeout(patienceMs);
  const asked = await app
    .fetch('Publishes your showing days, and brings back what buyers said', base + path, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ ...envelope, ...body }),
      signal,
    })
    .catch(() => {
      throw new Refusal(
        signal.aborted ? 'The showing day service did not answer in time.' : 'The showing day service could not be reached.',
      );
    });
  const answer = Object(await asked.json().catch(() => ({}))) as AnyRecord;
  if (!asked.ok || answer['ok'] !== true) throw new Refusal(text(answer['error']) || `zevir function HTTP ${asked.status}`);
  return answer;
}

/** The link of a contact's own live page, and the name by which to speak of it. */
export async function _zevirZoneForContact(
  { store }: App,
  contactId: string,
  contact: Partial<Contact>,
): Promise<{ url: string; label: string } | undefined> {
  if (!contactId) return undefined;
  const label = text(contact.lastName) || (text(contact.name).split(' ').at(-1) ?? '');
  const own = store
    .findLeanIds('buyer_zone', store.getLinked(contactId))
    .filter(({ roomToken, zoneLinks }) => roomToken && zoneLinks?.[contactId])
    .toSorted((a, b) => text(b.publishedAt).localeCompare(text(a.publishedAt)));
  if (own[0]) return { url: own[0].zoneLinks![contactId]!, label };
  const zone = (await store.find('prospect_room', { entityId: contactId })).find((one) => one.entityType === 'contact' && isLive(one));
  return zone?.url ? { url: zone.url, label } : undefined;
}

/** The Rudi Zadus that a contact is on, the latest changed first. */
export function _bzZonesForContact({ store }: App, contactId: string): BuyerZone[] {
  return store
    .findLeanIds('buyer_zone', contactId ? store.getLinked(contactId) : [])
    .toSorted((a, b) => text(b.updatedAt).localeCompare(text(a.updatedAt)));
}

/** Where a person's live Rudi Zadu opens: under their own link, else at its front door. */
export function _sdZoneLinkFor(app: App, contactId: string): { url: string; name: string } | undefined {
  for (const { roomToken, unpublishedAt, zoneLinks, zoneUrl, name } of _bzZonesForContact(app, contactId)) {
    const url = roomToken && !unpublishedAt ? zoneLinks?.[contactId] || text(zoneUrl) : '';
    if (url) return { url, name: text(name) };
  }
  return undefined;
}

/** The links of a page that came down lead nowhere; the next publish gives them anew. */
export async function _bzRoomDown({ store, log, now }: App, { entityType, entityId = '' }: Partial<Zone>, at = ''): Promise<void> {
  if (entityType !== 'buyer_zone' || !store.get('buyer_zone', entityId)) return;
  const unpublishedAt = at || new Date(now()).toISOString();
  try {
    await store.patch('buyer_zone', entityId, { roomToken: '', zoneUrl: '', zoneLinks: {}, unpublishedAt }, { actor: 'system' });
  } catch (error) {
    log(`[buyer-zone] record not cleared after the page came down: ${reasonOf(error)}`);
  }
}

/** After a publish the record names the page, each person's link to it, and the team that stood on it. */
export async function noteRoomUp(
  { store, loadConfig }: App,
  { entityId = '', roomToken = '', url = '', publishedAt = '', content = {} }: Zone,
): Promise<void> {
  const stored = store.get('buyer_zone', entityId);
  if (!stored) return;
  const links = Object.entries(content.viewers ?? {}).flatMap(([ref, { id, kind }]) =>
    id && (kind ?? 'buyer') === 'buyer' ? [[id, personalLink(url, ref)] as const] : [],
  );
  const zoneTeam = (content.team ?? []).map(({ name = '', email = '' }) => ({ name, email }));
  // A page that is up again counts as up.
  const page = { roomToken, zoneUrl: url, pageInstallId: loadConfig().installId, publishedAt, unpublishedAt: undefined };
  const next = { ...page, zoneLinks: Object.fromEntries(links), zoneTeam };
  await store.patch('buyer_zone', entityId, next as Partial<BuyerZone>, { actor: 'system', onlyChanges: true });
}

/** The agent as buyers see them: what was set for this, else their own contact, else the settings. */
export async function _sdAgentCard(app: App, config: Config = app.loadConfig()): Promise<AgentCard> {
  const own = Object(config.zevirAgent) as Partial<AgentCard>;
  const me = await app.use(listings)._bzMe(config);
  const company = me?.companyId ? app.store.get('company', me.companyId) : null;
  const name = text(own.name) || (me && personName(me)) || text(config.userName);
  return {
    name,
    initials: initialsOf(name),
    title: text(own.title) || firstText(me ?? {}, 'jobTitle', 'title') || text(config.userTitle),
    firm:
      text(own.firm) ||
      (company && displayName('company', company)) ||
      firstText(me ?? {}, 'company') ||
      firstText(config, 'companyName', 'orgName'),
    phone: text(own.phone) || firstText(me ?? {}, 'mobile', 'phone') || text(config.userPhone),
    email: text(own.email) || text(me?.email) || text(config.userEmail),
    photo: text(own.photo) || (me && app.store.get('contact_photo', me.id)?.photo) || text(config.avatar),
  };
}
