import type { App } from '#core/server/app.ts';
import { isTableName } from '#core/shared/records.ts';
import type { TypeDefinition } from '../../shared/type-definition.ts';
import type { CustomTypes } from '../door.ts';

const customTypesId = 'custom-entity-registry';

/** The built-in types whose records have a grid of their own. */
const _SV_CORE_TYPES: ReadonlySet<string> = new Set([
  'company',
  'contact',
  'opportunity',
  'lead',
  'product',
  'partner',
  'vendor',
  'marketing_event',
  'event',
  'contract',
  'list',
]);

export function makeCustomTypes({ store }: App): CustomTypes {
  let version = -1;
  let known: ReadonlyMap<string, TypeDefinition> = new Map();
  const read = (): Map<string, TypeDefinition> => readTypes(store.get('entity_def', customTypesId)?.types);

  function all(): ReadonlyMap<string, TypeDefinition> {
    const now = store.tableVersion('entity_def');
    if (now !== version) known = read();
    version = now;
    return known;
  }
  return {
    all,
    async change(edit) {
      const types = read();
      edit(types);
      await store.put('entity_def', { ...store.get('entity_def', customTypesId), id: customTypesId, types: Object.fromEntries(types) });
    },
    withGrid: () => [...new Set([..._SV_CORE_TYPES, ...all().keys()])].filter(isTableName),
    _svTypeKnown(type) {
      const key = type.trim();
      return _SV_CORE_TYPES.has(key) || all().has(key);
    },
  };
}

function readTypes(types: unknown): Map<string, TypeDefinition> {
  if (!types || typeof types !== 'object') return new Map();
  const stored = Object.entries(types as { [key: string]: TypeDefinition | null });
  return new Map(stored.flatMap(([key, definition]) => (definition ? [[key, { ...definition, type: definition.type || key }]] : [])));
}
