// Which records are kept in step, and the types that colleagues' records bring along.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { recordTablesSql } from '#core/server/store/record-tables.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isTableName, newId, tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { columns, customTypes, fieldRenames } from '#book/records/server/door.ts';
import { packs } from '#packs/registry/server/door.ts';
import { CUSTOM_LISTS, type FieldDef } from '#book/records/shared/column-registry.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { isProtected } from '#book/records/shared/columns.ts';
import { isBuiltIn } from '#book/records/shared/built-in-types.ts';
import { _ET_PRESETS } from '#book/records/shared/type-presets.ts';
import { withNewKeys } from '#book/records/shared/new-names.ts';
import { capabilities, fields, type Capability, type FieldRename, type TypeDefinition } from '#book/records/shared/type-definition.ts';
import type { FieldsChange } from '../../shared/record-sync.ts';

/** The types that every install has. */
export const coreTypes: readonly TableName[] = (
  ['company', 'contact', 'opportunity', 'lead', 'partner', 'vendor', 'product', 'note', 'activity'] as const
).map(tableName);
/** They go along with what is sent to an account, never by themselves. */
export const _RS_MAIL: readonly TableName[] = [tableName('email_send')];

export function _rsSyncableTypes({ use }: App): TableName[] {
  return [...new Set([...coreTypes, ...use(customTypes).all().keys()])].filter(isTableName);
}
export function isSyncable({ use }: App, type: string): type is TableName {
  return isTableName(type) && (coreTypes.includes(type) || use(customTypes).all().has(type));
}

/** What is still to be done is for whoever does it, and would stand among the tasks of everyone else. */
export function isOwnTask(type: string, { status }: AnyRecord): boolean {
  return type === 'activity' && !/^(done|completed?|closed|held)$/i.test(String(status ?? ''));
}

/** Whether a write took a task from the colleague who had it. */
export function isTakenFrom(type: string, before: AnyRecord, now: AnyRecord): boolean {
  const [had, has] = [before['assignee'], now['assignee']].map(comparable);
  return isOwnTask(type, before) && isOwnTask(type, now) && had !== '' && had !== has;
}

const mostLayout = 16_000;

/** What another install needs to build a type of the user's own. */
export function _rsDefOf(definition: TypeDefinition): Partial<TypeDefinition> {
  const { label, labelSingular, icon, description, fields: names = [], fieldTypes = {}, isPlace, relatedCards = [] } = definition;
  const { capabilities: can, vertical, eventWords, cardLayout, fieldLabels, hiddenFields, renames } = definition;
  return {
    label,
    labelSingular,
    icon,
    description,
    fields: names,
    fieldTypes,
    ...(Array.isArray(can) && { capabilities: can }),
    ...(isPlace === true && { isPlace }),
    relatedCards: relatedCards.flatMap(({ label: title, targetType }) => (targetType ? [{ id: '', label: title, targetType }] : [])),
    vertical,
    eventWords,
    fieldLabels,
    hiddenFields,
    renames,
    ...(cardLayout && JSON.stringify(cardLayout).length < mostLayout && { cardLayout }),
  } as Partial<TypeDefinition>;
}

/** What a type of the user's own is; the app's own are known everywhere. */
export function definitionOf({ use }: App, type: string): Partial<TypeDefinition> | undefined {
  const definition = coreTypes.includes(tableName(type)) ? undefined : use(customTypes).all().get(type);
  return definition && _rsDefOf(definition);
}

/** Whether a name stands for a table of the app's own, which no colleague may define. */
function isTaken(app: App, type: string): boolean {
  const ruled = app.gather('tables').flatMap(({ unaudited = [], quiet = [], heavy = {}, indexed = {} }) => {
    return [...unaudited, ...quiet, ...Object.keys(heavy), ...Object.keys(indexed)];
  });
  // A type that one may switch on, or of a pack, is no table of the app's own, whether it is set up here or not.
  if (_ET_PRESETS.some((one) => one.type === type)) return false;
  if ([...app.use(packs).VERTICAL_PACKS.values()].some(({ types = [] }) => types.some((one) => one.type === type))) return false;
  return isBuiltIn(type) || ruled.includes(type) || app.store.rawAll<{ name: string }>(recordTablesSql).some(({ name }) => name === type);
}

