import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import type { Table } from '#core/shared/records.ts';
import { isJoined, type Joined } from '#book/companies/shared/joined.ts';
import { customTypes } from '#book/records/server/door.ts';
import { text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { isCompanyLink } from '../../shared/column-names.ts';
import type { Row } from '../door.ts';

/** The one company at each value of a column that the imports kept. */
async function companiesBy({ store }: App, column: string): Promise<ReadonlyMap<string, string | undefined>> {
  const found = new Map<string, string | undefined>();
  await eachInSteps(await store.findLiteSoon('company', [column]), (company) => {
    const value = text(company[column]);
    if (value) found.set(value, found.has(value) ? undefined : company.id);
  });
  return found;
}

export const linksIn = (rows: readonly Row[]): string[] => [...new Set(rows.flatMap((row) => Object.keys(row)))].filter(isCompanyLink);

/** The field in which records of a type name their company. */
function companyField(app: App, type: Table): string | undefined {
  const { fieldTypes = {} } = app.use(customTypes).all().get(type) ?? {};
  return isJoined(type) ? 'company' : Object.keys(fieldTypes).find((field) => fieldTypes[field] === 'ref:company');
}

/** Rows that say by an id alone whose they are get the company's name, by which they are known when they come again. */
export async function withLinkedCompany(app: App, type: Table, rows: readonly Row[]): Promise<readonly Row[]> {
  const field = companyField(app, type);
  if (!field) return rows;
  let named = rows;
  for (const column of linksIn(rows)) {
    const companies = await companiesBy(app, column);
    const nameAt = (value = ''): string => displayName('company', { ...app.store.get('company', companies.get(value) ?? '') });
    named = named.map((row) => (row[field] || !companies.get(row[column] ?? '') ? row : { ...row, [field]: nameAt(row[column]) }));
  }
  return named;
}

/**
 * Exports of other systems link their sheets by an id: an "Account-ID" stands on the accounts and on their people and deals.
 * It places those whose company the name doesn't tell; all of them, or some.
 */
export async function joinById(app: App, columns: readonly string[], type: Joined, ids?: readonly string[]): Promise<void> {
  const { store } = app;
  for (const column of columns) {
    const companies = await companiesBy(app, column);
    if (!companies.size) continue;
    const fields = [column, 'companyId', 'partnerId'];
    for (const row of ids ? store.findLiteIds(type, fields, ids) : await store.findLiteSoon(type, fields)) {
      const companyId = !row['companyId'] && !row['partnerId'] && companies.get(text(row[column]));
      if (companyId)
        await store.patch(type, row.id, { companyId, company: displayName('company', { ...store.get('company', companyId) }) });
      const due = pause();
      if (due) await due;
    }
  }
}
