import type { App } from '#core/server/app.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { hasLeftOut, lookedFor } from '#core/shared/searched.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { accountIdOf, accountWith, isLeftBehind, isLostNote, meantType } from '#book/companies/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import { isSide } from '#mail/filing/shared/sides.ts';
import { _mailHappened } from '#mail/mailbox/shared/message.ts';
import { subjectPrefixes } from '#mail/mailbox/shared/reading/languages.ts';
import type { SearchHit } from '../shared/search-all.ts';
import type { TextSearch } from './door.ts';
import { _FTS_SOURCES, _ftsDocFor, _ftsResultRow, excerpt, searchedFields } from './search-text.ts';
import { isEnough, makeTextIndex, wordsOf, type Found, type TextIndex } from './text-index.ts';

export interface Search extends Omit<TextIndex, 'find'>, TextSearch {
  /** The records that hold every word of the term, its words taken as beginnings, and none behind a minus; with a mode those on that side of the wall. */
  find(term: string, mode?: string): Promise<SearchHit[]>;
}

type Hit = Found & { record: AnyRecord };

const most = 20;
/** How far down the list is looked for hits on the wanted side. */
const mostLooked = 320;
const hiding = ['inboxHidden', 'deletedAt'] as const;
/** What the user deleted, and drafts that were dismissed or whose mail has a row of its own. */
const isGone = (table: string, record: { [field: string]: unknown }): boolean =>
  hiding.some((field) => record[field]) || (table === 'email_send' && ['discarded', 'superseded'].includes(String(record['status'])));

const nameOf = ({ id, messageId }: AnyRecord): string => String(messageId || id).replace(/[<>]/g, '');

export function makeSearch(app: App): Search {
  const index = makeTextIndex(app, {
    name: 'search_fts',
    side: '_fts',
    sources: () => _FTS_SOURCES,
    fieldsOf: (source) => [...searchedFields[source as keyof typeof searchedFields], ...hiding, 'status'],
    // It is shown nowhere, and to no AI.
    docFor: (table, record) => (isGone(table, record) ? null : _ftsDocFor(table, record)),
    dates: ['date', 'sentAt', 'uploadedAt', 'createdAt'],
  });
  /** With their records; the index may be a moment late. */
  async function look(words: readonly string[], upTo: number): Promise<{ hits: Hit[]; isAll: boolean }> {
    const found = await index.findTitled(words, upTo);
    const records = new Map(
      [...Map.groupBy(found, ({ table }) => table)].flatMap(([table, hits]) => {
        const ids = hits.map(({ id }) => id);
        return app.store.findLeanIds(table, ids).map((record) => [`${table}/${record.id}`, record as AnyRecord]);
      }),
    );
    const hits = found.flatMap((one) => {
      const record = records.get(`${one.table}/${one.id}`);
      if (!record || isGone(one.table, record)) return [];
      return one.table === 'note' && isLostNote(app.store, record) ? [] : { ...one, record };
    });
    // What the app sent comes back with the mailbox.
    const copies = new Set(hits.flatMap(({ table, record }) => (table === 'email' ? nameOf(record) : [])));
    return { hits: hits.filter(({ table, record }) => table !== 'email_send' || !copies.has(nameOf(record))), isAll: found.length < upTo };
  }

  async function onSide(hits: readonly Hit[], mode: string): Promise<Hit[]> {
    const placed = hits.map((hit) => ({ hit, kind: hit.table, refId: hit.id, companyId: accountIdOf(app.store, hit.record) }));
    return (await app.use(wall)._memWallHits(placed, mode)).map(({ hit }) => hit);
  }

  /** What outlives the record that it was filed on opens on its account, or by itself. */
  function afterIts(record: AnyRecord): Pick<SearchHit, 'entityType' | 'entityId' | 'entityName'> {
    const account = accountWith(app.store, accountIdOf(app.store, record));
    return account ? { entityType: account.type, entityId: account.id, entityName: account.name } : { entityType: '', entityId: '' };
  }

  function filedOn({ entityType, entityId }: SearchHit): Pick<SearchHit, 'entityName'> {
    const type = meantType(app.store, entityType, entityId);
    const record = isTableName(type) && app.store.get(type, entityId);
    return record ? { entityName: displayName(type, record) } : {};
  }

  return {
    ...index,
    holding: (table, words, atMost) => index.find(words.flatMap(wordsOf), atMost, table),
    async find(typed, mode) {
      const { term, without } = lookedFor(typed.replace(subjectPrefixes, ''));
      const words = wordsOf(term);
      if (!isEnough(words)) return [];
      let kept: Hit[] = [];
      for (let upTo = most; upTo <= mostLooked; upTo *= 4) {
        const { hits, isAll } = await look(words, upTo);
        const wanted = hits.filter(({ title, body }) => !hasLeftOut(`${title} ${body}`, without));
        kept = isSide(mode) ? await onSide(wanted, mode) : wanted;
        if (isAll || kept.length >= most || !(isSide(mode) || without.length)) break;
      }
      return kept.slice(0, most).map(({ table, record, title, body }) => {
        const row = _ftsResultRow(table, record, title, excerpt(body, words));
        return {
          ...row,
          ...(isLeftBehind(app.store, record) ? afterIts(record) : filedOn(row)),
          ...(table === 'email_send' && !_mailHappened(record) && { unsent: true as const }),
        };
      });
    },
  };
}
