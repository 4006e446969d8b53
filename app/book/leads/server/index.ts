import { z } from 'zod';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { leadNews } from '../shared/news.ts';
import { answerScoring } from './answer-scoring.ts';
import { arrivals, noteArrival } from './arrivals.ts';
import { leadScores } from './door.ts';
import { keepScored, makeLeadScores } from './scores.ts';

export const leads: ServerFeature = {
  services: [provide(arrivals, () => []), provide(leadScores, makeLeadScores)],
  routes: [
    answer(leadNews, { since: z.string() }, ({ since }, app) => {
      const all = app.use(arrivals);
      return { ok: true, latest: all.at(-1)?.at ?? '', items: all.filter(({ at }) => at > since) };
    }),
    ...answerScoring,
  ],
  onWrite: (write, app) => noteArrival(app.use(arrivals), write),
  start: keepScored,
};
