import { z } from 'zod';
import { _coNameCanon, firmNamed } from '#book/companies/shared/company-name.ts';
import { companyFields } from '#book/companies/shared/company.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { isTableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { fieldsOf, labelOf, SUPERSEDED } from '#book/records/shared/columns.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { csvMarks, toCsv, type Sheet } from '#book/records/shared/sheet-files.ts';
import { workbookFile, type AnyFound } from '#book/records/server/door.ts';
import { exportList, type ListBundle } from '../shared/rule-routes.ts';
import { findList, noSuchList, type StoredList } from './answer-lists.ts';
import { linkedTo } from './answer-members.ts';
import { matchesOf } from './answer-rules.ts';
import { filteredIds } from './members.ts';

type Account = ListBundle['accounts'][number];

/** What leaves the app of an account: nothing that only means something here. */
const shared = companyFields.filter(
  (field) => !fieldsOf(SUPERSEDED, 'company')?.includes(field) && field !== 'createdAt' && field !== 'updatedAt',
);

function found({ store }: App, type: string, ids: readonly string[]): AnyFound[] {
  return isTableName(type) ? store.findLeanIds(type, ids).map((record) => ({ type, record: record as AnyRecord })) : [];
}

/** What stands on a list; while nothing was put there yet, what its rules match. */
async function recordsOn(app: App, { record }: StoredList): Promise<AnyFound[]> {
  const records = [...linkedTo(app, record.id), ...found(app, record.entityType?.trim() ?? '', await filteredIds(app, record))];
  const matches = records.length ? null : await matchesOf(app, record.rules);
  return matches ? found(app, matches.type, matches.ids) : records;
}

/** The accounts on a list: its companies and partners, those of its people and deals, be it by their name alone, and the pasted sites. */
async function accountsOn(app: App, list: StoredList): Promise<Account[]> {
  const { record } = list;
  const on = await recordsOn(app, list);
  const ids = [...new Set(on.map(({ type, record: one }) => (isAccount(type) ? one.id : firstText(one, 'companyId'))))].filter(Boolean);
  const partners = app.store.findLeanIds('partner', ids).map((one) => ({ ...one, companyName: displayName('partner', one) }));
  const accounts = ([...app.store.findLeanIds('company', ids), ...partners] as AnyRecord[]).map((account) =>
    Object.fromEntries(shared.flatMap((field) => (account[field] ? [[field, account[field]]] : []))),
  );
  const pasted = [record.listItems, record.items].find(Array.isArray) ?? [];
  const unfiled = on.flatMap(({ type, record: one }) =>
    isAccount(type) || firstText(one, 'companyId') ? [] : firmNamed(firstText(one, 'company')),
  );
  const known = new Set(['', ...accounts.map(({ companyName }) => _coNameCanon(String(companyName ?? '')))]);
  for (const companyName of unfiled) {
    const name = _coNameCanon(companyName);
    if (!known.has(name)) accounts.push({ companyName });
    known.add(name);
  }
  return [...accounts, ...pasted.map(({ name, url }) => ({ companyName: name, companyUrl: url }))];
}

function sheetOf(name: string, accounts: readonly Account[]): Sheet {
  const fields = shared.filter((field) => accounts.some((account) => account[field]));
  return { name, headings: fields.map(labelOf), rows: accounts.map((account) => fields.map((field) => account[field] ?? '')) };
}

const mimes = { xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', csv: 'text/csv' } as const;

export const answerExportList: Answered = answer(
  exportList,
  {
    listId: z.string(),
    listType: z.string() as unknown as z.ZodType<TableName>,
    format: z.enum(['xlsx', 'csv']).optional(),
    mark: z.enum(csvMarks).optional(),
  },
  async ({ listId, format, mark }, app) => {
    const list = findList(app, listId);
    if (!list) return noSuchList();
    const name = firstText(list.record, 'name') || 'List';
    const accounts = await accountsOn(app, list);
    if (!format) return { ok: true, bundle: { name, accounts } };
    const sheet = sheetOf(name, accounts);
    const bytes = format === 'csv' ? Buffer.from(toCsv(sheet, mark)) : await workbookFile(sheet);
    const filename = `${name.replace(/[^\p{L}\p{M}\p{N}_ -]/gu, '').trim() || 'list'}.${format}`;
    return { ok: true, dataB64: bytes.toString('base64'), count: accounts.length, mime: mimes[format], filename };
  },
);
