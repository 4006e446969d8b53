import type { App } from '#core/server/app.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { withoutUnseen } from '#core/shared/searched.ts';
import { typedAddress } from '#core/shared/typed-recipients.ts';
import { _cfDayOf } from '../shared/calendar-day.ts';
import { isUnclearDay, readDay } from '../shared/read-day.ts';
import type { FieldDef } from '../shared/column-registry.ts';
import { isProtected, labelOf } from '../shared/columns.ts';
import { _fieldFmtNormValue, guessFormat, isFieldFormat, typedSum, type FieldFormat } from '../shared/field-format.ts';
import { firstText, type Fields } from '../shared/first-text.ts';
import { nearDay } from '../shared/near-day.ts';
import { displayName, personName } from '../shared/record-name.ts';
import type { TypeDefinition } from '../shared/type-definition.ts';
import { isOnePhone } from '../shared/phone-number.ts';
import { readValue, valueKindOf, whyUnread, type ValueKind } from '../shared/typed-field.ts';
import { fieldLabels, loadCustomColumnRegistry } from './columns/registry.ts';
import { customTypes, type FieldFormats } from './door.ts';
import { sweepFormats } from './format-sweep.ts';

/** What is known of formats, kept until a definition changes. */
export interface FormatRegistry {
  at: number;
  defs: { readonly [typeAndField: string]: FieldDef };
  ce: ReadonlyMap<string, TypeDefinition>;
  /** The types whose records are put in form. */
  types: ReadonlySet<string>;
  found: Map<string, FieldFormat | undefined>;
  /** The fields of a type that were declared to hold days. */
  days: Map<string, ReadonlySet<string>>;
}

