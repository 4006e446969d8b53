import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { labelOf } from '../../shared/columns.ts';
import { otherName } from '../../shared/type-definition.ts';
import { customTypes } from '../door.ts';
import { _emptyColumnRegistry, LIST_KEYS, type ColumnRegistry } from '../../shared/column-registry.ts';

const registryId = 'column-registry';
type Stored = Partial<Record<keyof ColumnRegistry, unknown>>;

/** The fields that users added to the built-in types. A registry that can't be read is an empty one. */
export function loadCustomColumnRegistry(app: App): ColumnRegistry {
  const stored = app.store.get('entity_def', registryId);
  return stored?.migrated ? filled(stored) : moveLegacyLists(app);
}

/** Replaces the lists that are given, and the field definitions when they are an object; the rest stays. */
export async function saveCustomColumnRegistry(app: App, updates: Stored): Promise<ColumnRegistry> {
  const now = loadCustomColumnRegistry(app);
  const given = LIST_KEYS.filter((key) => key in updates).map((key) => [key, updates[key]]);
  const fieldDefs = isObject(updates.fieldDefs) ? updates.fieldDefs : now.fieldDefs;
  const registry = filled({ ...now, ...Object.fromEntries(given), fieldDefs, updatedAt: new Date(app.now()).toISOString() });
  await app.store.put('entity_def', { id: registryId, ...registry });
  return registry;
}

/** Before the store there was one file for all contact data; its lists are taken over once. */
function moveLegacyLists(app: App): ColumnRegistry {
  const failed = (error: unknown): void =>
    app.log(`[col-registry] migration failed, returning empty registry: ${error instanceof Error ? error.message : error}`);
  try {
    const path = join(app.dataDir, 'contact_data.json');
    const isThere = existsSync(path);
    const legacy = isThere ? (JSON.parse(readFileSync(path, 'utf8')) as Stored) : {};
    const registry = filled({ ...legacy, fieldDefs: {}, migratedAt: new Date(app.now()).toISOString() });
    app.store.put('entity_def', { id: registryId, ...registry }, { actor: 'system' }).catch(failed);
    if (isThere) app.log(`[col-registry] migrated legacy custom column lists into SQLite entity_def/${registryId}`);
    return registry;
  } catch (error) {
    failed(error);
    return _emptyColumnRegistry();
  }
}

function filled(stored: Stored): ColumnRegistry {
  const registry = _emptyColumnRegistry();
  for (const key of LIST_KEYS) if (Array.isArray(stored[key])) registry[key] = stored[key].map(String);
  if (isObject(stored.fieldDefs)) registry.fieldDefs = stored.fieldDefs;
  for (const key of ['migratedAt', 'updatedAt'] as const) if (stored[key]) registry[key] = String(stored[key]);
  return { ...registry, migrated: true };
}

/** What the fields of a type are called by who added them, or after their keys. */
export function fieldLabels(app: App, type: string): (field: string) => string {
  const { fieldDefs } = loadCustomColumnRegistry(app);
  const labels = app.use(customTypes).all().get(type)?.fieldLabels;
  return (field) => fieldDefs[`${type}:${field}`]?.label || labels?.[field] || labelOf(otherName(type, field) ?? field);
}

function isObject(value: unknown): value is ColumnRegistry['fieldDefs'] {
  return Boolean(value) && typeof value === 'object' && !Array.isArray(value);
}
