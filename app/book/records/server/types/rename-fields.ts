import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { isProtected } from '../../shared/columns.ts';
import { type NewNames, newNameOf, underNewName, withNewKeys } from '../../shared/new-names.ts';
import type { FieldRename, TypeDefinition } from '../../shared/type-definition.ts';
import { renameColumns } from '../columns/config.ts';
import { loadCustomColumnRegistry, saveCustomColumnRegistry } from '../columns/registry.ts';
import { customTypes, fieldsRenamed } from '../door.ts';
import { changeType } from './registry.ts';

/** The definition with other names for some of its fields; `at` is when they got them. */
export function withNewNames(definition: TypeDefinition, names: NewNames, at: string): TypeDefinition {
  const { fields, hiddenFields, plainFields, fieldTypes, fieldLabels, matchKey, cardLayout, renames = [] } = definition;
  const made = Object.entries(names).map(([from, to]) => ({ from, to, at }));
  const named = (list: readonly string[]): string[] => list.map((field) => newNameOf(names, field));
  return {
    ...definition,
    ...(made.length && { renames: [...renames, ...made] }),
    ...(fields && { fields: named(fields) }),
    ...(hiddenFields && { hiddenFields: named(hiddenFields) }),
    ...(plainFields && { plainFields: named(plainFields) }),
    ...(fieldTypes && { fieldTypes: withNewKeys(names, fieldTypes) }),
    ...(fieldLabels && { fieldLabels: withNewKeys(names, fieldLabels) }),
    ...(matchKey && { matchKey: newNameOf(names, matchKey) }),
    ...(cardLayout && {
      cardLayout: {
        ...cardLayout,
        hero: named(cardLayout.hero),
        ...(cardLayout.sub && { sub: named(cardLayout.sub) }),
        groups: cardLayout.groups.map((group) => ({
          ...group,
          fields: group.fields.map(([field, span]): [string, number] => [newNameOf(names, field), span]),
        })),
      },
    }),
  };
}

/** What one record holds under the old names, under the new ones; a value that stands there already stays where the old one is empty. */
function moved(record: AnyRecord, names: NewNames): Partial<AnyRecord> {
  const change: Partial<AnyRecord> = {};
  for (const [from, to] of Object.entries(names))
    for (const beside of ['', 'Ref']) {
      const value = record[from + beside];
      if (value === undefined) continue;
      change[from + beside] = undefined;
      if (value !== '' && value !== null) change[to + beside] = value;
    }
  return change;
}

/** Fields of the user's own type got other names: their values, and all that names them, follow. */
export async function followNewNames(app: App, type: string, names: NewNames, actor: 'system' | 'sync' = 'system'): Promise<void> {
  const { store } = app;
  await renameColumns(app, type, names);
  await app.saveConfig(({ hiddenCardFields }) => {
    const hidden = hiddenCardFields?.[type];
    return hidden ? { hiddenCardFields: { ...hiddenCardFields, [type]: hidden.map((field) => newNameOf(names, field)) } } : {};
  });
  const { fieldDefs } = loadCustomColumnRegistry(app);
  const ofType = Object.fromEntries(Object.entries(names).map(([from, to]) => [`${type}:${from}`, `${type}:${to}`]));
  if (Object.keys(ofType).some((key) => Object.hasOwn(fieldDefs, key)))
    await saveCustomColumnRegistry(app, {
      fieldDefs: Object.fromEntries(
        Object.entries(withNewKeys(ofType, fieldDefs)).map(([name, kept]) => [
          name,
          kept.entityType === type ? underNewName(names, kept) : kept,
        ]),
      ),
    });
  for (const { id, entityType, colFilters, sort } of store.getAll('saved_view'))
    if (entityType === type)
      await store.patch('saved_view', id, {
        colFilters: withNewKeys(names, colFilters),
        sort: sort && { ...sort, field: newNameOf(names, sort.field) },
      });
  await Promise.all(app.gather('onFieldsRenamed').map((follow) => follow(type, names, app)));
  const table = tableName(type);
  for (const { id } of await store.findLiteSoon(table, [])) {
    const record = store.get(table, id) as AnyRecord | null;
    const change = record && moved(record, names);
    if (change && Object.keys(change).length) await store.patch(table, id, change, { actor, reason: fieldsRenamed });
    const due = pause();
    if (due) await due;
  }
}

/** Fields that a colleague gave other names get them here, too. Their records change on each install by itself, and tell nobody. */
export async function followRenames(app: App, type: string, renames: readonly FieldRename[]): Promise<void> {
  for (const { from, to, at } of renames) {
    const { fields = [], renames: known = [] } = app.use(customTypes).all().get(type) ?? {};
    const isDone = known.some((one) => one.from === from && one.to === to && one.at === at);
    if (isDone || !fields.slice(1).includes(from) || fields.includes(to) || isProtected(to)) continue;
    await changeType(app, type, (stored) => withNewNames(stored, { [from]: to }, at));
    await followNewNames(app, type, { [from]: to }, 'sync');
  }
}
