import type { AnyRecord, Table } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

/** A record that a field may point at. */
export interface RefHit {
  type: string;
  id: string;
  name: string;
  sub?: string;
}
/** Records by name; `types` joined by commas. */
export const refSearch: Route<{ types: string; q: string }, { ok: true; results: RefHit[] }> = route('GET', '/api/ref-search');

export interface RefChange {
  entityType: Table;
  entityId: string;
  key: string;
  /** The record that the field is to point at; without one the field is emptied. */
  refType?: string;
  refId?: string;
}
/** Sets what a field shows, what it points at, and the link between the two records. */
export const setRef: Route<RefChange, { ok: true; record: AnyRecord }> = route('POST', '/api/entity/ref-set');

/** The record types that a field may point at, from its type: `ref`, `ref:contact`, `ref:contact,company`. */
export function _refTypesOf(fieldType: string | undefined): string[] {
  const [, types = ''] = /^ref:(.*)$/.exec(fieldType ?? '') ?? [];
  const named = types.split(/[^a-z\d_]+/).filter(Boolean);
  return named.length ? named : ['contact'];
}

export function isRefType(fieldType: string | undefined): boolean {
  return /^ref(:|$)/.test(fieldType ?? '');
}

/** Whether a field holds the reference of the one beside it, such as `agentRef` for `agent`; with the record, also one that was emptied. */
export function isCompanion(key: string, value: unknown, record?: object): boolean {
  if (!key.endsWith('Ref')) return false;
  const reference = String(value ?? '');
  return reference ? /^[a-z][a-z\d_]*:./.test(reference) : record !== undefined && key.slice(0, -'Ref'.length) in record;
}

/** The name of the account that a record's fields point at, else of the first record that they do. */
export function namedBeside(record: { readonly [field: string]: unknown }): string {
  const fields = Object.keys(record).filter((key) => isCompanion(key, record[key]));
  const field = fields.find((key) => readRef(record[key])?.[0] === 'company') ?? fields[0];
  return field ? String(record[field.slice(0, -'Ref'.length)] ?? '') : '';
}

interface OwnId {
  type: string;
  field: string;
}
/** Fields of built-in types that name a record whose id stands in a field of its own. */
const ownIds: { readonly [typeAndField: string]: OwnId } = {
  'opportunity:company': { type: 'company', field: 'companyId' },
  'opportunity:contactName': { type: 'contact', field: 'contactId' },
};

export function ownIdOf(type: string, key: string): OwnId | undefined {
  return Object.hasOwn(ownIds, `${type}:${key}`) ? ownIds[`${type}:${key}`] : undefined;
}

/** The reference that belongs to the name in a field; empty without one. */
export function refBeside(type: string, record: { readonly [field: string]: unknown }, key: string): string {
  const own = ownIdOf(type, key);
  const id = own && record[own.field];
  return id ? `${own.type}:${String(id)}` : String(record[`${key}Ref`] ?? '');
}

/** What a reference names: everything after the first colon is the id. */
export function readRef(reference: unknown): readonly [type: string, id: string] | undefined {
  const text = String(reference ?? '');
  const at = text.indexOf(':');
  return at > 0 ? [text.slice(0, at), text.slice(at + 1)] : undefined;
}
