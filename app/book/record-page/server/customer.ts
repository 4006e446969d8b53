import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import type { Store } from '#core/server/store.ts';
import { type AnyRecord, tableName } from '#core/shared/records.ts';
import type { Company } from '#book/companies/shared/company.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { customerStatus, overrideCustomer, statusOf } from '../shared/customer.ts';

const contracts = tableName('contract');

/** The contracts that name a company by its id or its name, or are linked to it. */
function contractsOf(store: Store, company: Company): AnyRecord[] {
  const linked = new Set(store.getLinked(company.id));
  const name = (company.name || company.companyName || '').trim().toLowerCase();
  const isIts = (row: Fields): boolean =>
    row['companyId'] === company.id || (name !== '' && firstText(row, 'account', 'company').toLowerCase() === name);
  const rows = store.findLite(contracts, ['companyId', 'account', 'company', 'status', 'endDate']);
  return rows.filter((row) => isIts(row) || linked.has(row.id));
}

export const answerCustomer: Answered[] = [
  answer(customerStatus, { companyId: z.string() }, ({ companyId }, { store, now }) => {
    const company = store.get('company', companyId);
    if (!company) return refuse(404, 'This company is not there any more.');
    return { ok: true, ...statusOf({ ...company }, contractsOf(store, company), localDay(new Date(now()))) };
  }),
  answer(overrideCustomer, { companyId: z.string(), override: z.enum(['on', 'off', '']) }, async ({ companyId, override }, { store }) => {
    const changed = await store.patch('company', companyId, { customerOverride: override });
    return changed ? { ok: true } : refuse(404, 'This company is not there any more.');
  }),
];
