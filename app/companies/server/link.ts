import type { App } from '#core/server/app.ts';
import type { Refused } from '#core/shared/route.ts';
import type { CompanyLink } from '../shared/link.ts';
import { companies } from './door.ts';

/** Puts one company above another; never one above itself, by whatever number of levels. */
export async function linkCompanies({ store, use }: App, { action, companyId, otherId }: CompanyLink): Promise<{ ok: true } | Refused> {
  const { _hierFind, isDescendant } = use(companies);
  const [childId, parentId] = action === 'setParent' ? [companyId, otherId] : [otherId, companyId];
  const child = _hierFind(childId);
  const parent = _hierFind(parentId);
  if (!child || !parent) return { ok: false, error: 'That company is not on file.' };
  if (isDescendant(parent.id, child.id)) return { ok: false, error: 'A company can’t stand above itself.' };
  await store.patch('company', child.id, { parentCompanyId: parent.id });
  return { ok: true };
}
