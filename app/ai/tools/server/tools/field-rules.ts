import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { type AnyRecord, isTableName, type TableName } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import { normalizeFieldName } from '#book/imports/shared/field-names.ts';
import { columns, customTypes } from '#book/records/server/door.ts';
import { CANONICAL_FIELDS_BY_TYPE } from '#book/records/shared/canonical-fields.ts';
import { CUSTOM_LISTS } from '#book/records/shared/column-registry.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { fieldsOf, SUPERSEDED, type FieldsByType } from '#book/records/shared/columns.ts';
import { _ET_PRESETS } from '#book/records/shared/type-presets.ts';
import { plainValue } from '#ai/models/shared/answer-object.ts';
import { isAiProtected } from '../../shared/protected-fields.ts';
import { isEmpty } from '../../shared/query.ts';

/** Fields that the app keeps under a name which the maps would turn into another. */
const ownNames: FieldsByType = {
  contact: ['mobile'],
  lead: ['mobile', 'title'],
  opportunity: ['owner', 'title'],
  company: SUPERSEDED['company'] ?? [],
  note: ['title'],
};

/** The fields that a user or a pack gave the type, removed ones too: their values stay to be restored. */
export function registeredFields({ use }: App, type: string): string[] {
  const registry = use(columns).loadCustomColumnRegistry();
  const lists = Object.hasOwn(CUSTOM_LISTS, type) ? Object.values(CUSTOM_LISTS[type as keyof typeof CUSTOM_LISTS]) : [];
  const defined = Object.keys(registry.fieldDefs).flatMap((key) => (key.startsWith(`${type}:`) ? key.slice(type.length + 1) : []));
  return [...lists.flatMap((list) => registry[list]), ...defined, ...(use(customTypes).all().get(type)?.fields ?? [])];
}

/** A name without what parts its words: "account owner" and "account_owner" are accountOwner. */
export const inOneWord = (name: string): string => name.toLowerCase().replace(/[\s_-]/g, '');

/** "Phone number" and "email address" are the phone and the email. A company number is not the company, nor an industry code the industry. */
const saidTwice = /(?<=phone|mobile|cell|fax|e-?mail|street|zip|linkedin|website)[\s_](?:number|address|code|url|profile)$/i;

/** What models call the fields of people, tasks and meetings, where the user has none of that name. */
const otherWords: { readonly [type: string]: { readonly [field: string]: string } } = {
  contact: { name: 'fullname', company: 'companyname organization organisation employer account accountname', jobTitle: 'role position' },
  activity: { subject: 'title name', dueDate: 'due deadline', meetingStart: 'start starttime', meetingEnd: 'end endtime' },
};

/** The field that is meant by such a word. */
export function saidField(type: string, name: string): string | undefined {
  const words = Object.hasOwn(otherWords, type) ? Object.entries(otherWords[type]!) : [];
  return words.find(([, said]) => said.split(' ').includes(inOneWord(name)))?.[0];
}

/** Tells under which key a field is stored that a model named as people say it. The user's own Owner stays Owner. */
export function storedKeys(app: App, type: string): (name: string) => string {
  const kept = [...(type === 'company' ? [] : (fieldsOf(ownNames, type) ?? [])), ...registeredFields(app, type)];
  const byName = new Map(kept.map((field) => [field.toLowerCase(), field]));
  const listed = [...(fieldsOf(CANONICAL_FIELDS_BY_TYPE, type) ?? []), ...(isAccount(type) ? ['accountOwner'] : [])];
  // Of a type such as contracts, only its records tell the fields, and before the first of them its preset.
  const preset = (!kept.length && _ET_PRESETS.find((one) => one.type === type)?.fields) || [];
  const carried = listed.length || !isTableName(type) ? [] : [...preset, ...app.use(columns).getEntityAvailableFields(type).toReversed()];
  const known = new Map([...carried, ...listed, ...kept].map((field) => [inOneWord(field), field]));
  function usual(name: string): string {
    const field = normalizeFieldName(name, type === 'partner' ? 'company' : type);
    // What imports call the street, a company keeps as its address: under the other name nobody could tell what stood there before.
    return field === 'companyStreet' && type === 'company' ? 'companyAddress' : field;
  }
  const found = (name: string): string | undefined =>
    byName.get(name.trim().toLowerCase()) ??
    saidField(type, name) ??
    (usual(name) === name.trim() ? known.get(inOneWord(name)) : usual(name));
  return (name) => found(name) ?? found(name.replace(saidTwice, '')) ?? name.trim();
}

/** What to say of a value that only stands in for one. */
export const saysNothing = 'says nothing; an empty text clears the field';

export const isUser = (value: unknown): boolean => typeof value === 'string' && /^(me|myself|mine)$/i.test(value.trim());

/** "Make me the owner" and "which accounts are mine" name the user, whose own name the lists show. */
export function ownerMeant(app: App, field: string, value: unknown): unknown {
  return (/^(owner|nam|accountOwner)$/.test(field) && isUser(value) && ownName(app.loadConfig())) || value;
}

/**
 * A value without the marks of a link; undefined for "N/A" and the like, which would replace what is known. The user's own fields may
 * offer such words.
 */
export function valueMeant(app: App, type: string, field: string, value: unknown): unknown {
  if (typeof value !== 'string' || !value.trim()) return value;
  const owner = ownerMeant(app, field, value);
  if (owner !== value) return owner;
  return registeredFields(app, type).includes(field) ? value : plainValue(field, value) || undefined;
}

/** Takes away keys such as "First Name" that an earlier write left beside the stored one, which gets the value if it has none. */
export async function scrubDenormalisedKeys(app: App, type: TableName, record: AnyRecord): Promise<void> {
  try {
    const known = [...(fieldsOf(CANONICAL_FIELDS_BY_TYPE, type) ?? []), ...registeredFields(app, type)];
    // Of a type whose fields nobody listed, no key can be told to be a stray.
    if (!known.length) return;
    const kept = new Set([...known, ...(fieldsOf(ownNames, type) ?? []), 'mobile']);
    const strays = Object.keys(record).filter((key) => !kept.has(key) && !isAiProtected(key) && normalizeFieldName(key) !== key);
    const change: Partial<AnyRecord> = {};
    for (const key of strays) {
      const stored = normalizeFieldName(key);
      if (isEmpty(record[stored]) && !isEmpty(record[key])) change[stored] = record[stored] = record[key];
      change[key] = undefined;
      delete record[key];
    }
    if (strays.length) await app.store.patch(type, record.id, change, { actor: 'system', reason: 'mis-named fields' });
  } catch (error) {
    app.log(`[ai] the fields of ${type} ${record.id} were not tidied: ${reasonOf(error)}`);
  }
}
