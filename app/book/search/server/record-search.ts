import type { App } from '#core/server/app.ts';
import { domOf } from '#core/shared/domain.ts';
import { tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { findable, searched, spelledOut } from '#core/shared/searched.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { _recLite } from '#book/lists/shared/list-rules.ts';
import { _cmdkRank } from '#frame/navigation/shared/rank.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { _personNameStrip } from '#book/contacts/shared/person-name.ts';
import { calledTypes, customTypes, withNumber, type AnyFound } from '#book/records/server/door.ts';
import { numberFields } from '#book/records/shared/number-fields.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import { wall } from '#mail/filing/server/door.ts';
import { isSide, showsIn } from '#mail/filing/shared/sides.ts';
import type { Side } from '#mail/mailbox/shared/mailbox-side.ts';
import type { RecordHit, RecordQuery } from '../shared/record-search.ts';
import { nameInOne, parted } from '../shared/unspaced.ts';
import { nearTo } from './near.ts';
import { isEnough, makeTextIndex, wordsOf, type Found, type TextIndex } from './text-index.ts';

export interface RecordSearch extends Omit<TextIndex, 'find' | 'begin' | 'catchUp'> {
  search(query: RecordQuery): Promise<RecordHit[]>;
}

const most = 20;
/** So many of the newest are looked at for the best names among them. */
const mostRanked = 60;
const others = ['email', 'altEmail', 'company', 'companyUrl', 'url', 'sku'];
const fields = ['name', 'companyName', 'firstName', 'lastName', 'title', 'label', ...others];

/** The type of a record stands among its words, in a letter that nobody types: a search within a type stays as quick. */
function wordOfType(type: string): string {
  return `ǂ${type.replaceAll('_', 'ǂ')}`;
}

/** A name as people type it who leave out what stands within its words: "JP Morgan", "oneil" or "ATT". */
const withoutMarks = (name: string): string => searched(name).replace(/(?<=[\p{L}\p{N}])[^\p{L}\p{N}\s]+(?=[\p{L}\p{N}])/gu, '');

export function makeRecordSearch(app: App): RecordSearch {
  const { store, use } = app;
  const ownNumbers = (type: string): string[] => numberFields(use(customTypes).all().get(type));
  const index = makeTextIndex(app, {
    name: 'record_fts',
    side: '_record_fts',
    sources: () => use(customTypes).withGrid(),
    fieldsOf: () => fields,
    ownFieldsOf: ownNumbers,
    docFor(type, record) {
      const { name } = _recLite(record as AnyRecord, type);
      const held = [...others, ...ownNumbers(type)].map((field) => record[field] ?? '');
      return { title: name, body: [wordOfType(type), withoutMarks(name), spelledOut(name), nameInOne(record), ...held].join(' ') };
    },
  });

  /** Whose phone number it is. */
  async function callers(q: string, type: string): Promise<AnyFound[]> {
    const found: AnyFound[] = [];
    for (const table of calledTypes.filter((one) => !type || one === type)) {
      const ids = [...(await withNumber(store, table, q))].slice(0, most);
      for (const record of store.findLeanIds(table, ids)) found.push({ type: tableName(table), record: record as AnyRecord });
    }
    return found;
  }

  /** By a page's address that was pasted, or by a firm's whole name where it is on file without its "Inc.". */
  async function findPasted(q: string, also: readonly string[]): Promise<Found[]> {
    if (/^(?:https?:\/\/|www\.)\S+$/i.test(q.trim())) return index.find([...wordsOf(domOf(q)), ...also], mostRanked);
    const name = _coNameCanon(q);
    const words = wordsOf(name).filter((word) => word !== 'and');
    if (words.length >= wordsOf(q.replaceAll('&', ' ')).length || !isEnough(words)) return [];
    return (await index.find([...words, ...also], mostRanked)).filter(({ title }) => _coNameCanon(title) === name);
  }

  /** Only what is shown is read whole: the index knows the names. */
  async function findBest(q: string, words: string[], type: string): Promise<AnyFound[]> {
    const also = type ? [wordOfType(type)] : [];
    const found = await index.begin(words, also, mostRanked);
    if (found.length < most) found.push(...(await index.find([...words, ...also], mostRanked)));
    // Somebody may type more than the record has: "O’Neil" for Oneil, a firm's "&" as a word, "Dana at Marsvik", "Dr. Dana Castell, MBA".
    const plain = wordsOf(withoutMarks(_personNameStrip(withoutTitle(q)))).filter(
      (word) => !/^(?:and|und|et|at|from|bei|chez)$/.test(word),
    );
    if (!found.length && plain.length < words.length) found.push(...(await index.find([...plain, ...also], mostRanked)));
    if (!found.length) found.push(...(await findPasted(q, also)));
    const ranked = found
      .map((one) => ({ ...one, rank: _cmdkRank(one.title, '', q) }))
      .toSorted((a, b) => b.rank - a.rank || a.title.length - b.title.length);
    const best = [...new Map(ranked.map((one) => [one.id, one])).values()].slice(0, most + 1);
    const records = new Map(
      [...Map.groupBy(best, ({ table }) => table)].flatMap(([table, hits]) =>
        store
          .findLeanIds(
            table,
            hits.map(({ id }) => id),
          )
          .map((record) => [record.id, record as AnyRecord]),
      ),
    );
    return best.flatMap(({ id, table }) => (records.has(id) ? { type: table, record: records.get(id)! } : []));
  }

  return {
    ...index,
    async search({ q = '', type = '', exclude, scope = '', mode }) {
      const words = wordsOf(q.toLowerCase());
      const fits = ({ type: of, record }: AnyFound): boolean => record.id !== exclude && (!type || of === type);
      const near = nearTo(app, scope)
        .filter((one) => fits(one) && holdsAll(one, words))
        .slice(0, most);
      const isNear = new Set(near.map(({ record }) => record.id));
      const called = await callers(q, type);
      const findNamed = async (): Promise<AnyFound[]> => (called.length || !isEnough(words) ? called : findBest(q, words, type));
      const found = await findNamed();
      // Nobody is told that there is none because a record came a moment ago.
      const named = found.length || !isEnough(words) || !(await index.catchUp()) ? found : await findNamed();
      const all = named.filter((one) => fits(one) && !isNear.has(one.record.id));
      return [
        ...near.map((one) => ({ ...hitOf(app, one, mode), scoped: true as const, via: one.via })),
        ...all.map((one) => hitOf(app, one, mode)),
      ].slice(0, most);
    },
  };
}

function holdsAll({ type, record }: AnyFound, words: readonly string[]): boolean {
  const { name, sub } = _recLite(record, type);
  const held = wordsOf(parted(findable(`${name} ${withoutMarks(name)} ${sub} ${record['email'] ?? ''}`)));
  return wordsOf(parted(searched(words.join(' ')))).every((word) => held.some((one) => one.startsWith(word)));
}

function hitOf(app: App, { type, record }: AnyFound, mode: string | undefined): RecordHit {
  const definition = app.use(customTypes).all().get(type);
  const { name, sub } = _recLite(record, type, definition);
  const own = Object.fromEntries(
    ['email', 'firstName', 'lastName', 'company', 'companyName'].flatMap((field) =>
      record[field] ? [[field, String(record[field])]] : [],
    ),
  );
  const isOther = isSide(mode) && !showsIn(sideOf(app, type, record), mode);
  return {
    ...own,
    id: record.id,
    entityType: type,
    entityLabel: singularLabel(type, definition),
    name,
    label: name,
    sub,
    ...(isOther && { otherSide: true }),
  };
}

/** People and deals stand on the side of their account, and on both without one. */
function sideOf({ use }: App, type: TableName, record: AnyRecord): Side | '' {
  return use(wall)._sideOf(type === 'company' || type === 'partner' ? record.id : String(record['companyId'] ?? ''));
}
