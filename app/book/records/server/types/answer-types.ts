import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { tableName } from '#core/shared/records.ts';
import { recordPages } from '#book/record-page/server/door.ts';
import { isBuiltIn } from '../../shared/built-in-types.ts';
import { _cardLayoutClean, type CardDesign } from '../../shared/card-design.ts';
import type { Capability } from '../../shared/type-definition.ts';
import { addTypeField, removeType, saveCardDesign, savePageDefault, saveType, saveTypeFields, typeList } from '../../shared/type-routes.ts';
import { dropEntityColumnConfig } from '../columns/config.ts';
import { customTypes } from '../door.ts';
import { sweepType } from '../format-sweep.ts';
import { recordType } from '../record-type.ts';
import { defineType, withFields, withoutType } from './define-type.ts';
import { followNewNames, withNewNames } from './rename-fields.ts';
import { changeType, definitionOf, pageDefaultId, pageDefaultOf, startPage } from './registry.ts';

const text = z.string().optional();
const texts = z.array(z.string());
const card = z.object({ id: text, label: text, targetType: text });
const cards = z.array(card).transform((sent) => sent.flatMap(({ label = '', targetType }) => (targetType ? [{ label, targetType }] : [])));
const fieldTypes = z.record(z.string(), z.string()).optional();
const noSuchType = (type: string): Reply => refuse(404, `There is no type of your own called “${type}”.`);

export const answerTypes: Answered[] = [
  answer(typeList, {}, (_, app) => {
    const pageDefault = pageDefaultOf(app);
    return { ok: true, types: Object.fromEntries(app.use(customTypes).all()), ...(pageDefault && { pageDefault }) };
  }),
  answer(
    saveType,
    {
      type: recordType,
      label: text,
      labelSingular: text,
      icon: text,
      description: text,
      fields: texts.optional(),
      fieldTypes,
      matchKey: text,
      capabilities: texts.optional() as z.ZodType<Capability[] | undefined>,
      relatedCards: z.array(card).optional(),
      ccCards: texts.optional(),
      renamed: z.record(z.string(), z.string()).optional(),
      edit: z.boolean().optional(),
    },
    async ({ renamed = {}, ...sent }, app) => {
      const { type, edit, ccCards } = sent;
      const stored = app.use(customTypes).all().get(type);
      if (isBuiltIn(type) && !stored) return refuse(400, `${type} is a built-in entity type`);
      if (edit && !stored) return noSuchType(type);
      if (stored && !edit) return refuse(409, `There is a type “${type}” already.`);
      const usual = stored ? null : pageDefaultOf(app);
      const now = new Date(app.now()).toISOString();
      const before = stored && withNewNames(stored, renamed, now);
      const kinds = Object.entries(before?.fieldTypes ?? {}).filter(([field]) => Object.values(renamed).includes(field));
      const given = { ...sent, ...(sent.fieldTypes && { fieldTypes: { ...Object.fromEntries(kinds), ...sent.fieldTypes } }) };
      const typeDef = defineType({ relatedCards: usual?.relatedCards, ...given }, before, now);
      await app.use(customTypes).change((types) => types.set(type, typeDef));
      app.store.ensureTable(tableName(type));
      if (stored && Object.keys(renamed).length) await followNewNames(app, type, renamed);
      if (stored && sent.fieldTypes) sweepType(app, type);
      if (!stored) await startPage(app, typeDef, usual, ccCards);
      return { ok: true, typeDef };
    },
  ),
  answer(removeType, { type: recordType }, async ({ type }, app) => {
    if (!app.use(customTypes).all().has(type)) return noSuchType(type);
    // Earlier versions let a type take the name of a table that the app itself writes.
    const recordsDeleted = isBuiltIn(type) ? 0 : await removeRecords(app, type);
    await app.use(customTypes).change((types) => {
      types.delete(type);
      for (const [key, other] of types) types.set(key, withoutType(other, type));
    });
    await app.saveConfig((config) => {
      const { [type]: _, ...hiddenCardFields } = config.hiddenCardFields ?? {};
      return { hiddenCardFields };
    });
    await Promise.all(app.gather('onTypeRemoved').map((follow) => follow(type, app)));
    for (const { id, entityType } of app.store.getAll('saved_view')) if (entityType === type) await app.store.remove('saved_view', id);
    await dropEntityColumnConfig(app, type);
    await app.use(recordPages).forget(type);
    return { ok: true, recordsDeleted };
  }),
  answer(
    saveTypeFields,
    { type: recordType, fields: texts.optional(), hiddenFields: texts.optional(), fieldTypes, relatedCards: z.array(card).optional() },
    async ({ type, ...sent }, app) => {
      const typeDef = await changeType(app, type, (stored) => withFields(stored, sent));
      if (typeDef && sent.fieldTypes) sweepType(app, type);
      return typeDef ? { ok: true, typeDef } : noSuchType(type);
    },
  ),
  answer(addTypeField, { type: recordType, field: z.string().trim().min(1) }, async ({ type, field }, app) => {
    const known = definitionOf(app, type);
    if (!known) return noSuchType(type);
    const has = known.fields?.some((name) => name.toLowerCase() === field.toLowerCase());
    if (!has) await changeType(app, type, (stored) => withFields(stored, { fields: [...(stored.fields ?? []), field] }));
    return { ok: true };
  }),
  answer(saveCardDesign, { type: recordType, cardLayout: z.unknown() }, async ({ type, cardLayout }, app) => {
    const design = _cardLayoutClean(cardLayout);
    const isSaved = isBuiltIn(type)
      ? await saveCoreDesign(app, type, design)
      : await changeType(app, type, (stored) => ({ ...stored, cardLayout: design ?? undefined }));
    return isSaved ? { ok: true, cardLayout: design } : noSuchType(type);
  }),
  answer(
    savePageDefault,
    { pageCards: texts.optional(), ccCards: texts.optional(), relatedCards: cards.optional() },
    async (sent, { store }) => {
      await store.put('entity_def', { pageCards: [], ccCards: [], relatedCards: [], ...sent, id: pageDefaultId });
      return { ok: true };
    },
  ),
];

async function saveCoreDesign(app: App, type: string, design: CardDesign | null): Promise<true> {
  await app.saveConfig(({ coreCardLayouts = {} }) => {
    const { [type]: _, ...others } = coreCardLayouts;
    return { coreCardLayouts: design ? { ...others, [type]: design } : others };
  });
  return true;
}

async function removeRecords({ store }: App, type: string): Promise<number> {
  const table = tableName(type);
  const records = store.findLite(table, []);
  for (const { id } of records) {
    await store.remove(table, id, { reason: 'type-deleted' });
    const due = pause();
    if (due) await due;
  }
  return records.length;
}
