import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { tableName } from '#core/shared/records.ts';
import { text } from '#book/records/shared/first-text.ts';
import { teammates } from '#team/sync/server/door.ts';
import { isKeyElsewhere, keptElsewhere } from '#zones/links/shared/page-links.ts';
import { publishing, turns } from '#zones/hub/server/door.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import { answerQuestion, isLive, type Zone } from '#zones/hub/shared/zone.ts';
import type { Listing } from '../../shared/home-records.ts';
import type { SellerContent } from '../../shared/seller-content.ts';
import { listings } from '../door.ts';
import type { FoundListing } from '../listings.ts';
import { _bzFaqUpsert } from '../zones/questions.ts';
import { _sdAgentCard } from '../zones/zone-records.ts';
import { _szPayload } from './content.ts';
import { answerForm, noteForm, sellerBlocks } from './page.ts';
import { _szThreadAdd } from './thread.ts';

/** The page of a listing's seller; of two, which a merge may leave, the one that is live. */
export async function _szRoomFor({ store }: App, listingId: string): Promise<Zone | undefined> {
  const own = (await store.find('prospect_room', { entityId: listingId, entityType: 'seller_zone' })).filter(({ teamZone }) => !teamZone);
  return own.find(isLive) ?? own[0];
}

export function listingOn(app: App, id: string): FoundListing {
  const listing = app.use(listings)._bzFindListing(id);
  if (!listing) throw new Refusal('That listing is not on file.');
  return listing;
}

const titles = (address: string): Pick<Zone, 'entityName' | 'title'> => ({ entityName: address, title: `${address} — for the seller` });

/** Publishes the page of a listing's seller, or publishes it again on its link; throws a sentence. */
export function _szPublishCore(app: App, listingId: string): Promise<{ ok: true; url: string; roomId: string; publishedAt: string }> {
  return app.use(turns)(`seller page ${listingId}`, async () => {
    const config = app.loadConfig();
    const listing = listingOn(app, listingId);
    const seller = await _szPayload(app, config, listing, true);
    const before = await _szRoomFor(app, listingId);
    const { knownMembers, ownInstalls } = app.use(teammates);
    if (!(before && isLive(before)) && listing.sellerPageUrl && isKeyElsewhere(listing, config, knownMembers()))
      throw new Refusal(keptElsewhere(listing, 'this seller’s page', ownInstalls()));
    const code = text(listing.sellerPagePassword);
    const { name, firm, email, phone } = await _sdAgentCard(app, config);
    const { address } = seller.home;
    const { zone } = await app.use(publishing).publish({
      payload: { title: address, sharedBy: { name, company: firm, email, phone }, blocks: sellerBlocks(seller), seller },
      passwordHash: code && createHash('sha256').update(code).digest('hex'),
      fields: {
        ...(before ? { id: before.id } : { createdAt: new Date(app.now()).toISOString(), activity: [] }),
        entityType: 'seller_zone',
        entityId: listingId,
        ...titles(address),
      },
    });
    await app.store.link(listingId, zone.id).catch(() => undefined);
    const page = { sellerPageUrl: text(zone.url), pageInstallId: config.installId };
    await app.store.patch(listing._type, listingId, page as Partial<Listing>, { actor: 'system', onlyChanges: true });
    return { ok: true, url: text(zone.url), roomId: zone.id, publishedAt: text(zone.publishedAt) };
  });
}

const signature = (content: SellerContent): string => JSON.stringify({ ...content, at: '' });

/** Publishes the live pages again on which a seller would see a difference; gives their number. */
export async function followSellers(app: App): Promise<number> {
  let count = 0;
  for (const { id, entityId = '', content } of (await app.store.find('prospect_room', { entityType: 'seller_zone' })).filter(isLive)) {
    try {
      const listing = app.use(listings)._bzFindListing(entityId);
      if (!listing || !content?.seller) continue;
      const seller = await _szPayload(app, app.loadConfig(), listing);
      if (signature(seller) === signature(content.seller)) continue;
      const { address } = seller.home;
      const isRenamed = address !== content.seller.home.address;
      const next = { ...(isRenamed && { title: address }), blocks: sellerBlocks(seller), seller, publishedAt: seller.at };
      const fields = isRenamed ? titles(address) : {};
      await app.use(publishing).republish(id, (shown) => ({ ...shown, ...next }), { fields, quiet: true });
      count += 1;
    } catch (error) {
      app.log(`[seller-zone] page of ${entityId} not refreshed: ${reasonOf(error)}`);
    }
  }
  return count;
}

/** The same, and nothing at all while neither a record that they show nor the day has changed. */
export function makeFollower(app: App): () => Promise<unknown> {
  let last = '';
  // Leads, for those who came to an open house.
  const tables = ['property', 'showing', 'transaction', 'document', 'lead'] as const;
  return async () => {
    const types = [
      ...tables,
      tableName('showing_day'),
      tableName('open_house'),
      ...app
        .use(listings)
        .onOffer()
        .map(({ type }) => type),
    ];
    const now = [localDay(new Date(app.now())), ...types.map((type) => app.store.tableVersion(type))].join(' ');
    if (now === last) return;
    last = now;
    await followSellers(app);
  };
}

/** A buyer who asked on their own page reads the seller's answer there. */
async function tellBuyers(app: App, listingId: string, question: string, answer: string): Promise<void> {
  const plain = (asked = ''): string => asked.trim().toLowerCase();
  for (const room of (await app.store.find('prospect_room', { entityType: 'buyer_zone' })).filter(isLive)) {
    const answered = new Set(room.content?.qa?.flatMap(({ at, a }) => (at && a ? at : [])));
    const asked = room.activity?.filter(
      ({ kind, about, text: words, at }) =>
        kind === 'question' && about === `listing:${listingId}` && plain(words) === plain(question) && !answered.has(at),
    );
    for (const { at } of asked ?? []) {
      const told = await app.api(answerQuestion, { id: room.id, at, a: `${answer}\n— the seller` });
      if (!told.ok) app.log(`[seller-zone] an answer did not reach its buyer: ${told.error}`);
    }
  }
}

/** What a seller wrote on their page comes back to the listing. */
export async function landSellerActs(app: App, { entityId = '' }: Partial<Zone>, acts: readonly Act[]): Promise<void> {
  for (const { kind, text: said = '', fields = {}, formRef = '', at } of acts) {
    const listing = app.use(listings)._bzFindListing(entityId);
    if (!listing) return;
    const typed = Object.values(fields).join('\n').trim();
    const key = kind === 'form' && formRef.startsWith(answerForm) ? formRef.slice(answerForm.length) : '';
    const asked = key && listing.faq?.find((one) => one.key === key);
    if (asked && typed && listing.sellerCanAnswer) {
      await _bzFaqUpsert(app, entityId, asked.q ?? '', typed, { bySeller: true });
      await tellBuyers(app, entityId, asked.q ?? '', typed);
    }
    const isNote = kind === 'question' || kind === 'comment' || (kind === 'form' && formRef === noteForm);
    if (isNote && _szThreadAdd(listing, 'seller', said || typed, at))
      await app.store.patch(listing._type, entityId, { sellerThread: listing.sellerThread }, { actor: 'zone' });
  }
}
