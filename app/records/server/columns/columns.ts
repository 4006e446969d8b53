import type { App } from '#core/server/app.ts';
import type { Columns } from '../door.ts';
import { derivedFields, getEntityAvailableFields } from './available-fields.ts';
import { _defaultColumnConfig, loadEntityColumnConfig, saveEntityColumnConfig } from './config.ts';
import { loadCustomColumnRegistry, saveCustomColumnRegistry } from './registry.ts';

export function makeColumns(app: App): Columns {
  return {
    getEntityAvailableFields: (type) => getEntityAvailableFields(app, type),
    readonlyFields: (type) => derivedFields(app, type),
    loadEntityColumnConfig: (type) => loadEntityColumnConfig(app, type),
    _defaultColumnConfig: (type) => _defaultColumnConfig(app, type),
    saveEntityColumnConfig: (...given) => saveEntityColumnConfig(app, ...given),
    loadCustomColumnRegistry: () => loadCustomColumnRegistry(app),
    saveCustomColumnRegistry: (updates) => saveCustomColumnRegistry(app, updates),
  };
}
