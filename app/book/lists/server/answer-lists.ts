import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { newId, tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import type { ColumnFilters } from '#book/records/shared/column-filter.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { List, ListItem } from '../shared/list.ts';
import {
  allLists,
  deleteList,
  filledLists,
  markInsert,
  parseLinks,
  saveList,
  type FilledList,
  type ListToSave,
} from '../shared/list-routes.ts';
import { _listParseText } from '../shared/pasted-links.ts';
import { lists } from './door.ts';

export interface StoredList {
  type: TableName;
  record: AnyRecord & List;
}

/** A list by its id, of whatever list type. */
export function findList({ store, use }: App, id: string): StoredList | null {
  for (const type of use(lists)._listTypes().map(tableName)) {
    const record = id ? store.get(type, id) : null;
    if (record) return { type, record };
  }
  return null;
}

export const noSuchList = (): Reply => refuse(404, 'This list was not found: it may have been deleted.');

function everyList({ store, use }: App): StoredList[] {
  return use(lists)
    ._listTypes()
    .map(tableName)
    .flatMap((type) => store.getAll(type).map((record) => ({ type, record })));
}

async function fill({ use }: App, { type, record }: StoredList): Promise<FilledList> {
  const { id, description = '', insertCount = 0 } = record;
  return { id, name: nameOf(record), description, insertCount, items: await use(lists)._listItemsFor(record, type) };
}

/** A list made in an import may keep its name in a field of its own. */
function nameOf(record: AnyRecord): string {
  return firstText(record, 'name', 'ListName', 'title') || 'Untitled list';
}

const text = z.string().optional();
const item = z.object({
  name: z.string().default(''),
  url: z.string().default(''),
  domain: z.string().default(''),
  note: z.string().default(''),
});
const items = z.array(item) as z.ZodType<ListItem[]>;
const colFilters = z.record(z.string(), z.unknown()) as z.ZodType<ColumnFilters>;

const listToSave = {
  id: text,
  name: text,
  items: items.optional(),
  kind: text,
  entityType: text,
  colFilters: colFilters.optional(),
  viewId: text,
};

export const answerLists: Answered[] = [
  answer(allLists, {}, (_, app) => ({
    ok: true,
    lists: everyList(app).map(({ type, record }) => ({ type, id: record.id, name: nameOf(record) })),
  })),
  answer(filledLists, {}, async (_, app) => {
    const views = app.store.getAll('saved_view').map(({ id, name, entityType, colFilters: filters }) => ({
      id,
      name,
      entityType,
      rules: Object.keys(filters).length,
      colFilters: filters,
    }));
    const filled: FilledList[] = [];
    for (const list of everyList(app)) filled.push(await fill(app, list));
    return { ok: true, lists: filled, views };
  }),
  answer(saveList, listToSave, async (sent, app) => {
    const known = sent.id ? findList(app, sent.id) : null;
    if (sent.id && !known) return noSuchList();
    const type = known?.type ?? tableName(app.use(lists)._listsEntityType() || 'list');
    const record = await app.store.put(type, { ...known?.record, ...fieldsOf(sent), id: known?.record.id ?? newId('List-') });
    return { ok: true, list: await fill(app, { type, record }) };
  }),
  answer(deleteList, { id: z.string() }, async ({ id }, app) => {
    const known = findList(app, id);
    if (!known) return noSuchList();
    await app.store.remove(known.type, id);
    return { ok: true };
  }),
  answer(markInsert, { id: z.string() }, async ({ id }, app) => {
    const known = findList(app, id);
    if (!known) return noSuchList();
    await app.store.patch(known.type, id, { insertCount: (Number(known.record.insertCount) || 0) + 1 });
    return { ok: true };
  }),
  answer(parseLinks, { text: z.string() }, (sent) => ({ ok: true, items: _listParseText(sent.text) })),
];

/** What is sent of a list, as it is stored; a rules list keeps no items. */
function fieldsOf({ name, items: links, kind, entityType, colFilters: filters, viewId }: ListToSave): List | object {
  const named = name?.trim() ? { name: name.trim() } : {};
  if (kind === 'rules') return { ...named, kind, entityType, colFilters: filters ?? {}, viewId };
  return { ...named, ...(links && { listItems: links, items: undefined }) };
}