const usual: readonly Capability[] = ['related_records', 'notes', 'documents', 'ai_insights'];

const renameShape = z.array(z.object({ from: z.string().min(1), to: z.string().min(1), at: z.string() })).catch([]);
const renamesIn = ({ renames = [] }: Partial<TypeDefinition>): FieldRename[] => renameShape.parse(renames);

/** The new names of fields that a colleague has not heard of yet: their records bear the old ones, and their definition would bring these back. */
function unheardOf(known: TypeDefinition | undefined, brought: Partial<TypeDefinition>): FieldRename[] {
  const heard = renamesIn(brought);
  return known?.renames?.filter(({ from, at }) => !heard.some((one) => one.from === from && one.at === at)) ?? [];
}

/** A colleague's change with its fields under the names that they have here by now. */
export function inNewNames({ use }: App, change: FieldsChange): FieldsChange {
  const renames = change.def ? unheardOf(use(customTypes).all().get(change.type), change.def) : [];
  return renames.reduce((now, { from, to }) => {
    const names = { [from]: to, [`${from}Ref`]: `${to}Ref` };
    return { ...now, f: withNewKeys(names, now.f), ft: withNewKeys(names, now.ft) };
  }, change);
}

function broughtType(type: string, brought: Partial<TypeDefinition>, createdAt: string): TypeDefinition {
  const { label = type, labelSingular = label, icon = 'grid', description = '', isPlace, relatedCards = [] } = brought;
  const { cardLayout, eventWords, vertical, fieldLabels, hiddenFields } = brought;
  const renames = renamesIn(brought);
  return {
    type,
    label,
    labelSingular,
    icon,
    description,
    fields: fields(brought.fields),
    fieldTypes: { ...brought.fieldTypes },
    capabilities: brought.capabilities?.filter((word) => capabilities.includes(word)) ?? [...usual],
    ...(isPlace === true && { isPlace }),
    relatedCards: relatedCards.flatMap((card) => (card.targetType ? [{ ...card, id: newId('rc-') }] : [])),
    ...(cardLayout && { cardLayout }),
    ...(eventWords && { eventWords }),
    ...(vertical && { vertical }),
    ...(fieldLabels && { fieldLabels: { ...fieldLabels } }),
    ...(Array.isArray(hiddenFields) && { hiddenFields: hiddenFields.map(String) }),
    ...(renames.length && { renames }),
    syncedType: true,
    createdAt,
  };
}

/** What a colleague says a field holds where this install says nothing of it. */
function newKinds(known: TypeDefinition, brought: Partial<TypeDefinition>): { [field: string]: string } {
  const { fields: own = [], fieldTypes = {}, plainFields = [] } = known;
  const isNew = (field: string): boolean => own.includes(field) && !Object.hasOwn(fieldTypes, field) && !plainFields.includes(field);
  const kinds = Object.entries(brought.fieldTypes ?? {});
  return Object.fromEntries(kinds.filter(([field, kind]) => typeof kind === 'string' && kind && isNew(field)));
}

/** A new field comes with its kind and name: a day that is typed as a text is none for its colleagues. */
function withFields(known: TypeDefinition, lacking: readonly string[], brought: Partial<TypeDefinition>): TypeDefinition {
  const ofLacking = <Value>(said: { [field: string]: Value } = {}): { [field: string]: Value } =>
    Object.fromEntries(Object.entries(said).filter(([field]) => lacking.includes(field)));
  const fieldLabels = { ...ofLacking(brought.fieldLabels), ...known.fieldLabels };
  return {
    ...known,
    fields: [...(known.fields ?? []), ...lacking],
    fieldTypes: { ...ofLacking(brought.fieldTypes), ...newKinds(known, brought), ...known.fieldTypes },
    ...(Object.keys(fieldLabels).length && { fieldLabels }),
  };
}

