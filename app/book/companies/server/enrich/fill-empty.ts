import type { App } from '#core/server/app.ts';
import { _fmtApply } from '#book/records/shared/card-field.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { COMPANY_CORE_FIELDS } from '../../shared/core-fields.ts';
import type { Filled } from '../../shared/enrich.ts';

function isEmpty(value: unknown): boolean {
  return String(value ?? '').trim() === '';
}

/** Writes what a company lacks, and never over what it has. Gives the values as they are stored; null when the company is gone. */
export async function fillEmpty({ store }: App, companyId: string, found: Filled): Promise<Filled | null> {
  const company = store.get('company', companyId);
  if (!company) return null;
  const missing = Object.entries(found).filter(([field, value]) => !isEmpty(value) && isEmpty(company[field as keyof typeof company]));
  if (!missing.length) return {};
  const saved = await store.patch('company', companyId, Object.fromEntries(missing), { actor: 'system', reason: 'enriched' });
  return saved && Object.fromEntries(missing.map(([field]) => [field, saved[field as keyof typeof saved] as string | number]));
}

/** Each value as the company's card shows it, for the note on what was filled in. */
export function filledLine(field: string, value: string | number): string {
  const format = COMPANY_CORE_FIELDS.find(({ key }) => key === field)?.format;
  return `${labelOf(field)}: ${_fmtApply(format, value)}`;
}
