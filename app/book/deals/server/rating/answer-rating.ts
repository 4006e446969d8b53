import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { dealRating, saveSummary } from '../../shared/rating-routes.ts';
import { choiceFields, DEAL_SUMMARY_FIELDS } from '../../shared/summary-fields.ts';
import { keepRating, rateForScreen } from './rate-deal.ts';

const gone = { ok: false, error: 'That deal is not on file.' } as const;

const keys = new Set(DEAL_SUMMARY_FIELDS.map(({ key }) => key));

export const answerRating: Answered[] = [
  answer(dealRating, { oppId: z.string() }, async ({ oppId }, app) => {
    const deal = app.store.get('opportunity', oppId);
    return deal ? rateForScreen(app, deal) : gone;
  }),
  answer(saveSummary, { oppId: z.string(), summary: z.record(z.string(), z.string()) }, async ({ oppId, summary }, app) => {
    const deal = app.store.get('opportunity', oppId);
    if (!deal) return gone;
    const wrong = choiceFields.find(({ key, options }) => summary[key] && !options.includes(summary[key]));
    if (wrong) return { ok: false, error: `${wrong.label} has no choice “${summary[wrong.key]}”.` };
    const known = Object.fromEntries(Object.entries(summary).filter(([key]) => keys.has(key)));
    const dealSummary = { ...deal.dealSummary, ...known };
    await app.store.patch('opportunity', oppId, { dealSummary });
    const rating = await rateForScreen(app, { ...deal, dealSummary });
    await keepRating(app, { ...deal, dealSummary }, rating);
    return rating;
  }),
];
