// Builds the owner's page and sends it, whole the first time and after that only what a partner lacks.
import type { App } from '#core/server/app.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import { blocksFor } from '#zones/hub/shared/blocks.ts';
import { canonIn } from '#zones/hub/shared/media.ts';
import type { Viewers, ZonePayload } from '#zones/hub/shared/payload.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import type { NetZone } from '../shared/net-zone.ts';
import type { Engine } from './engine.ts';
import { headsOf } from './ledger.ts';
import { everyoneOf, formerOf, memberOf, refOf, rosterOf } from './people.ts';
import { _nzFetchPicture, heldPicture, picsIn, splitPictures, type Pictures } from './pictures.ts';

export const PAGE_MAX: number = 4 * 1024 * 1024;

export interface Built {
  page: ZonePayload;
  pics: Pictures;
  embedded: number;
  left: number;
}

const inKb = (bytes: number): number => Math.round(bytes / 1024);

/** A hosted reader's reference is the secret of their personal link, so each is filed under their reader key instead. */
function underReaderKeys(viewers: Viewers = {}): Viewers {
  return Object.fromEntries(
    Object.values(viewers).flatMap((viewer) => (viewer?.email ? [[refOf(plainAddress(viewer.email)), viewer]] : [])),
  );
}

export async function buildPage(app: App, { content }: Pick<Zone, 'content'>): Promise<Built | { error: string }> {
  if (!content) return { error: 'This zone has no page yet. Build it and press Publish once, then connect it.' };
  const { payload, pics, ...counts } = await splitPictures(canonIn(structuredClone(content)), (url) => _nzFetchPicture(app, url));
  const page = { ...payload, viewers: underReaderKeys(payload.viewers), publishedAt: new Date(app.now()).toISOString() };
  const bytes = JSON.stringify(page).length + JSON.stringify(pics).length;
  if (bytes <= PAGE_MAX) return { page, pics, ...counts };
  return {
    error: `This zone is ${inKb(bytes)} KB with its pictures, and a zone connected in the app can be up to ${inKb(PAGE_MAX)} KB. Remove or shrink a large picture or imported page.`,
  };
}

/** The page without the readers who are not on this zone, and without the sections that are for others. */
function forPartner(zone: NetZone, address: string): ZonePayload {
  const [refs, own] = [everyoneOf(zone).map(refOf), refOf(address)];
  const { viewers = {}, blocks } = zone.payload ?? {};
  return {
    ...zone.payload,
    viewers: Object.fromEntries(Object.entries(viewers).filter(([ref]) => refs.includes(ref))),
    ...(blocks && { blocks: blocksFor(blocks, viewers[own]?.id, own) }),
  };
}

export async function sendPage(engine: Engine, zone: NetZone, address: string, force = false): Promise<boolean> {
  const { app } = engine;
  const { title, publishedAt, log } = zone;
  const member = memberOf(zone, address);
  const isFresh = force || !member?.sentPub;
  const theirs = isFresh ? {} : (member?.pics ?? {});
  const payload = forPartner(zone, address);
  const hashes = picsIn(payload);
  const lacking = hashes.filter((hash) => !theirs[hash]);
  const isSent = await engine.send(zone, address, 'netzone_page', {
    title,
    publishedAt,
    members: rosterOf(zone),
    former: formerOf(zone),
    ownerPub: app.loadConfig().e2ePubKey ?? '',
    heads: headsOf(log),
    ...(isFresh && { state: { log } }),
    ...((isFresh || member?.sentPub !== publishedAt) && {
      payload,
      pics: Object.fromEntries(lacking.map((hash) => [hash, heldPicture(app, zone.id, hash)])),
    }),
  });
  if (!isSent || !member) return isSent;
  member.sentPub = publishedAt;
  member.pics = { ...theirs, ...Object.fromEntries(hashes.map((hash) => [hash, 1 as const])) };
  await engine.save(zone);
  return true;
}

export async function sendRoster(engine: Engine, zone: NetZone, except?: string): Promise<void> {
  const members = rosterOf(zone);
  for (const { email } of members) if (email !== except) await engine.send(zone, email, 'netzone_roster', { members });
}
