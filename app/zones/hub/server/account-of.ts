import type { Store } from '#core/server/store.ts';
import { isTableName } from '#core/shared/records.ts';
import type { Company } from '#book/companies/shared/company.ts';
import { firstText } from '#book/records/shared/first-text.ts';

/** The account that the record of a zone is, or belongs to. */
export function accountOf(
  { store }: { store: Pick<Store, 'get'> },
  { entityType, entityId = '' }: { entityType?: string | undefined; entityId?: string | undefined },
): Company | null {
  const type = entityType || 'company';
  if (type === 'company') return store.get(type, entityId);
  const record = isTableName(type) ? store.get(type, entityId) : null;
  return record && store.get('company', firstText(record, 'companyId', 'clientId'));
}
