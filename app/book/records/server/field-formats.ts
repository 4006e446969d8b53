import type { App } from '#core/server/app.ts';
import type { FieldDef } from '../shared/column-registry.ts';
import { isProtected } from '../shared/columns.ts';
import { _fieldFmtNormValue, guessFormat, isFieldFormat, type FieldFormat } from '../shared/field-format.ts';
import type { TypeDefinition } from '../shared/type-definition.ts';
import { loadCustomColumnRegistry } from './columns/registry.ts';
import { customTypes, type FieldFormats } from './door.ts';
import { sweepFormats } from './format-sweep.ts';

const coreTypes = ['opportunity', 'company', 'contact', 'lead', 'product', 'partner', 'vendor'];

/** What is known of formats, kept until a definition changes. */
export interface FormatRegistry {
  at: number;
  defs: { readonly [typeAndField: string]: FieldDef };
  ce: ReadonlyMap<string, TypeDefinition>;
  /** The types whose records are put in form. */
  types: ReadonlySet<string>;
  found: Map<string, FieldFormat | undefined>;
}

export function makeFieldFormats(app: App): FieldFormats {
  const { store } = app;
  let kept: FormatRegistry | undefined;

  function _ffRegistry(): FormatRegistry {
    if (kept && kept.at === store.tableVersion('entity_def')) return kept;
    const defs = loadCustomColumnRegistry(app).fieldDefs;
    const ce = app.use(customTypes).all();
    kept = { at: store.tableVersion('entity_def'), defs, ce, types: new Set([...coreTypes, ...ce.keys()]), found: new Map() };
    return kept;
  }

  function _fieldFormatFor(type: string, field: string): FieldFormat | undefined {
    const registry = _ffRegistry();
    const key = `${type}:${field}`;
    if (!registry.found.has(key)) registry.found.set(key, declaredFormat(registry, type, field) ?? guessFormat(field));
    return registry.found.get(key);
  }
  const _fieldFmtNormValueFor: FieldFormats['_fieldFmtNormValueFor'] = (type, field, value) =>
    _fieldFmtNormValue(_fieldFormatFor(type, field), value);

  const _fieldFmtNormRec: FieldFormats['_fieldFmtNormRec'] = (type, record) => {
    // The definitions of formats stand in this table themselves.
    if (type === 'entity_def' || !_ffRegistry().types.has(type)) return 0;
    let changed = 0;
    for (const [field, value] of Object.entries(record)) {
      if (typeof value !== 'string' || !value || isProtected(field)) continue;
      const plain = _fieldFmtNormValueFor(type, field, value);
      if (plain === value) continue;
      record[field] = plain;
      changed += 1;
    }
    return changed;
  };
  return {
    _fieldFormatFor,
    _fieldFmtNormValueFor,
    _fieldFmtNormRec,
    _fieldFmtMigrate: () => sweepFormats(app, _ffRegistry().types, _fieldFmtNormRec),
  };
}

function declaredFormat({ defs, ce }: FormatRegistry, type: string, field: string): FieldFormat | undefined {
  const defined = String(defs[`${type}:${field}`]?.dataType).toLowerCase();
  if (isFieldFormat(defined)) return defined;
  const fieldTypes = ce.get(type)?.fieldTypes ?? {};
  const typed = String(fieldTypes[field] ?? fieldTypes[field.toLowerCase()]).toLowerCase();
  if (typed === 'score') return 'number';
  return isFieldFormat(typed) ? typed : undefined;
}
