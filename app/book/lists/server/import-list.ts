import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { domOf } from '#core/shared/domain.ts';
import { newId, tableName } from '#core/shared/records.ts';
import { importLog } from '#book/imports/server/door.ts';
import type { ImportEntry } from '#book/imports/shared/import-log.ts';
import { isProtected } from '#book/records/shared/columns.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { importList, type ListImport } from '../shared/rule-routes.ts';
import { companiesOnFile, type CompaniesOnFile } from './companies-on-file.ts';
import { lists } from './door.ts';

type Item = ListImport['items'][number];

export const answerImportList: Answered = answer(
  importList,
  { bundle: z.object({ name: z.string().default(''), accounts: z.array(z.record(z.string(), z.unknown())) }) },
  async ({ bundle: { name, accounts } }, app) => {
    const { store, use } = app;
    const companies = await companiesOnFile(app);
    const type = tableName(use(lists)._listsEntityType() || 'list');
    const list = await store.put(type, { id: newId('List-'), name: name.trim() || 'Imported list', source: 'list-import' });
    const items: Item[] = [];
    for (const account of accounts) {
      await pause();
      const item = await takeIn(companies, account);
      if (item.id) await store.link(list.id, item.id);
      items.push(item);
    }
    const count = (outcome: Item['outcome']): number => items.filter((item) => item.outcome === outcome).length;
    const counts = { created: count('created'), matched: count('matched'), failed: count('failed') };
    await use(importLog)._recordImportLog(historyOf(name.trim() || 'Imported list', counts, items));
    return { ok: true, listId: list.id, ...counts, items };
  },
);

function historyOf(
  label: string,
  { created, matched, failed }: Pick<ListImport, 'created' | 'matched' | 'failed'>,
  items: readonly Item[],
): ImportEntry {
  return {
    kind: 'list',
    label,
    entityType: 'company',
    summary: { created, duplicate: matched, failed, total: items.length },
    items: items.map(({ outcome, id, name, error }) => {
      const about = { name, entityType: 'company', ...(error && { error }) };
      return outcome === 'matched'
        ? { ...about, outcome: 'duplicate', ...(id && { matchedId: id }) }
        : { ...about, outcome, ...(id && { id }) };
    }),
  };
}

/** A company that is on file stays as it is. */
async function takeIn(companies: CompaniesOnFile, account: Fields): Promise<Item> {
  const name = firstText(account, 'companyName', 'name') || domOf(firstText(account, 'companyUrl', 'url'));
  const known = companies.find(account);
  if (known) return { name, outcome: 'matched', id: known };
  if (!name) return { name: '(no name)', outcome: 'failed', error: 'It has neither a name nor a website.' };
  const fields = Object.fromEntries(Object.entries(account).filter(([field]) => !isProtected(field)));
  return companies.create({ ...fields, companyName: name }).then(
    (id): Item => ({ name, outcome: 'created', id }),
    (error: Error): Item => ({ name, outcome: 'failed', error: error.message }),
  );
}
