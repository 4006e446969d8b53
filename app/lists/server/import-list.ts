import { z } from 'zod';
import { _coNameCanon } from '#companies/shared/company-name.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { domOf } from '#core/shared/domain.ts';
import { newId, tableName, type AnyRecord } from '#core/shared/records.ts';
import { importLog } from '#integrations/server/door.ts';
import type { ImportEntry } from '#integrations/shared/import-log.ts';
import { isProtected } from '#records/shared/columns.ts';
import { firstText, type Fields } from '#records/shared/first-text.ts';
import { importList, type ListImport } from '../shared/rule-routes.ts';
import { lists } from './door.ts';

type Item = ListImport['items'][number];

/** Finds the company that an account from elsewhere is: by its site, else by its name without the legal form. */
async function companyFinder({ store }: App): Promise<{ find(account: Fields): string | undefined; add(id: string, account: Fields): void }> {
  const bySite = new Map<string, string>();
  const byName = new Map<string, string>();
  const keysOf = (account: Fields): [site: string, name: string] => [
    domOf(firstText(account, 'companyUrl', 'url')),
    _coNameCanon(firstText(account, 'companyName', 'name')),
  ];
  const add = (id: string, account: Fields): void => {
    const [site, name] = keysOf(account);
    if (site && !bySite.has(site)) bySite.set(site, id);
    if (name && !byName.has(name)) byName.set(name, id);
  };
  const fields = ['companyName', 'name', 'companyUrl', 'url'] as const;
  await store.findLiteWarm('company', fields);
  for (const company of store.findLite('company', fields)) add(company.id, company);
  return {
    add,
    find(account) {
      const [site, name] = keysOf(account);
      return (site && bySite.get(site)) || (name && byName.get(name)) || undefined;
    },
  };
}

export const answerImportList: Answered = answer(
  importList,
  { bundle: z.object({ name: z.string().default(''), accounts: z.array(z.record(z.string(), z.unknown())) }) },
  async ({ bundle: { name, accounts } }, app) => {
    const { store, use } = app;
    const companies = await companyFinder(app);
    const type = tableName(use(lists)._listsEntityType() || 'list');
    const list = await store.put(type, { id: newId('List-'), name: name.trim() || 'Imported list', source: 'list-import' });
    const items: Item[] = [];
    for (const account of accounts) {
      const item = await takeIn(app, account, companies.find(account));
      if (item.id) await store.link(list.id, item.id);
      if (item.id && item.outcome === 'created') companies.add(item.id, account);
      items.push(item);
    }
    const count = (outcome: Item['outcome']): number => items.filter((item) => item.outcome === outcome).length;
    const counts = { created: count('created'), matched: count('matched'), failed: count('failed') };
    await use(importLog)._recordImportLog(historyOf(name.trim() || 'Imported list', counts, items));
    return { ok: true, listId: list.id, ...counts, items };
  },
);

function historyOf(label: string, { created, matched, failed }: Pick<ListImport, 'created' | 'matched' | 'failed'>, items: readonly Item[]): ImportEntry {
  return {
    kind: 'list',
    label,
    entityType: 'company',
    summary: { created, duplicate: matched, failed, total: items.length },
    items: items.map(({ outcome, id, name, error }) => {
      const about = { name, entityType: 'company', ...(error && { error }) };
      return outcome === 'matched' ? { ...about, outcome: 'duplicate', ...(id && { matchedId: id }) } : { ...about, outcome, ...(id && { id }) };
    }),
  };
}

/** A company that is on file stays as it is. */
async function takeIn({ store }: App, account: Fields, known: string | undefined): Promise<Item> {
  const name = firstText(account, 'companyName', 'name') || domOf(firstText(account, 'companyUrl', 'url'));
  if (known) return { name, outcome: 'matched', id: known };
  if (!name) return { name: '(no name)', outcome: 'failed', error: 'It has neither a name nor a website.' };
  const fields = Object.fromEntries(Object.entries(account).filter(([field]) => !isProtected(field)));
  const company: AnyRecord = { ...fields, id: newId('Comp-'), companyName: name, source: firstText(account, 'source') || 'list-import' };
  return store.put(tableName('company'), company).then(
    ({ id }): Item => ({ name, outcome: 'created', id }),
    (error: Error): Item => ({ name, outcome: 'failed', error: error.message }),
  );
}
