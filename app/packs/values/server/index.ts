import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { mortgageRates } from '#insight/dashboards/shared/slots.ts';
import { answerReads, readsProvided } from './reads/answer-reads.ts';
import { makeRates, rates } from './rates/rates.ts';

export const values: ServerFeature = {
  services: [provide(rates, makeRates), readsProvided],
  routes: [
    ...answerReads,
    answer(mortgageRates, {}, async (_, app) => {
      const found = await app.use(rates)._bzRates();
      return { ok: true, ...(found && { rates: found }) };
    }),
  ],
};
