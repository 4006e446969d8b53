/** A pasted table of people or companies: its import, and what is done with its accounts then. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { newId, type Table, tableName } from '#core/shared/records.ts';
import { aiTools } from '#ai/tools/server/door.ts';
import { importLog, listAccounts, recordImports, type Row } from '#book/imports/server/door.ts';
import { listRow } from '#book/imports/shared/list-shape.ts';
import { lists } from '#book/lists/server/door.ts';
import { columns } from '#book/records/server/door.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import {
  actOnList,
  importCapturedList,
  type ListActed,
  type ListActions,
  type ListImport,
  type ListImported,
} from '../../shared/selection.ts';
import { tableIn } from '../extract/extract.ts';

async function importList(app: App, { text, source, onlyKnown, createCompanies }: ListImport): Promise<ListImported | Reply> {
  const table = tableIn(text);
  if (!table) return refuse(400, 'This text is no table of people or companies.');
  const { coFor, counts } = await app.use(listAccounts).forRows({ source: source.trim(), mayCreate: createCompanies && !onlyKnown });
  const people: Row[] = [];
  let leftOut = 0;
  for (const cells of table.rows) {
    await pause();
    const row = listRow(table.map, cells);
    const company = await coFor(row);
    if (!table.people || !(row['email'] || row['name'] || row['lastName'])) continue;
    if (!company && onlyKnown) leftOut += 1;
    else people.push({ ...named(row), ...(company && { companyId: company.id, company: displayName('company', company) }) });
  }
  const taken = people.length
    ? await app.use(recordImports).take({ type: 'contact', matchKey: 'email', rows: people, onFile: 'fill' })
    : undefined;
  const created = taken?.summary.created ?? 0;
  if (taken) {
    const { summary, items } = taken;
    const about = { source: source.trim(), label: source.trim() || 'Pasted list', entityType: 'contact' };
    await app.use(importLog)._recordImportLog({ kind: 'upload', ...about, summary, items });
  }
  return {
    matchedIds: [...counts.matchedIds],
    companyIds: [...counts.companyIds],
    people: created,
    known: people.length - created,
    leftOut,
  };
}

function named({ name = '', companyUrl: _url, ...row }: Row): Row {
  const words = name.trim().split(/\s+/);
  if (row['firstName'] || row['lastName'] || !name) return row;
  return { ...row, firstName: words.slice(0, -1).join(' ') || words[0]!, lastName: words.length > 1 ? words.at(-1)! : '' };
}

async function putOnList(
  app: App,
  ids: readonly string[],
  listId: string,
  name: string,
): Promise<Pick<ListActed, 'linked' | 'listCreated' | 'listId'> | Reply> {
  const { _listTypes, _listsEntityType } = app.use(lists);
  const isThere = listId && _listTypes().some((type: Table) => app.store.get(type, listId));
  if (listId && !isThere) return refuse(404, 'This list was deleted.');
  const made = listId
    ? undefined
    : await app.store.put(tableName(_listsEntityType() || 'list'), { id: newId('List-'), name: name.trim() || 'Imported list' });
  const id = made?.id ?? listId;
  for (const company of ids) await app.store.link(id, company);
  return { linked: ids.length, listCreated: Boolean(made), listId: id };
}

async function act(app: App, { companyIds, listId, listName, field, value = '', report }: ListActions): Promise<ListActed | Reply> {
  const ids = [...new Set(companyIds)].filter((id) => app.store.get('company', id));
  if (!ids.length) return refuse(400, 'None of these accounts is on file any more.');
  // What can't be done is said before anything is.
  if (field && !app.use(columns).getEntityAvailableFields('company').includes(field)) return refuse(400, 'Accounts have no such field.');
  const acted: ListActed = { ids: ids.length };
  if (listId || listName !== undefined) {
    const put = await putOnList(app, ids, listId ?? '', listName ?? '');
    if (put instanceof Reply) return put;
    Object.assign(acted, put);
  }
  if (field) {
    for (const id of ids) {
      await pause();
      await app.store.patch('company', id, { [field]: value });
    }
    Object.assign(acted, { field, fieldSet: ids.length });
  }
  if (report) {
    const filters = [{ field: 'id', op: 'in', value: ids.join(',') }];
    const title = report.title.trim() || 'Accounts from a pasted list';
    const { actions, result } = await app.use(aiTools).executeAiTool('custom_report', { entity_type: 'company', title, filters });
    acted.report = { actions: actions as NonNullable<ListActed['report']>['actions'], result };
  }
  return acted;
}

const text = z.string();
export const answerLists: Answered[] = [
  answer(importCapturedList, { text, source: text, onlyKnown: z.boolean(), createCompanies: z.boolean() }, async (sent, app) => {
    const done = await importList(app, sent);
    return done instanceof Reply ? done : { ok: true, ...done };
  }),
  answer(
    actOnList,
    {
      companyIds: z.array(text),
      listId: text.optional(),
      listName: text.optional(),
      field: text.optional(),
      value: text.optional(),
      report: z.object({ title: text }).optional(),
    },
    async (sent, app) => {
      const done = await act(app, sent);
      return done instanceof Reply ? done : { ok: true, ...done };
    },
  ),
];
