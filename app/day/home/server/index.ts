import { answer, type ServerFeature } from '#core/server/feature.ts';
import { bookState } from '../shared/book-state.ts';

const somebody = ['company', 'contact', 'lead'] as const;
const fewCompanies = 10;

export const home: ServerFeature = {
  routes: [
    answer(bookState, {}, (_, { store }) => ({
      ok: true,
      empty: !somebody.some((type) => store.count(type)),
      few: store.count('company') < fewCompanies,
      hasMail: store.count('email') > 0,
    })),
  ],
};
