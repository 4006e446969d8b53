import type { App } from '#core/server/app.ts';
import type { TableName } from '#core/shared/records.ts';
import { CANONICAL_FIELDS_BY_TYPE } from '../../shared/canonical-fields.ts';
import { WORDED } from '../../shared/cell-value.ts';
import { CUSTOM_LISTS } from '../../shared/column-registry.ts';
import { DERIVED, fieldsOf, isProtected, SUPERSEDED } from '../../shared/columns.ts';
import { heldUnder } from '../../shared/type-definition.ts';
import { customTypes } from '../door.ts';
import { loadCustomColumnRegistry } from './registry.ts';

/** Every field that a list of the type's records may offer: its own, those worked out, those added, and what its records carry. */
export function getEntityAvailableFields(app: App, type: TableName): string[] {
  const hidden = new Set(fieldsOf(SUPERSEDED, type));
  // Values stay in the records of a type that a field was taken off, and come back with it.
  const gone = new Set(
    app
      .use(customTypes)
      .all()
      .get(type)
      ?.removedFields?.map((field) => field.toLowerCase()),
  );
  const carried = carriedFields(app, type).filter((field) => !gone.has(field.toLowerCase()));
  const all = [...ownFields(app, type), ...derivedFields(app, type), ...addedFields(app, type), ...carried];
  // Of two that are one in the records, the first stands.
  const byKey = new Map(all.toReversed().map((field) => [heldUnder(field), field]));
  return [...new Set(all)].filter((field) => byKey.get(heldUnder(field)) === field && !isProtected(field) && !hidden.has(field));
}

export function derivedFields(app: App, type: string): readonly string[] {
  const derived = fieldsOf(DERIVED, type) ?? [];
  const withHomes = app.use(customTypes).all().has('buyer_zone');
  return withHomes ? derived : derived.filter((field) => !field.startsWith('pastClient'));
}

/** The registered fields that a user added to a built-in type. */
export function addedFields(app: App, type: string): string[] {
  return Object.hasOwn(CUSTOM_LISTS, type) ? loadCustomColumnRegistry(app)[CUSTOM_LISTS[type as keyof typeof CUSTOM_LISTS].added] : [];
}

function ownFields(app: App, type: string): readonly string[] {
  return app.use(customTypes).all().get(type)?.fields ?? fieldsOf(CANONICAL_FIELDS_BY_TYPE, type) ?? [];
}

const recordsLookedAt = 100;

/** Fields that only the records know of, such as the columns of an import: by the oldest records, and by the newest. What a cell can't show is none: a deal's stages, say, or what the field beside it points at. */
function carriedFields({ store }: App, type: TableName): string[] {
  // To count a large table takes longer than to read these.
  if (!store.rawAll("SELECT 1 FROM pragma_table_info(?) WHERE name = 'data'", [type]).length) return [];
  const from = (end: string): string =>
    `SELECT * FROM (SELECT data FROM "${type}" WHERE json_valid(data) ORDER BY rowid ${end} LIMIT ${recordsLookedAt})`;
  const inner = `CASE type WHEN 'array' THEN json_type(value, '$[0]') ELSE type END`;
  const filled = `SELECT key FROM (${from('ASC')} UNION ALL ${from('DESC')}) AS record, json_each(record.data) WHERE type <> 'null' AND value <> ''
    AND (${inner} IS NOT 'object' OR key IN (SELECT value FROM json_each(?))) AND NOT (key GLOB '*Ref' AND value GLOB '[a-z]*:*')`;
  return store.rawAll<{ key: string }>(filled, [JSON.stringify(WORDED)]).map(({ key }) => key);
}
