import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { _coNameCanon } from '../shared/company-name.ts';
import type { Joined } from '../shared/joined.ts';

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
  const wanted = new Set(alone.map(([, name]) => name));
  const accounts = new Map<string, string>();
  await eachInSteps(await store.findLiteSoon('company', ['companyName']), ({ id, companyName }) => {
    const name = _coNameCanon(String(companyName ?? ''));
    if (wanted.has(name)) accounts.set(name, accounts.has(name) ? '' : id);
  });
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
