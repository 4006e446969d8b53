import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { people } from '#book/contacts/server/door.ts';
import type { Joined } from '../shared/joined.ts';
import { companies } from './door.ts';

/**
 * Joins people or deals to the account that they name and have no link to: all of them, or some. Where two accounts go
 * by one name nobody can tell, and they stay as they are. Gives the number of those that were joined.
 */
export async function joinNamed({ store, use }: App, type: Joined, ids?: readonly string[]): Promise<number> {
  const fields = ['company', 'companyId', 'partnerId'] as const;
  const found = ids ? store.findLiteIds(type, fields, ids) : await store.findLiteSoon(type, fields);
  const alone: [id: string, name: string][] = [];
  await eachInSteps(found, ({ id, company, companyId, partnerId }) => {
    const name = companyId || partnerId ? '' : String(company ?? '').trim();
    if (name) alone.push([id, name]);
  });
  if (!alone.length) return 0;
  const accounts = await use(companies).index();
  let joined = 0;
  for (const [id, name] of alone) {
    const due = pause();
    if (due) await due;
    const companyId = accounts.onlyNamed(name);
    if (!companyId || store.get(type, id)?.companyId) continue;
    await store.patch(type, id, { companyId });
    joined += 1;
  }
  return joined;
}

/**
 * Moves people or deals whose company was typed anew to the account of that name. Where there is none they stay, and an
 * emptied name takes them off their account.
 */
export async function moveToNamed({ store, use }: App, type: Joined, ids: readonly string[]): Promise<void> {
  const typed = store.findLiteIds(type, ['company', 'partnerId'], ids).filter(({ partnerId }) => !partnerId);
  const accounts = await use(companies).index();
  for (const { id, company } of typed) {
    const name = String(company ?? '').trim();
    const companyId = name && accounts.onlyNamed(name);
    const before = store.get(type, id)?.companyId ?? '';
    if (before !== companyId && companyId !== undefined) {
      await store.patch(type, id, { companyId });
      if (type === 'contact') await use(people).follow(id, before, companyId);
    }
    const due = pause();
    if (due) await due;
  }
}
