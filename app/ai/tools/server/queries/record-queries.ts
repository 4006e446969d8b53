import type { App } from '#core/server/app.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { leadScores } from '#book/leads/server/door.ts';
import { customTypes, rows } from '#book/records/server/door.ts';
import { _rowVal } from '#book/records/shared/cell-value.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { pluralLabel } from '#book/records/shared/type-label.ts';
import { _queryAsNum, type QueryField, type QueryType } from '../../shared/query.ts';
import type { RecordQueries } from '../door.ts';
import { sortRecs } from './shape.ts';

const _QUERY_BUILTIN_TYPES = ['company', 'contact', 'opportunity', 'lead'];
const sampleSize = 300;

async function withScores(app: App, type: string, records: AnyRecord[]): Promise<AnyRecord[]> {
  // Some are stored with their first and last name alone.
  if (type === 'lead') for (const lead of records) lead['name'] ||= displayName(type, lead);
  if (type === 'lead')
    await app
      .use(leadScores)
      ._attachLeadScores(records)
      .catch(() => {});
  return records;
}

/** Fields read as lists show them. A lead's score is worked out from all of its record, and leads are few. */
async function _queryFetchType(app: App, type: string, fields?: readonly string[]): Promise<AnyRecord[]> {
  if (!isTableName(type)) return [];
  return withScores(
    app,
    type,
    await (fields && type !== 'lead' ? app.use(rows).read(type, fields, { isAsListed: true }) : app.store.find(type)),
  );
}

async function _queryDiscoverFields(app: App, type: string): Promise<QueryField[]> {
  if (!isTableName(type)) return [];
  const first = (await app.store.findLiteSoon(type, [])).slice(0, sampleSize).map(({ id }) => id);
  const values = new Map<string, unknown[]>();
  for (const record of await withScores(app, type, app.store.findLeanIds(type, first)))
    for (const [key, value] of Object.entries(record)) if (key !== '_id') (values.get(key) ?? values.set(key, []).get(key)!).push(value);
  return [...values].map(([key, held]) => {
    const isMostly = (test: (value: unknown) => boolean): boolean => held.filter(test).length > held.length / 2;
    const isObject = isMostly((value) => value !== null && typeof value === 'object');
    return {
      key,
      label: labelOf(key),
      dataType: isObject ? 'object' : isMostly((value) => _queryAsNum(value) !== null) ? 'number' : 'string',
    };
  });
}

function _queryTypeList(app: App): QueryType[] {
  const own = [...app.use(customTypes).all().values()].filter(({ type }) => !_QUERY_BUILTIN_TYPES.includes(type));
  return [
    ..._QUERY_BUILTIN_TYPES.map((type) => ({ type, label: pluralLabel(type) })),
    ...own.map(({ type, label }): QueryType => ({ type, label: label || labelOf(type), custom: true })),
  ];
}

export function makeRecordQueries(app: App): RecordQueries {
  return {
    _queryFetchType: (...given) => _queryFetchType(app, ...given),
    _queryDiscoverFields: (type) => _queryDiscoverFields(app, type),
    _queryTypeList: () => _queryTypeList(app),
    sorted: (records, field, dir) => sortRecs(records, field, dir, _rowVal),
  };
}
