import { z } from 'zod';
import { answer, provide, service, type ServerFeature, type Service } from '#core/server/feature.ts';
import { linkableSearch } from '../shared/linkable-search.ts';
import { recordSearch } from '../shared/record-search.ts';
import { searchAll } from '../shared/search-all.ts';
import { addressIndex, nameIndex, textSearch } from './door.ts';
import { makeNameKeeper, type NameKeeper } from './name-index.ts';
import { makeRecordSearch, type RecordSearch } from './record-search.ts';
import { makeSearch, type Search } from './search.ts';

const searches: Service<Search> = service('the search index');
const nameKeeper: Service<NameKeeper> = service('keeper of the index of names');
const recordSearches: Service<RecordSearch> = service('the index of records');
const linkable = ['contact', 'partner'];
const text = z.string().max(1000).optional();

export const search: ServerFeature = {
  services: [
    provide(searches, makeSearch),
    provide(recordSearches, makeRecordSearch),
    provide(nameKeeper, makeNameKeeper),
    provide(nameIndex, ({ use }) => use(nameKeeper).names),
    provide(addressIndex, ({ use }) => use(nameKeeper).addresses),
    provide(textSearch, (app) => app.use(searches)),
  ],
  routes: [
    answer(searchAll, { q: text, mode: text }, async ({ q = '', mode = '' }, app) => {
      const beside = app.gather('searchedToo').map((find) => find(q, mode, app));
      return { results: (await Promise.all([...beside, app.use(searches).find(q, mode)])).flat() };
    }),
    answer(linkableSearch, { q: z.string() }, async ({ q }, { use }) => {
      const found = await Promise.all(linkable.map((type) => use(recordSearches).search({ q, type })));
      return {
        ok: true,
        results: found.flat().map(({ entityType, id, name, sub, email = '' }) => ({ kind: entityType, id, name, sub, email })),
      };
    }),
    answer(recordSearch, { q: text, type: text, exclude: text, scope: text, mode: text }, async (query, { use }) => {
      const types = (query.type ?? '').split(',');
      const found = await Promise.all(types.map((type) => use(recordSearches).search({ ...query, type })));
      return { ok: true, results: found.flat() };
    }),
  ],
  onWrite(write, { use }) {
    const { action, table, record } = write;
    use(nameKeeper).noteWrite(write);
    if (action === 'delete') for (const index of [use(searches), use(recordSearches)]) index.forget(table, record.id);
  },
  async afterErase({ use }) {
    // A pass that runs already may be past the changed rows: the second one begins after them.
    for (const index of [use(searches), use(recordSearches)]) {
      await index._ftsSync();
      await index._ftsSync();
      await index.clear();
    }
  },
  wiping: {
    after({ use }, tables) {
      for (const index of [use(searches), use(recordSearches)]) for (const table of tables) index.forgetAll(table);
    },
  },
  start({ after, every, use }) {
    for (const index of [use(searches), use(recordSearches)]) index.prepare();
    const sync = (): Promise<number> => use(searches)._ftsSync();
    after('the search index', 1000, sync);
    every('the search index', 30_000, sync);
    every('the index of records', 30_000, () => use(recordSearches)._ftsSync());
  },
};
