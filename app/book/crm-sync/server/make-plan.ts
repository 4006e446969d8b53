/** The dry run, and the record types and fields that carrying it out needs. */
import type { App } from '#core/server/app.ts';
import { newId } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import { isBuiltIn } from '#book/records/shared/built-in-types.ts';
import { CANONICAL_FIELDS_BY_TYPE } from '#book/records/shared/canonical-fields.ts';
import { CUSTOM_LISTS, type FieldDef, type ListKey } from '#book/records/shared/column-registry.ts';
import { customColumns, saveCustomColumns, saveFieldDefs, type FieldDefs } from '#book/records/shared/column-routes.ts';
import { _ceSlug } from '#book/records/shared/slug.ts';
import { addTypeField, saveType } from '#book/records/shared/type-routes.ts';
import { columns, customTypes } from '#book/records/server/door.ts';
import {
  fieldKey,
  keysInUse,
  normalForm,
  skippedByUser,
  systemFieldReason,
  zoviraType,
  type Plan,
  type PlanField,
  type PlanObject,
} from '../shared/plan.ts';
import type { Authority, ObjectMap, SyncMap } from '../shared/sync.ts';
import type { Adapter, SourceField, SourceObject } from './adapters/adapter.ts';

const ofPeople = {
  firstName: 'firstname',
  lastName: 'lastname',
  email: 'email emailaddress1',
  phone: 'phone telephone1',
  mobile: 'mobilephone',
  jobTitle: 'jobtitle title',
  company: 'company companyname',
};
/** For the app's own fields, what the systems call them, in normal form and the likeliest first. */
const usualNames: Record<string, Record<string, string>> = {
  company: {
    companyName: 'name',
    companyUrl: 'domain website websiteurl',
    companyPhone: 'phone telephone1',
    companyAddress: 'address billingstreet address1line1',
    companyCity: 'city billingcity address1city',
    companyState: 'state billingstate address1stateorprovince',
    companyZip: 'zip billingpostalcode address1postalcode',
    companyCountry: 'country billingcountry address1country',
    companyIndustry: 'industry industrycode',
    companyRevenue: 'annualrevenue revenue',
    companyEmployees: 'numberofemployees',
    companyDescription: 'description',
    companyLinkedinUrl: 'linkedincompanypage',
  },
  contact: {
    ...ofPeople,
    personCity: 'city mailingcity address1city',
    personState: 'state mailingstate address1stateorprovince',
    linkedIn: 'hslinkedinurl',
  },
  lead: { ...ofPeople, source: 'leadsource leadsourcecode', status: 'status', converted: 'isconverted' },
  opportunity: {
    name: 'dealname name',
    amount: 'amount estimatedvalue',
    stage: 'dealstage stagename salesstage stage',
    closeDate: 'closedate estimatedclosedate',
    probability: 'probability closeprobability hsdealstageprobability',
    forecastCategory: 'forecastcategoryname hsmanualforecastcategory',
    nextStep: 'nextstep hsnextstep',
  },
};
const forecastFields = new Set(['stage', 'amount', 'closeDate', 'probability', 'forecastCategory']);

function listOf(type: string): ListKey | undefined {
  return Object.hasOwn(CUSTOM_LISTS, type) ? CUSTOM_LISTS[type as keyof typeof CUSTOM_LISTS].added : undefined;
}

interface OwnSchema {
  defs: FieldDefs;
  hasType(type: string): boolean;
  /** The keys that users and imports gave a type. */
  addedTo(type: string): string[];
  fieldsOf(type: string): string[];
}

function zoviraSchema({ use }: App): OwnSchema {
  const cols = use(columns).loadCustomColumnRegistry();
  const types = use(customTypes).all();
  const addedTo = (type: string): string[] => {
    const list = listOf(type);
    const defined = Object.keys(cols.fieldDefs).flatMap((place) => (place.startsWith(`${type}:`) ? place.slice(type.length + 1) : []));
    return [...(list ? cols[list] : []), ...(types.get(type)?.fields ?? []), ...defined];
  };
  return {
    defs: cols.fieldDefs,
    hasType: (type) => isBuiltIn(type) || types.has(type),
    addedTo,
    fieldsOf: (type) => [...new Set([...(CANONICAL_FIELDS_BY_TYPE[type] ?? []), ...Object.keys(usualNames[type] ?? {}), ...addedTo(type)])],
  };
}

