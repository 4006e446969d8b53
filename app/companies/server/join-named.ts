import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';
import { _coNameCanon } from '../shared/company-name.ts';
import type { Joined } from '../shared/joined.ts';

/** The accounts that alone go by one of these names. */
async function accountsNamed(store: Store, wanted: ReadonlySet<string>): Promise<ReadonlyMap<string, string>> {
  const accounts = new Map<string, string>();
  await eachInSteps(await store.findLiteSoon('company', ['companyName']), ({ id, companyName }) => {
    const name = _coNameCanon(String(companyName ?? ''));
    if (wanted.has(name)) accounts.set(name, accounts.has(name) ? '' : id);
  });
  return accounts;
}

/**
 * Joins people or deals to the account that they name and have no link to: all of them, or some. Where two accounts go
 * by one name nobody can tell, and they stay as they are. Gives the number of those that were joined.
 */
export async function joinNamed({ store }: App, type: Joined, ids?: readonly string[]): Promise<number> {
  const fields = ['company', 'companyId', 'partnerId'] as const;
  const found = ids ? store.findLiteIds(type, fields, ids) : await store.findLiteSoon(type, fields);
  const alone: [id: string, name: string][] = [];
  await eachInSteps(found, ({ id, company, companyId, partnerId }) => {
    const name = companyId || partnerId ? '' : _coNameCanon(String(company ?? ''));
    if (name) alone.push([id, name]);
  });
  if (!alone.length) return 0;
  const accounts = await accountsNamed(store, new Set(alone.map(([, name]) => name)));
  let joined = 0;
  for (const [id, name] of alone) {
    const companyId = accounts.get(name);
    if (!companyId) continue;
    const due = pause();
    if (due) await due;
    if (store.get(type, id)?.companyId) continue;
    await store.patch(type, id, { companyId });
    joined += 1;
  }
  return joined;
}

/**
 * Moves people or deals whose company was typed anew to the account of that name. Where there is none they stay, and an
 * emptied name takes them off their account.
 */
export async function moveToNamed({ store }: App, type: Joined, ids: readonly string[]): Promise<void> {
  const typed = store.findLiteIds(type, ['company', 'partnerId'], ids).filter(({ partnerId }) => !partnerId);
  const named = typed.map(({ id, company }) => ({ id, name: _coNameCanon(String(company ?? '')), isEmpty: !String(company ?? '').trim() }));
  const accounts = await accountsNamed(store, new Set(named.flatMap(({ name }) => name || [])));
  for (const { id, name, isEmpty } of named) {
    const companyId = isEmpty ? '' : accounts.get(name);
    const before = store.get(type, id)?.companyId ?? '';
    if (before !== companyId && (companyId || isEmpty)) await store.patch(type, id, { companyId });
    const due = pause();
    if (due) await due;
  }
}
