import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, type Answered, type Provided } from '#core/server/feature.ts';
import { ai } from '#ai/models/server/door.ts';
import { LI_PAL_APP, LI_PAL_ZONE } from '#packs/homes/server/door.ts';
import * as routes from '../../shared/home-reads.ts';
import { homeReads, type HomeReads } from '../door.ts';
import { makeDealRead } from './deal-read.ts';
import { drawDeal, drawOffer } from './draw.ts';
import { subjectOf } from './homes.ts';
import { makeOfferRead } from './offer-read.ts';
import { makePriceCheck } from './price-check.ts';

function makeHomeReads(app: App): HomeReads {
  const _priceCheck = makePriceCheck(app);
  const _dealRead = makeDealRead(app, _priceCheck);
  return {
    _priceCheck,
    _offerRead: makeOfferRead(app, _priceCheck),
    _dealRead,
    _dealEval: async (type, id, mode, force) => (app.use(ai)._aiReady() ? _dealRead(type, id, mode, force) : undefined),
  };
}
export const readsProvided: Provided = provide(homeReads, makeHomeReads);

const about = { type: z.string(), id: z.string() };
const asked = { ...about, force: z.boolean().default(false) };
const drawn = { ...about, theme: z.string().optional() };
const paletteFor = (theme?: string) => (theme === 'app' ? LI_PAL_APP : LI_PAL_ZONE);

export const answerReads: Answered[] = [
  answer(routes.offerRead, asked, async ({ type, id, force }, app) => ({
    ok: true,
    read: await app.use(homeReads)._offerRead(type, id, force),
  })),
  answer(routes.dealRead, asked, async ({ type, id, force }, app) => ({
    ok: true,
    read: await app.use(homeReads)._dealRead(type, id, undefined, force),
  })),
  answer(routes.priceCheck, asked, async ({ type, id, force }, app) => ({
    ok: true,
    ...(await app.use(homeReads)._priceCheck(type, id, force)),
  })),
  answer(routes.offerReadHtml, drawn, async ({ type, id, theme }, app) => {
    const read = (await subjectOf(app, type, id)).offer?.listing.offerRead;
    return { ok: true, html: read ? drawOffer(paletteFor(theme), read) : '', read: read ?? null };
  }),
  answer(routes.dealReadHtml, drawn, async ({ type, id, theme }, app) => {
    const read = (await subjectOf(app, type, id)).offer?.listing.dealRead;
    return { ok: true, html: read ? drawDeal(paletteFor(theme), read) : '', read: read ?? null };
  }),
];