/** By source field, the field of the app that it lands in; no two land in one. */
function existingTargets({ kind, fields }: SourceObject, type: string, schema: OwnSchema, before?: ObjectMap): Map<string, string> {
  const open = fields.filter((field) => !field.system && field.type !== 'reference');
  const targets = new Map<string, string>();
  const give = (field: SourceField | undefined, key: string): void => {
    if (field && !targets.has(field.name) && ![...targets.values()].includes(key)) targets.set(field.name, key);
  };
  const called = (name: string): SourceField | undefined => open.find((field) => normalForm(field.name) === name);
  const known = schema.fieldsOf(type);
  for (const field of open) {
    const key = before?.fields[field.name];
    if (key && known.includes(key)) give(field, key);
  }
  for (const [key, names] of Object.entries(usualNames[type] ?? {})) for (const name of names.split(' ')) give(called(name), key);
  if (kind === 'custom')
    give(open.find(({ label }) => /^name$/i.test(label)) ?? called('name') ?? open.find((field) => field.type === 'string'), 'name');
  for (const key of schema.addedTo(type)) {
    const names = [key, schema.defs[`${type}:${key}`]?.label ?? key].map(normalForm);
    give(
      open.find(({ label }) => names.includes(normalForm(label))),
      key,
    );
  }
  return targets;
}

/** A custom object gets a type of its own, never one that the app writes or that another object of the plan has. */
function typeFor({ kind, labelSingular }: SourceObject, system: string, isFree: (type: string) => boolean): string {
  if (kind !== 'custom') return kind === 'deal' ? 'opportunity' : kind;
  const plain = _ceSlug(labelSingular);
  let type = isFree(plain) ? plain : `${plain}_${system}`;
  for (let count = 2; !isFree(type); count += 1) type = `${plain}_${system}${count}`;
  return type;
}

function planObject(source: SourceObject, ztype: string, system: string, schema: OwnSchema, before?: ObjectMap): PlanObject {
  const { name, label, labelSingular, kind } = source;
  const object: PlanObject = {
    name,
    label,
    labelSingular,
    ztype,
    isNewType: !schema.hasType(ztype),
    taken: schema.fieldsOf(ztype),
    fields: [],
  };
  const targets = existingTargets(source, ztype, schema, before);
  function fateOf(field: SourceField): Partial<PlanField> & Pick<PlanField, 'action'> {
    const target = targets.get(field.name);
    if (field.system) return { action: 'skip', reason: systemFieldReason };
    if (field.type === 'reference')
      return field.refTo ? { action: 'link', refTo: field.refTo } : { action: 'skip', reason: systemFieldReason };
    if (target) return { action: 'map', target, exists: true };
    if ((kind === 'contact' || kind === 'lead') && /^(?:full)?name$/i.test(field.name))
      return { action: 'skip', reason: 'made of the first and last name' };
    return { action: 'create', target: fieldKey(field.label || field.name, keysInUse(object), system), ...zoviraType(field.type) };
  }
  for (const field of source.fields) {
    const { label, type, readOnly, options = field.type === 'boolean' ? ['Yes', 'No'] : undefined } = field;
    const note = readOnly && !field.system && { note: 'read-only there: changes made here are not sent back' };
    const skipped = before?.skipped.includes(field.name) && ({ action: 'skip', reason: skippedByUser } as const);
    object.fields.push({ source: field.name, label, type, readOnly, ...(options && { options }), ...note, ...fateOf(field), ...skipped });
  }
  return object;
}

export async function makePlan(app: App, adapter: Adapter, before: SyncMap['objects']): Promise<Plan> {
  const { objects: sources } = await adapter.describe(app.loadConfig());
  const schema = zoviraSchema(app);
  const objects: PlanObject[] = [];
  const isFree = (type: string): boolean =>
    !isBuiltIn(type) &&
    !objects.some(({ ztype }) => ztype === type) &&
    (schema.hasType(type) || !app.store.rawAll('SELECT 1 FROM sqlite_master WHERE name = ?', [type]).length);
  for (const source of sources) {
    const ztype = before[source.name]?.ztype ?? typeFor(source, adapter.id, isFree);
    objects.push(planObject(source, ztype, adapter.id, schema, before[source.name]));
  }
  return { id: newId('Plan-', 5), system: adapter.id, objects };
}

