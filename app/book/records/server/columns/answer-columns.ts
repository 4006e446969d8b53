import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import type { FieldDef } from '../../shared/column-registry.ts';
import {
  columnConfig,
  customColumns,
  fieldDefs,
  fieldSource,
  resetColumns,
  saveColumns,
  saveCustomColumns,
  saveFieldDefs,
  type FieldDefs,
  type FieldSource,
  type FieldSources,
} from '../../shared/column-routes.ts';
import { type Column, STAMPS } from '../../shared/columns.ts';
import { bulkFields } from '../bulk/bulk-update.ts';
import { columns } from '../door.ts';
import { recordType } from '../record-type.ts';
import { dropEntityColumnConfig } from './config.ts';

const definitions = z.record(z.string(), z.record(z.string(), z.unknown())) as unknown as z.ZodType<{ [key: string]: FieldDef }>;
const column = z.record(z.string(), z.unknown()).nullable() as z.ZodType<Partial<Column>>;

export const answerColumns: Answered[] = [
  answer(columnConfig, { type: recordType }, ({ type }, app) => {
    const { getEntityAvailableFields, loadEntityColumnConfig, readonlyFields } = app.use(columns);
    const availableFields = getEntityAvailableFields(type);
    return {
      ok: true,
      columns: loadEntityColumnConfig(type).columns,
      availableFields,
      readonlyFields: [...readonlyFields(type), ...STAMPS],
      bulkFields: bulkFields(app, type),
    };
  }),
  answer(saveColumns, { type: recordType, columns: z.array(column, 'columns must be an array') }, async (sent, { use }) => {
    const config = await use(columns).saveEntityColumnConfig(sent.type, sent.columns);
    return { ok: true, columns: config.columns };
  }),
  answer(resetColumns, { type: recordType }, async ({ type }, app) => {
    await dropEntityColumnConfig(app, type);
    return { ok: true, columns: app.use(columns)._defaultColumnConfig(type).columns };
  }),
  answer(customColumns, {}, (_, { use }) => {
    const registry = use(columns).loadCustomColumnRegistry();
    return { ok: true, ...registry, columns: registry.customColumns };
  }),
  answer(saveCustomColumns, z.looseObject({ replace: z.literal(true) }), async (sent, { use }) => {
    await use(columns).saveCustomColumnRegistry({ ...sent, fieldDefs: undefined });
    return { ok: true };
  }),
  answer(fieldDefs, {}, (_, { use }) => ({ ok: true, fieldDefs: use(columns).loadCustomColumnRegistry().fieldDefs })),
  answer(fieldSource, {}, (_, { use }) => ({ ok: true, types: sourcesOf(use(columns).loadCustomColumnRegistry().fieldDefs) })),
  answer(
    saveFieldDefs,
    { set: definitions.optional(), remove: z.array(z.string()).optional() },
    async ({ set = {}, remove = [] }, app) => ({
      ok: true,
      fieldDefs: await changeFieldDefs(app, set, remove),
    }),
  ),
];

async function changeFieldDefs({ use }: App, set: FieldDefs, remove: readonly string[]): Promise<FieldDefs> {
  const { loadCustomColumnRegistry, saveCustomColumnRegistry } = use(columns);
  const all = { ...loadCustomColumnRegistry().fieldDefs, ...set };
  for (const key of remove) delete all[key];
  return (await saveCustomColumnRegistry({ fieldDefs: all })).fieldDefs;
}

/** By type and field, those that something else than the user brought in. */
function sourcesOf(defs: FieldDefs): FieldSources {
  const types = new Map<string, [field: string, FieldSource][]>();
  for (const [place, { source, updatedAt }] of Object.entries(defs)) {
    const [, type = '', field = ''] = /^(\w+):(.+)$/.exec(place) ?? [];
    if (field && source) types.set(type, [...(types.get(type) ?? []), [field, { label: source, ...(updatedAt && { at: updatedAt }) }]]);
  }
  return Object.fromEntries([...types].map(([type, fields]) => [type, Object.fromEntries(fields)]));
}
