import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { recordType } from '#core/server/record-type.ts';
import { tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { columns, customTypes, rows } from '#book/records/server/door.ts';
import type { List, ListCondition, ListRules } from '../shared/list.ts';
import { _evalListRules, _recLite } from '../shared/list-rules.ts';
import { evaluateList, listFields, saveListRules, syncList } from '../shared/rule-routes.ts';
import { noSuchList } from './answer-lists.ts';
import { lists } from './door.ts';
import { growsByCounts } from './grow.ts';
import { mayBeListed } from './members.ts';

const mostShown = 500;
const atOnce = 1000;

/** The ids of the records of the user's work that a rule set matches now; only the fields that its conditions look at are read. */
export async function matchesOf(app: App, rules: ListRules | undefined): Promise<{ type: TableName; ids: string[] } | null> {
  const { use } = app;
  const type = rules?.entityType?.trim() ?? '';
  if (!rules || !use(customTypes)._svTypeKnown(type)) return null;
  const fields = [...new Set((rules.conditions ?? []).flatMap(({ field }) => field || []))];
  const records: AnyRecord[] = fields.length ? await mayBeListed(app, type, await use(rows).read(tableName(type), fields)) : [];
  const ids: string[] = [];
  for (let from = 0; from < records.length; from += atOnce) {
    ids.push(..._evalListRules(rules, records.slice(from, from + atOnce)).map(({ id }) => id));
    const due = pause();
    if (due) await due;
  }
  return { type: tableName(type), ids };
}

/** Puts records on a list that are not there yet; gives their number. */
async function linkNew({ store }: App, listId: string, ids: readonly string[]): Promise<number> {
  const known = new Set(store.getLinked(listId));
  const missing = ids.filter((id) => !known.has(id));
  for (const id of missing) {
    await store.link(listId, id);
    const due = pause();
    if (due) await due;
  }
  return missing.length;
}

/** Puts on the lists that grow by what is counted whom their rules match by now. */
export async function growCounted(app: App): Promise<void> {
  const { store } = app;
  for (const type of app.use(lists)._listTypes().map(tableName)) {
    for (const list of (store.getAll(type) as List[]).filter(growsByCounts)) {
      const matching = new Set((await matchesOf(app, list.rules))?.ids);
      const noted = (store.get(type, list.id) as List | null)?._takenOff ?? [];
      const off = new Set(noted.filter((id) => matching.has(id)));
      if (off.size < noted.length) await store.patch(type, list.id, { _takenOff: [...off] });
      const wanted = [...matching].filter((id) => !off.has(id));
      await linkNew(app, list.id, wanted);
    }
  }
}

const place = { listId: z.string(), listType: recordType };
const condition: z.ZodType<ListCondition> = z.object({
  field: z.string().optional(),
  op: z.string().optional(),
  value: z.unknown().optional(),
});
const text = z.string().optional();
const rules: z.ZodType<ListRules> = z.object({
  entityType: text,
  match: text,
  autoGrow: z.boolean().optional(),
  conditions: z.array(condition).optional(),
});

export const answerRules: Answered[] = [
  answer(listFields, { entityType: z.string() }, ({ entityType }, { use }) => ({
    ok: true,
    fields: use(columns).getEntityAvailableFields(entityType),
  })),
  answer(saveListRules, { ...place, rules }, async (sent, { store }) => {
    const conditions = sent.rules.conditions?.filter(({ field }) => field?.trim()) ?? [];
    return (await store.patch(sent.listType, sent.listId, { rules: { ...sent.rules, conditions } })) ? { ok: true } : noSuchList();
  }),
  answer(evaluateList, place, async ({ listId, listType }, app) => {
    const list = app.use(lists)._listFindRec(listType as TableName, listId);
    if (!list) return noSuchList();
    const found = await matchesOf(app, list['rules'] as ListRules | undefined);
    const definition = app
      .use(customTypes)
      .all()
      .get(found?.type ?? '');
    const shown = found
      ? app.store.findLeanIds(found.type, found.ids.slice(0, mostShown)).map((record) => _recLite(record, found.type, definition))
      : [];
    return { ok: true, count: found?.ids.length ?? 0, matched: shown };
  }),
  answer(syncList, place, async ({ listId, listType }, app) => {
    const list = app.use(lists)._listFindRec(listType as TableName, listId);
    if (!list) return noSuchList();
    const ids = (await matchesOf(app, list['rules'] as ListRules | undefined))?.ids ?? [];
    return { ok: true, added: await linkNew(app, listId, ids), total: ids.length };
  }),
];