export function makeFieldFormats(app: App): FieldFormats {
  const { store } = app;
  let kept: FormatRegistry | undefined;

  function _ffRegistry(): FormatRegistry {
    if (kept && kept.at === store.tableVersion('entity_def')) return kept;
    const defs = loadCustomColumnRegistry(app).fieldDefs;
    const ce = app.use(customTypes).all();
    kept = {
      at: store.tableVersion('entity_def'),
      defs,
      ce,
      // The first contract comes before contracts are switched on.
      types: new Set(app.use(customTypes).withGrid()),
      found: new Map(),
      days: new Map(),
    };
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

  function daysOf(type: string): ReadonlySet<string> {
    const registry = _ffRegistry();
    const known = registry.days.get(type) ?? dayFields(registry, type);
    registry.days.set(type, known);
    return known;
  }

  const _fieldFmtNormRec: FieldFormats['_fieldFmtNormRec'] = (type, record) => {
    // The definitions of formats stand in this table themselves.
    if (type === 'entity_def' || !_ffRegistry().types.has(type)) return 0;
    let changed = 0;
    const days = daysOf(type);
    for (const [field, value] of Object.entries(record)) {
      if (typeof value !== 'string' || !value || isProtected(field)) continue;
      const plain = days.has(field) ? dayInForm(value) : _fieldFmtNormValueFor(type, field, value);
      if (plain === value) continue;
      record[field] = plain;
      changed += 1;
    }
    return changed;
  };

  function valueKind(type: string, field: string): ValueKind | undefined {
    const registry = _ffRegistry();
    if (!registry.types.has(type) || isProtected(field)) return undefined;
    const fieldTypes = registry.ce.get(type)?.fieldTypes ?? {};
    const declared = registry.defs[`${type}:${field}`]?.dataType ?? (Object.hasOwn(fieldTypes, field) ? fieldTypes[field] : '');
    return declaredFormat(registry, type, field) ?? valueKindOf(field, declared?.toLowerCase());
  }

  const readTyped: FieldFormats['readTyped'] = (type, typed, stored) => {
    const read = { ...typed };
    for (const [field, text] of Object.entries(typed)) {
      const before = (stored as Fields | null | undefined)?.[field];
      if (typeof text !== 'string' || text === String(before)) continue;
      if (isAddressOf(type, field)) {
        const address = typedAddress(text);
        if (text.trim() && !isFullAddress(address)) return `${labelOf(field)}: “${text.trim().slice(0, 60)}” is no full email address.`;
        Object.assign(read, { [field]: address });
        continue;
      }
      const holdsDay = /^\d{4}-\d\d-\d\d$/.test(String(before)) && readDay(text) !== '';
      const kind = valueKind(type, field) ?? (holdsDay ? 'date' : undefined);
      if (!kind) {
        // A number that is copied on a phone brings marks that nobody sees.
        if (isOnePhone(text)) Object.assign(read, { [field]: withoutUnseen(text) });
        continue;
      }
      const value = readValue(field, kind, text) ?? (kind === 'currency' ? typedSum(field, text) : undefined);
      if (value === undefined) return `${fieldLabels(app, type)(field)}: ${whyUnread(kind, text)}`;
      Object.assign(read, { [field]: value });
    }
    const early = endsEarly(read, stored);
    if (early) return early;
    const emptied = Object.keys(typed).find((field) => isBlank((read as Fields)[field]) && displayName(type, { [field]: field }));
    const isNamed = stored && emptied && _ffRegistry().types.has(type) && displayName(type, stored);
    return isNamed && isNameless(type, stored, read) ? `${labelOf(emptied)} can’t be left empty.` : read;
  };

  return {
    valueKind,
    readTyped,
    _fieldFormatFor,
    _fieldFmtNormValueFor,
    _fieldFmtNormRec,
    _fieldFmtMigrate: (types = _ffRegistry().types) => sweepFormats(app, types, _fieldFmtNormRec),
  };
}

/** Why a last day that is typed can't be: it is before the first. A first day is taken as it is, for who moves both on may begin with it. */
function endsEarly(typed: object, before: object | null | undefined): string {
  const [read, stored] = [typed as Fields, before as Fields | null | undefined];
  if (!read['endDate'] || read['endDate'] === stored?.['endDate']) return '';
  const [start, end] = [firstText({ ...stored, ...read }, 'startDate', 'date'), String(read['endDate'])].map(_cfDayOf);
  return start && end && end < start ? `${labelOf('endDate')}: ${nearDay(end)} is before it starts, on ${nearDay(start)}.` : '';
}

const isBlank = (value: unknown): boolean => typeof value === 'string' && !value.trim();

/** Whether a record goes by no name after a change; a company has its name in two fields, which never differ, a person in parts. */
function isNameless(type: string, stored: object, read: object): boolean {
  const hasParts = (type === 'contact' || type === 'lead') && personName(stored) !== '';
  const renamed = (hasParts || 'companyName' in read || 'name' in read) && { companyName: '', name: '' };
  return !displayName(type, { ...stored, ...renamed, ...read });
}

/** Whether mail goes to what stands in the field. */
function isAddressOf(type: string, field: string): boolean {
  if (type === 'opportunity') return field === 'contactEmail';
  return (type === 'contact' || type === 'lead') && (field === 'email' || field === 'altEmail');
}

function dayFields({ defs, ce }: FormatRegistry, type: string): ReadonlySet<string> {
  const typed = Object.entries(ce.get(type)?.fieldTypes ?? {});
  const added = Object.entries(defs).flatMap(([key, { dataType = '' }]) =>
    key.startsWith(`${type}:`) ? [[key.slice(type.length + 1), dataType] as const] : [],
  );
  return new Set([...typed, ...added].flatMap(([field, kind]) => (String(kind).toLowerCase() === 'date' ? field : [])));
}

/** A text that was stored before its field held days. One that may be two of them stays as it was written. */
const dayInForm = (written: string): string => (!isUnclearDay(written) && readDay(written)) || written;

function declaredFormat({ defs, ce }: FormatRegistry, type: string, field: string): FieldFormat | undefined {
  const defined = String(defs[`${type}:${field}`]?.dataType).toLowerCase();
  if (isFieldFormat(defined)) return defined;
  const fieldTypes = ce.get(type)?.fieldTypes ?? {};
  const typed = String(fieldTypes[field] ?? fieldTypes[field.toLowerCase()]).toLowerCase();
  if (typed === 'score') return 'number';
  return isFieldFormat(typed) ? typed : undefined;
}
