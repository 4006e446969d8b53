import type { App } from '#core/server/app.ts';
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