/** Registers the type of a colleague's record, or adds the fields that this install's own lacks. Never fails. */
export async function _rsEnsureType(app: App, type: string, brought: Partial<TypeDefinition> | undefined): Promise<void> {
  try {
    if (!isTableName(type) || !brought || coreTypes.includes(type)) return;
    const renames = renamesIn(brought);
    await app.use(fieldRenames)(type, renames);
    const known = app.use(customTypes).all().get(type);
    if (!known && isTaken(app, type)) return;
    const outdated = unheardOf(known, brought);
    const { fields: own = [], removedFields = [] } = known ?? {};
    const has = new Set([...own, ...removedFields, ...outdated.map(({ from }) => from)].map((field) => field.toLowerCase()));
    const lacking = known ? fields(brought.fields).filter((field) => !has.has(field.toLowerCase())) : [];
    if (known && !lacking.length && !Object.keys(newKinds(known, brought)).length) return;
    await app.use(customTypes).change((types) => {
      const now = types.get(type);
      types.set(type, now ? withFields(now, lacking, brought) : broughtType(type, brought, new Date(app.now()).toISOString()));
    });
    app.store.ensureTable(type);
    if (!known) app.log(`[recsync] a teammate brought a type this install did not have: ${type}`);
  } catch (error) {
    app.log(`[recsync] a teammate’s type could not be added: ${reasonOf(error)}`);
  }
}

const isTyped = ({ dataType, input }: FieldDef): boolean => Boolean(dataType || input);

/** What colleagues need to know of the fields that the user added to a built-in type: one for days is no plain text there. */
export function ownFieldsOf({ use }: App, { type, f }: FieldsChange): FieldsChange['fieldDefs'] {
  if (!Object.hasOwn(CUSTOM_LISTS, type)) return undefined;
  const { added } = CUSTOM_LISTS[type as keyof typeof CUSTOM_LISTS];
  const registry = use(columns).loadCustomColumnRegistry();
  const known = Object.keys(f).flatMap((field): [string, FieldDef][] => {
    const { label, dataType, input, options } = registry.fieldDefs[`${type}:${field}`] ?? {};
    const def = { label, dataType, input, options };
    return isTyped(def) || registry[added].includes(field) ? [[field, def]] : [];
  });
  return known.length ? Object.fromEntries(known) : undefined;
}

/** Adds the fields that a colleague added to a built-in type, each once: what the user says of one, or removed, stays. */
export async function takeOwnFields({ use }: App, { type, fieldDefs = {} }: FieldsChange): Promise<void> {
  if (!Object.hasOwn(CUSTOM_LISTS, type)) return;
  const { added, removed } = CUSTOM_LISTS[type as keyof typeof CUSTOM_LISTS];
  const { loadCustomColumnRegistry, saveCustomColumnRegistry } = use(columns);
  const now = loadCustomColumnRegistry();
  const lacking = Object.entries(fieldDefs).filter(([key, def]) => {
    if (now.fieldDefs[`${type}:${key}`] || now[removed].includes(key) || isProtected(key)) return false;
    return isTyped(def) || !now[added].includes(key);
  });
  if (!lacking.length) return;
  // Of a plain field only the name is kept, so that its kind can still be learnt.
  const typed = lacking.filter(([, def]) => isTyped(def)).map(([key, def]) => [`${type}:${key}`, { ...def, key, entityType: type }]);
  await saveCustomColumnRegistry({
    fieldDefs: { ...now.fieldDefs, ...Object.fromEntries(typed) },
    [added]: [...new Set([...now[added], ...lacking.map(([key]) => key)])],
  });
}
