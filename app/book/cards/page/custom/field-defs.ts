import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import { CUSTOM_LISTS, type FieldDef } from '#book/records/shared/column-registry.ts';
import { columnConfig, fieldDefs, saveFieldDefs, type FieldDefs } from '#book/records/shared/column-routes.ts';
import { holdsIds, isProtected, labelOf } from '#book/records/shared/columns.ts';
import { isFieldFormat } from '#book/records/shared/field-format.ts';
import { isCompanion } from '#book/records/shared/ref-routes.ts';
import { addTypeField } from '#book/records/shared/type-routes.ts';

/** What is known of the fields of every record type, by the type, a colon and the field. */
export let _fieldDefsCache: FieldDefs = {};

/** Reads them anew, for another window may have defined some; those that can't be read stay as they were known. */
async function _fieldDefsLoad(): Promise<void> {
  const answer = await ask(fieldDefs, {});
  if (answer.ok) _fieldDefsCache = answer.fieldDefs;
}

async function save(change: { set?: FieldDefs; remove?: string[] }): Promise<boolean> {
  const answer = await ask(saveFieldDefs, change);
  if (answer.ok) _fieldDefsCache = answer.fieldDefs;
  return answer.ok;
}

export function _fieldDefSet(entityType: string, key: string, definition: FieldDef): Promise<boolean> {
  return save({ set: { [`${entityType}:${key}`]: { key, entityType, ...definition } } });
}

export function _fieldDefRemove(entityType: string, key: string): Promise<boolean> {
  return save({ remove: [`${entityType}:${key}`] });
}

export interface AvailableField {
  key: string;
  label: string;
  input: string;
  dataType: string;
  options: string[];
}
const ownMembers = new Set(['id', 'createdAt', 'updatedAt', 'owner', 'createdBy']);
const isOffered = (key: string): boolean => key !== '' && !isProtected(key) && !ownMembers.has(key) && !holdsIds(key);
/** A picture that is held as text is nothing to read. */
export const isFile = (value: unknown): boolean => typeof value === 'string' && value.startsWith('data:');

/** What the lists of a type offer and somebody can fill in: without these, who wants the phone of a company that has none would add a second one. */
async function listedFields(type: string): Promise<string[]> {
  const answer = await ask(columnConfig, { type: type as Table });
  return answer.ok ? answer.availableFields.filter((key) => !answer.readonlyFields.includes(key)) : [];
}

/** How the values of a field are written; what names a record, or is one of a few words, is a text here. */
function dataTypeOf(type: string, key: string): string {
  const kind = on._fmKindOf(type, key);
  return isFieldFormat(kind) || kind === 'date' ? kind : 'string';
}

/** The fields that a card can show: those that are defined for the type, then what else the record or others of its type hold. */
export async function _ccAvailableFields(
  type: string,
  record: AnyRecord | null | undefined = on._entityDetailState?.record,
): Promise<AvailableField[]> {
  const [listed] = await Promise.all([listedFields(type), _fieldDefsLoad()]);
  const found = new Map<string, AvailableField>();
  const start = `${type}:`;
  for (const [name, { label, input, dataType, options }] of Object.entries(_fieldDefsCache)) {
    const key = name.startsWith(start) ? name.slice(start.length) : '';
    if (key)
      found.set(key, { key, label: label || labelOf(key), input: input || 'text', dataType: dataType || 'string', options: options ?? [] });
  }
  for (const key of [...Object.keys(record ?? {}), ...listed])
    if (isOffered(key) && !isFile(record?.[key]) && !isCompanion(key, record?.[key]) && !found.has(key))
      found.set(key, { key, label: labelOf(key), input: 'text', dataType: dataTypeOf(type, key), options: [] });
  return [...found.values()].toSorted((a, b) => a.label.localeCompare(b.label));
}

const structured = new Set(['checklist', 'links', 'table']);

/** Declares a new field of a record type, and lists it among the type's columns where it can be one: typed over as a text, a table would be lost. */
export async function _ccRegisterField(type: string, key: string, definition?: FieldDef): Promise<void> {
  if (definition) await _fieldDefSet(type, key, definition);
  if (structured.has(definition?.dataType ?? '')) return;
  if (Object.hasOwn(CUSTOM_LISTS, type)) await on._fmRegister(type as keyof typeof CUSTOM_LISTS, key);
  else await ask(addTypeField, { type, field: key });
}
