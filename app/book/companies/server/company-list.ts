import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { listOf, listReply } from '#core/server/list-reply.ts';
import type { Store } from '#core/server/store.ts';
import { domOf } from '#core/shared/domain.ts';
import { companyList, type CompanyRow } from '../shared/company-list.ts';

const fields = ['companyName', 'name', 'companyUrl', 'url', 'space'] as const;

/** A company without a side of its own belongs to work. */
function* rowsOf(store: Store, mode: string | undefined): Iterable<CompanyRow> {
  const other = mode === 'life' ? 'work' : mode === 'work' ? 'life' : undefined;
  for (const { id, companyName, name, companyUrl, url, space } of store.findLite('company', fields)) {
    if (other && (space || 'work') === other) continue;
    const site = String(companyUrl || url || '');
    yield { id, name: String(companyName || name || ''), domain: domOf(site), url: site };
  }
}

export const answerCompanyList: Answered = answer(companyList, { mode: z.string().optional() }, async ({ mode }, { store }, asked) => {
  await store.findLiteWarm('company', fields);
  return listReply(asked, 'companies', `${store.tableVersion('company')}.${mode}`, () => listOf(rowsOf(store, mode)));
});
