import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { text } from '#book/records/shared/first-text.ts';
import { publishing } from '#zones/hub/server/door.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import type { Listing } from '../../shared/home-records.ts';
import {
  noteToSeller,
  publishSellerPage,
  saveSellerPage,
  sellerDocuments,
  sellerPageStatus,
  sellerParts,
  sellerWeekly,
  shareSellerDocuments,
  unpublishSellerPage,
} from '../../shared/seller-page.ts';
import type { FoundListing } from '../listings.ts';
import { _szPayload } from './content.ts';
import { _szDocCandidates } from './documents.ts';
import { _szPublishCore, _szRoomFor, listingOn } from './publish.ts';
import { _szUnpublishCore } from './take-down.ts';
import { _szThreadAdd, _szThreadOf } from './thread.ts';
import { sellerWeek } from './weekly-mail.ts';

const listingId = z.string();

/**
 * Stores a change and publishes a live page with it; tells whether there is one. What the page could not take is not kept
 * either, so that what is stored and what a seller reads say the same.
 */
async function change(app: App, before: FoundListing, fields: Partial<Listing>, undo = (): Partial<Listing> => ({})): Promise<boolean> {
  const was = Object.fromEntries(Object.keys(fields).map((key) => [key, before[key as keyof Listing]]));
  await app.store.patch(before._type, before.id, fields);
  const room = await _szRoomFor(app, before.id);
  const live = room !== undefined && isLive(room);
  if (!live) return false;
  try {
    await _szPublishCore(app, before.id);
  } catch (error) {
    await app.store.patch(before._type, before.id, { ...was, ...undo() });
    throw error;
  }
  return true;
}

export const answerSellers: Answered[] = [
  answer(sellerPageStatus, { listingId }, async (sent, app) => {
    const listing = listingOn(app, sent.listingId);
    const room = await _szRoomFor(app, listing.id);
    const stillOpen = room?.unpublishedAt && (await app.use(publishing).stillOpen()).get(room.roomToken);
    return {
      ok: true,
      room: room?.url
        ? {
            url: room.url,
            ...(room.publishedAt && { publishedAt: room.publishedAt }),
            ...(room.unpublishedAt && { unpublishedAt: room.unpublishedAt }),
            ...(stillOpen && { stillOpen }),
            activity: room.activity?.length ?? 0,
          }
        : null,
      settings: {
        canAnswer: listing.sellerCanAnswer === true,
        password: text(listing.sellerPagePassword),
        update: text(listing.sellerUpdate),
        show: listing.sellerShow ?? {},
        ...(listing.sellerTakeDown && { takeDown: listing.sellerTakeDown }),
      },
      thread: _szThreadOf(listing),
    };
  }),
  answer(
    saveSellerPage,
    {
      listingId,
      canAnswer: z.boolean().optional(),
      password: z.string().trim().max(100, 'An access code has at most 100 characters.').optional(),
      show: z.partialRecord(z.enum(sellerParts.map(([key]) => key)), z.boolean()).optional(),
      takeDown: z.object({ when: z.enum(['never', 'date', 'sold', 'sold30']), date: z.string() }).optional(),
    },
    async ({ canAnswer, password, show, takeDown, ...sent }, app) => {
      if (takeDown?.when === 'date' && !z.iso.date().safeParse(takeDown.date).success)
        return refuse(400, 'Pick the day the page comes down.');
      const listing = listingOn(app, sent.listingId);
      const republished = await change(app, listing, {
        ...(canAnswer !== undefined && { sellerCanAnswer: canAnswer }),
        ...(password !== undefined && { sellerPagePassword: password }),
        ...(show && { sellerShow: { ...listing.sellerShow, ...show } }),
        ...(takeDown && { sellerTakeDown: takeDown }),
      });
      const saved = listingOn(app, listing.id);
      return { ok: true, canAnswer: saved.sellerCanAnswer === true, password: text(saved.sellerPagePassword), republished };
    },
  ),
  answer(noteToSeller, { listingId, text: z.string().trim().max(4000, 'A note has at most 4,000 characters.') }, async (sent, app) => {
    const listing = listingOn(app, sent.listingId);
    const at = new Date(app.now()).toISOString();
    const noted = { sellerThread: listing.sellerThread };
    _szThreadAdd(noted, 'agent', sent.text, at);
    // The seller may have written meanwhile.
    const without = (): Partial<Listing> => ({ sellerThread: _szThreadOf(listingOn(app, listing.id)).filter((one) => one.at !== at) });
    const live = await change(app, listing, { ...noted, sellerUpdate: sent.text, sellerUpdateAt: at }, without);
    return { ok: true, thread: _szThreadOf(listingOn(app, listing.id)), live };
  }),
  answer(publishSellerPage, { listingId }, async (sent, app) => _szPublishCore(app, sent.listingId)),
  answer(unpublishSellerPage, { listingId }, async (sent, app) => {
    const { error } = await _szUnpublishCore(app, sent.listingId);
    return error ? refuse(502, `The page may still open: ${error} It comes down as soon as the service answers.`) : { ok: true };
  }),
  answer(sellerDocuments, { listingId }, async (sent, app) => ({
    ok: true,
    rows: await _szDocCandidates(app, listingOn(app, sent.listingId)),
  })),
  answer(shareSellerDocuments, { listingId, ids: z.array(z.string()).max(200) }, async ({ ids, ...sent }, app) => {
    const listing = listingOn(app, sent.listingId);
    // Only what is filed on this home can go to its seller.
    const own = new Set((await _szDocCandidates(app, listing)).map(({ id }) => id));
    const live = await change(app, listing, { sellerDocs: [...new Set(ids)].filter((id) => own.has(id)) });
    const shared = live ? ((await _szRoomFor(app, listing.id))?.content?.seller?.docs?.length ?? 0) : 0;
    return { ok: true, rows: await _szDocCandidates(app, listingOn(app, listing.id)), live, picked: ids.length, shared };
  }),
  answer(sellerWeekly, { listingId }, async (sent, app) => ({
    ok: true,
    ...sellerWeek(await _szPayload(app, app.loadConfig(), listingOn(app, sent.listingId))),
  })),
];