/** What a plan would bring that the last import didn't know yet. */
export function addedFields({ objects }: Plan, before: SyncMap['objects']): string[] {
  return objects.flatMap(({ name, label, fields }) => {
    const known = before[name]?.fields;
    const isAdded = ({ action, source }: PlanField): boolean => (action === 'map' || action === 'create') && !(source in (known ?? {}));
    return known ? fields.filter(isAdded).map((field) => `${field.label || field.source} (${label})`) : [];
  });
}

function authorityOf({ readOnly, target = '' }: PlanField, type: string, defs: FieldDefs): Authority {
  const { authority: chosen } = Object(defs[`${type}:${target}`]?.sync) as { authority?: unknown };
  if (readOnly) return 'source';
  if (chosen === 'source' || chosen === 'local') return chosen;
  return type === 'opportunity' && forecastFields.has(target) ? 'source' : 'local';
}

/** What later passes need to know of a planned object. */
export function mapOf(app: App, { ztype, fields }: PlanObject): ObjectMap {
  const { defs } = zoviraSchema(app);
  const carried = fields.filter(({ action }) => action === 'map' || action === 'create');
  return {
    ztype,
    fields: Object.fromEntries(carried.map(({ source, target = '' }) => [source, target])),
    types: Object.fromEntries(carried.map(({ source, type }) => [source, type])),
    authority: Object.fromEntries(carried.map((field) => [field.target, authorityOf(field, ztype, defs)])),
    references: Object.fromEntries(fields.filter(({ action }) => action === 'link').map(({ source, refTo = '' }) => [source, refTo])),
    skipped: fields.filter(({ action, reason }) => action === 'skip' && reason === skippedByUser).map(({ source }) => source),
  };
}

async function done<Answer extends { ok: true }>(asked: Promise<Answer | Refused>, what = ''): Promise<Answer> {
  const answer = await asked;
  if (!answer.ok) throw new Error(what + answer.error);
  return answer;
}

/** Makes the object's record type where the app lacks it; true when it did. */
export async function makeType(app: App, { ztype: type, label, labelSingular, fields }: PlanObject, systemLabel: string): Promise<boolean> {
  if (zoviraSchema(app).hasType(type)) return false;
  const keys = fields.flatMap(({ action, target }) => (action === 'create' && target) || []);
  const definition = { type, label, labelSingular, icon: '🔗', description: `Imported from ${systemLabel}`, fields: ['name', ...keys] };
  const asked = app.api(saveType, { ...definition, capabilities: ['notes', 'documents', 'related_records', 'ai_insights'] });
  await done(asked, `could not create the record type ${label}: `);
  return true;
}

/** Makes the object's new fields, and gives their number. */
export async function makeFields(app: App, { name: object, ztype: type, fields }: PlanObject, system: string): Promise<number> {
  const { defs } = zoviraSchema(app);
  const fresh = fields.filter(({ action, target }) => action === 'create' && !defs[`${type}:${target}`]);
  if (!fresh.length) return 0;
  const definitions = fresh.map((field): FieldDef & { key: string } => ({
    key: field.target ?? '',
    entityType: type,
    label: field.label,
    ...zoviraType(field.type),
    options: field.options ?? [],
    comp: 'field',
    origin: `sync:${system}`,
    binding: { system, object, field: field.source },
    sync: { direction: field.readOnly ? 'pull' : 'both', authority: authorityOf(field, type, defs) },
    scope: {},
  }));
  await done(app.api(saveFieldDefs, { set: Object.fromEntries(definitions.map((one) => [`${type}:${one.key}`, one])) }));
  const list = listOf(type);
  if (list) {
    const had = (await done(app.api(customColumns, {})))[list];
    const plain = definitions.filter(({ key, dataType = '' }) => !/^(?:checklist|links|table)$/.test(dataType) && !had.includes(key));
    if (plain.length) await done(app.api(saveCustomColumns, { replace: true, [list]: [...had, ...plain.map(({ key }) => key)] }));
  } else for (const { key } of definitions) await done(app.api(addTypeField, { type, field: key }));
  return fresh.length;
}
