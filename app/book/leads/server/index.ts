import { z } from 'zod';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { leadNews } from '../shared/news.ts';
import { answerScoring } from './answer-scoring.ts';
import { arrivals, noteArrival } from './arrivals.ts';
import { answerConvert, makeLeadConversion } from './convert.ts';
import { leadActivities, leadConversion, leadScores } from './door.ts';
import { carry, repair } from './lead-activities.ts';
import { keepScored, makeLeadScores } from './scores.ts';

export const leads: ServerFeature = {
  services: [
    provide(leadActivities, ({ store }) => ({ carry: (lead, contactId) => carry(store, lead, contactId) })),
    provide(arrivals, () => []),
    provide(leadScores, makeLeadScores),
    provide(leadConversion, makeLeadConversion),
  ],
  routes: [
    answer(leadNews, { since: z.string() }, ({ since }, app) => {
      const all = app.use(arrivals);
      return { ok: true, latest: all.at(-1)?.at ?? '', items: all.filter(({ at }) => at > since) };
    }),
    ...answerScoring,
    answerConvert,
  ],
  onWrite: (write, app) => noteArrival(app.use(arrivals), write),
  start(app) {
    keepScored(app);
    app.after('the activities of converted leads', 40_000, () => repair(app.store));
  },
};
