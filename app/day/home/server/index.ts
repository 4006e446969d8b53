import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { bookState } from '../shared/book-state.ts';
import { answerCards, makeCard } from './cards.ts';
import { metricValues, recentReads } from './door.ts';
import { answerMetric, makeMetricValues } from './metrics.ts';
import { answerOutside, makeRecentReads } from './outside.ts';
import { answerSummary, makeSummary, summary } from './summary.ts';

const somebody = ['company', 'contact', 'lead'] as const;
/** Below both, the list that the user already keeps is not in the book; a club's or a creator's is one of people. */
const few = { company: 10, contact: 50 };

export const home: ServerFeature = {
  services: [provide(metricValues, makeMetricValues), provide(recentReads, makeRecentReads), provide(summary, makeSummary)],
  aiTools: [makeCard],
  routes: [
    ...answerCards,
    ...answerOutside,
    answerMetric,
    answerSummary,
    answer(bookState, {}, (_, { store }) => ({
      ok: true,
      empty: !somebody.some((type) => store.count(type)),
      few: store.count('company') < few.company && store.count('contact') < few.contact,
      hasMail: store.count('email') > 0,
    })),
  ],
};
