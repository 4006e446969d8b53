/** A pasted table of people or companies: its import, and what is done with its accounts then. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { newId, type Table, tableName } from '#core/shared/records.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { aiTools } from '#ai/tools/server/door.ts';
import { importLog, listAccounts, recordImports, type Row } from '#book/imports/server/door.ts';
import { _accKeyFor } from '#book/imports/shared/column-names.ts';
import { type ImportItem, summaryOf } from '#book/imports/shared/import-log.ts';
import type { ListShape } from '#book/imports/shared/list-shape.ts';
import { peopleRows } from '#book/imports/shared/people-rows.ts';
import { rowReader } from '#book/imports/shared/read-rows.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { lists } from '#book/lists/server/door.ts';
import { columns, type FieldFormats, fieldFormats } from '#book/records/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import {
  actOnList,
  importCapturedList,
  type ListActed,
  type ListActions,
  type ListImport,
  type ListImported,
} from '../../shared/selection.ts';
import { tableIn } from '../extract/tables.ts';

/** What each row says of its company, with amounts as they are stored. Of people, the phone and the address are their own. */
function factsIn({ use }: App, { headers, people, rows }: ListShape, shaped: readonly Row[]): (at: number) => Row {
  const keys = headers.map((header) => _accKeyFor(header));
  const said = shaped.map(({ company = '', companyUrl = '', city = '', state = '' }, at): Row => {
    const cells = keys.flatMap(({ key, custom }, column) => (custom || key === 'companyUrl' ? [] : [[key, rows[at]![column]?.trim()]]));
    const facts = people ? { companyCity: city, companyState: state } : Object.fromEntries(cells);
    const filled = Object.entries({ ...facts, companyName: company || companyUrl }).filter(([, value]) => value);
    return Object.fromEntries(filled) as Row;
  });
  const kindOf = (field: string): ReturnType<FieldFormats['valueKind']> => use(fieldFormats).valueKind('company', field);
  const read = rowReader(said, { type: 'company', matchKey: 'companyName', kindOf });
  return (at) => read(said[at]!).row ?? {};
}

function itemsOf({ store }: App, ids: Iterable<string>, outcome: 'created' | 'duplicate'): ImportItem[] {
  return Array.from(ids, (id) => {
    const name = displayName('company', store.get('company', id) ?? {});
    return { entityType: 'company', outcome, name, ...(outcome === 'created' ? { id } : { matchedId: id, matchedName: name }) };
  });
}

async function importList(app: App, { text, source, onlyKnown, createCompanies }: ListImport): Promise<ListImported | Reply> {
  const table = tableIn(text);
  if (!table) return refuse(400, 'This text is no table of people or companies.');
  const { coFor, counts } = await app
    .use(listAccounts)
    .forRows({ source: source.trim(), mayCreate: createCompanies && !onlyKnown, takesPartners: true, placesByMail: true });
  const people: Row[] = [];
  const partners = new Set<string>();
  let leftOut = 0;
  const shaped = peopleRows(table);
  const factsOf = factsIn(app, table, shaped);
  for (const [at, row] of shaped.entries()) {
    await pause();
    const company = await coFor(row);
    if (company && counts.companyIds.has(company.id)) {
      const lacking = Object.entries(factsOf(at)).filter(([field]) => !firstText(company, field));
      if (lacking.length) await app.store.patch('company', company.id, Object.fromEntries(lacking));
    }
    if (company && app.store.get('partner', company.id)) partners.add(company.id);
    if (!table.people || !(row['email'] || row['name'] || row['firstName'] || row['lastName'])) continue;
    if (!company && onlyKnown) leftOut += 1;
    else people.push({ ...personOf(row), ...(company && { companyId: company.id, company: displayName('company', company) }) });
  }
  const label = source.trim() || 'Pasted list';
  const taken = people.length
    ? await app.use(recordImports).take({ type: 'contact', matchKey: 'email', rows: people, onFile: 'fill', source: label })
    : undefined;
  // The history keeps the first ones.
  const items = [
    ...itemsOf(app, counts.companyIds, 'created'),
    ...(table.people ? [] : itemsOf(app, counts.matchedIds, 'duplicate')),
    ...(taken?.items ?? []),
  ].toSorted((a, b) => Number(b.outcome === 'failed') - Number(a.outcome === 'failed'));
  const about = { source: source.trim(), label, entityType: table.people ? 'contact' : 'company' };
  await app.use(importLog)._recordImportLog({ kind: 'upload', ...about, summary: summaryOf(items), items });
  const { created = 0, failed = 0 } = taken?.summary ?? {};
  return {
    matchedIds: [...counts.matchedIds],
    companyIds: [...counts.companyIds],
    people: created,
    known: people.length - created - failed + (table.people ? 0 : partners.size),
    failed,
    leftOut,
  };
}

function personOf({ name = '', companyUrl: _url, companyIndustry: _industry, city: _city, state: _state, ...row }: Row): Row {
  const { first, last } = row['firstName'] || row['lastName'] ? { first: row['firstName'], last: row['lastName'] } : splitName(name);
  const person = { ...row, firstName: first ?? '', lastName: last ?? '' };
  return onlyFilled(person);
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
  const change = field ? app.use(fieldFormats).readTyped('company', { [field]: value }) : {};
  if (typeof change === 'string') return refuse(400, change);
  const acted: ListActed = { ids: ids.length };
  if (listId || listName !== undefined) {
    const put = await putOnList(app, ids, listId ?? '', listName ?? '');
    if (put instanceof Reply) return put;
    Object.assign(acted, put);
  }
  if (field) {
    for (const id of ids) {
      await pause();
      await app.store.patch('company', id, change);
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
