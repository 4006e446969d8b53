import type { App } from '#core/server/app.ts';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { customTypes } from '#book/records/server/door.ts';
import { mortgageRates } from '#insight/dashboards/shared/slots.ts';
import { LI_PAL_ZONE } from '#packs/homes/server/door.ts';
import { answerValues } from './clients/answer-values.ts';
import { candidates, makeCandidates } from './clients/candidates.ts';
import { clientMarks, makeClientMarks } from './clients/mark.ts';
import { homeValues, makeHomeValues } from './clients/watch.ts';
import { askedPrice } from '../shared/home-reads.ts';
import { answerReads, readsProvided } from './reads/answer-reads.ts';
import { followDeal } from './reads/deal-read.ts';
import { drawDeal } from './reads/draw.ts';
import { followPrice, makeRecordedSales, recordedSales } from './reads/price-check.ts';
import { makeRates, rates } from './rates/rates.ts';

const hour = 3_600_000;
const monthly = (app: App) => (): unknown =>
  app.use(customTypes).all().has('transaction') ? app.use(homeValues)._hvMonthlyTick() : undefined;

export const values: ServerFeature = {
  services: [
    provide(rates, makeRates),
    readsProvided,
    provide(recordedSales, makeRecordedSales),
    provide(candidates, makeCandidates),
    provide(clientMarks, makeClientMarks),
    provide(homeValues, makeHomeValues),
  ],
  routes: [
    ...answerReads,
    ...answerValues,
    answer(mortgageRates, {}, async (_, app) => {
      const found = await app.use(rates)._bzRates();
      return { ok: true, ...(found && { rates: found }) };
    }),
  ],
  onWrite(write, app) {
    app.use(recordedSales).noteWrite(write);
    followDeal(app, write);
    void followPrice(app, write).catch((error: unknown) => app.log(`[price-check] a price was not followed: ${reasonOf(error)}`));
  },
  briefExtras: async (app) => ({ heldMails: await app.use(homeValues).unread() }),
  homeCard(listing) {
    const { dealRead } = listing;
    if (dealRead?.mode !== 'listing') return {};
    const { headline, at, price = askedPrice(listing) } = dealRead;
    // What was said of another price would contradict the one on the card.
    if (price !== askedPrice(listing)) return {};
    return { marketRead: { headline, at, html: drawDeal(LI_PAL_ZONE, dealRead) } };
  },
  start(app) {
    // Somebody who closes the app every evening has their month too.
    app.after('past clients and their homes', hour / 12, monthly(app));
    app.every('past clients and their homes', 6 * hour, monthly(app));
  },
};
