import type { Store } from '#core/server/store.ts';
import { isTableName } from '#core/shared/records.ts';
import type { Company } from '#book/companies/shared/company.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { readRef } from '#book/records/shared/ref-routes.ts';

/** The account that a record names by its id. One that was picked stands there by name, with the reference beside it. */
export function accountIdOf(record: object): string {
  const picked = ['clientRef', 'clientIdRef', 'companyRef'].map((field) => readRef(firstText(record, field))).find((ref) => ref);
  return picked?.[1] ?? firstText(record, 'companyId', 'clientId');
}

/** The account that the record of a zone is, or belongs to. */
export function accountOf(
  { store }: { store: Pick<Store, 'get'> },
  { entityType, entityId = '' }: { entityType?: string | undefined; entityId?: string | undefined },
): Company | null {
  const type = entityType || 'company';
  if (type === 'company') return store.get(type, entityId);
  const record = isTableName(type) ? store.get(type, entityId) : null;
  return record && store.get('company', accountIdOf(record));
}
