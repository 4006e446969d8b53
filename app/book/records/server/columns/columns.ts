import type { App } from '#core/server/app.ts';
import { isTableName } from '#core/shared/records.ts';
import { COUNTED, fieldsOf } from '../../shared/columns.ts';
import type { Columns } from '../door.ts';
import { derivedFields, getEntityAvailableFields } from './available-fields.ts';
import { _defaultColumnConfig, loadEntityColumnConfig, saveEntityColumnConfig } from './config.ts';
import { loadCustomColumnRegistry, saveCustomColumnRegistry } from './registry.ts';

export function makeColumns(app: App): Columns {
  const { store } = app;
  const kept = new Map<string, { key: string; fields: string[] }>();
  return {
    getEntityAvailableFields(type) {
      if (!isTableName(type)) return [];
      const key = `${store.tableVersion(type)}.${store.tableVersion('entity_def')}`;
      let known = kept.get(type);
      if (known?.key !== key) kept.set(type, (known = { key, fields: getEntityAvailableFields(app, type) }));
      return [...known.fields];
    },
    readonlyFields: (type) => [...derivedFields(app, type), ...(fieldsOf(COUNTED, type) ?? [])],
    loadEntityColumnConfig: (type) => loadEntityColumnConfig(app, type),
    _defaultColumnConfig: (type) => _defaultColumnConfig(app, type),
    saveEntityColumnConfig: (...given) => saveEntityColumnConfig(app, ...given),
    loadCustomColumnRegistry: () => loadCustomColumnRegistry(app),
    saveCustomColumnRegistry: (updates) => saveCustomColumnRegistry(app, updates),
  };
}
