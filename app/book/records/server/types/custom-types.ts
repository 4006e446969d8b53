import type { App } from '#core/server/app.ts';
import { isTableName } from '#core/shared/records.ts';
import { isBuiltIn } from '../../shared/built-in-types.ts';
import { newNameOf, withNewKeys } from '../../shared/new-names.ts';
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
      const before = structuredClone(types);
      edit(types);
      const isThere = (type: string): boolean => types.has(type) || isBuiltIn(type);
      for (const [type, changed] of types) {
        const definition = changed.removedFields?.length ? asHeld(changed) : changed;
        types.set(type, { ...withRemoved(definition, before.get(type)), ...takenOff(definition, before.get(type), isThere) });
      }
      await store.put('entity_def', { ...store.get('entity_def', customTypesId), id: customTypesId, types: Object.fromEntries(types) });
    },
    withGrid: () => [...new Set([..._SV_CORE_TYPES, ...all().keys()])].filter(isTableName),
    _svTypeKnown(type) {
      const key = type.trim();
      return _SV_CORE_TYPES.has(key) || all().has(key);
    },
  };
}

/** A field that comes back is called what the records call it still: a new "Days" is their `days`. */
function asHeld(definition: TypeDefinition): TypeDefinition {
  const { fields = [], fieldTypes = {}, removedFields = [] } = definition;
  const held = new Map(removedFields.map((field) => [field.toLowerCase(), field]));
  const names = Object.fromEntries(fields.map((field) => [field, held.get(field.toLowerCase()) ?? field]));
  return { ...definition, fields: fields.map((field) => newNameOf(names, field)), fieldTypes: withNewKeys(names, fieldTypes) };
}

/** Notes the fields, and the kinds of fields, that were taken off the type: a colleague who still has them would bring them back. */
function withRemoved(definition: TypeDefinition, before?: TypeDefinition): TypeDefinition {
  const { fields = [], fieldTypes = {}, renames = [], removedFields = [], plainFields = [] } = definition;
  const known = new Set([...fields, ...renames.map(({ from }) => from)].map((field) => field.toLowerCase()));
  const removed = [...new Set([...removedFields, ...(before?.fields ?? [])])].filter((field) => !known.has(field.toLowerCase()));
  const kinds = Object.keys(before?.fieldTypes ?? {});
  const plain = [...new Set([...plainFields, ...kinds])].filter((field) => fields.includes(field) && !fieldTypes[field]);
  return {
    ...definition,
    ...((removed.length || removedFields.length) && { removedFields: removed }),
    ...((plain.length || plainFields.length) && { plainFields: plain }),
  };
}

/** Notes the cards and features that the user took off the type: its pack would bring them back. */
function takenOff(now: TypeDefinition, before: TypeDefinition | undefined, isThere: (type: string) => boolean): Partial<TypeDefinition> {
  const targets = ({ relatedCards = [] }: Partial<TypeDefinition> = {}): string[] => relatedCards.map(({ targetType }) => targetType);
  const { removedCards = [], removedCapabilities = [], capabilities = [] } = now;
  // A card also goes with the type that it lists, and comes back with that.
  const cards = [...new Set([...removedCards, ...targets(before)])].filter((type) => isThere(type) && !targets(now).includes(type));
  const words = [...new Set([...removedCapabilities, ...(before?.capabilities ?? [])])].filter((word) => !capabilities.includes(word));
  return {
    ...((cards.length || removedCards.length) && { removedCards: cards }),
    ...((words.length || removedCapabilities.length) && { removedCapabilities: words }),
  };
}

function readTypes(types: unknown): Map<string, TypeDefinition> {
  if (!types || typeof types !== 'object') return new Map();
  const stored = Object.entries(types as { [key: string]: TypeDefinition | null });
  return new Map(stored.flatMap(([key, definition]) => (definition ? [[key, { ...definition, type: definition.type || key }]] : [])));
}
