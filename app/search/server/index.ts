import { z } from 'zod';
import { answer, provide, service, type ServerFeature, type Service } from '#core/server/feature.ts';
import { searchAll } from '../shared/search-all.ts';
import { makeSearch, type Search } from './search.ts';

const searches: Service<Search> = service('the search index');

export const search: ServerFeature = {
  services: [provide(searches, makeSearch)],
  routes: [
    answer(searchAll, { q: z.string().max(1000).optional() }, async ({ q = '' }, app) => ({ results: await app.use(searches).find(q) })),
  ],
  onWrite: ({ action, table, record }, app) => (action === 'delete' ? app.use(searches).forget(table, record.id) : undefined),
  start: (app) => app.every('the search index', 30_000, () => app.use(searches)._ftsSync()),
};
