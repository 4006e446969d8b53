import { _coNameCanon } from '#companies/shared/company-name.ts';
import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';

/**
 * Joins people to the account that they name and have no link to: all of them, or some. Where two accounts go by one
 * name nobody can tell, and they stay as they are. Gives the number of those who were joined.
 */
export async function joinNamed({ store }: App, ids?: readonly string[]): Promise<number> {
  const fields = ['company', 'companyId', 'partnerId'] as const;
  const found = ids ? store.findLiteIds('contact', fields, ids) : await store.findLiteSoon('contact', fields);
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
    if (store.get('contact', id)?.companyId) continue;
    await store.patch('contact', id, { companyId });
    joined += 1;
  }
  return joined;
}
