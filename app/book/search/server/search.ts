import type { App } from '#core/server/app.ts';
import type { SearchHit } from '../shared/search-all.ts';
import type { TextSearch } from './door.ts';
import { _FTS_SOURCES, _ftsDocFor, _ftsResultRow, excerpt, searchedFields } from './search-text.ts';
import { isEnough, makeTextIndex, wordsOf, type TextIndex } from './text-index.ts';

export interface Search extends Omit<TextIndex, 'find'>, TextSearch {
  /** The records that hold every word of the term, its words taken as beginnings. */
  find(term: string): Promise<SearchHit[]>;
}

const most = 20;
const hiding = ['inboxHidden', 'deletedAt'] as const;

export function makeSearch(app: App): Search {
  const index = makeTextIndex(app, {
    name: 'search_fts',
    side: '_fts',
    sources: () => _FTS_SOURCES,
    fieldsOf: (source) => [...searchedFields[source as keyof typeof searchedFields], ...hiding],
    // A mail that the user deleted is shown nowhere, and to no AI.
    docFor: (table, record) => (hiding.some((field) => record[field]) ? null : _ftsDocFor(table, record)),
    dates: ['date', 'sentAt', 'uploadedAt', 'createdAt'],
  });
  return {
    ...index,
    holding: (table, words, atMost) => index.find(words.flatMap(wordsOf), atMost, table),
    async find(term) {
      const words = wordsOf(term);
      if (!isEnough(words)) return [];
      const found = await index.findTitled(words, most);
      const records = new Map(
        [...Map.groupBy(found, ({ table }) => table)].flatMap(([table, hits]) =>
          app.store
            .findLeanIds(
              table,
              hits.map(({ id }) => id),
            )
            .map((record) => [`${table}/${record.id}`, record]),
        ),
      );
      return found.flatMap(({ table, id, title, body }) => {
        const record = records.get(`${table}/${id}`);
        // The index may be a moment late.
        if (!record || hiding.some((field) => Reflect.get(record, field))) return [];
        return _ftsResultRow(table, record, title, excerpt(body, words));
      });
    },
  };
}
