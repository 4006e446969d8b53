import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { people } from '#book/contacts/server/door.ts';
import { joined, type Joined } from '../shared/joined.ts';
import { accountWith, offPartner } from './account.ts';
import { companies } from './door.ts';
import { olderIds } from './hierarchy.ts';
import { partnerIndex } from './partner-index.ts';

/** Whether the company that the record names is the partner that it belongs to. A deal that a partner brings has a customer beside. */
function namesPartner(store: App['store'], type: Joined, partnerId: unknown, name: string): boolean {
  return Boolean(partnerId) && (type === 'contact' || accountWith(store, String(partnerId))?.name === name);
}

/**
 * Finds the one account that goes by a name: a company, or a partner where no company does. Of two companies with one
 * name, it is the one whose website an address belongs to.
 */
async function makeAccountNamed({ store, use }: App): Promise<(name: string, address?: unknown) => string | undefined> {
  const known = await use(companies).index();
  const partners = await partnerIndex(store);
  const atAddress = (name: string, address: unknown): string | undefined => {
    const there = known.allAt(String(address ?? '').split('@')[1] ?? '');
    return known.allNamed(name).find((id) => there.includes(id));
  };
  return (name, address) => (known.named(name) ? (known.onlyNamed(name) ?? atAddress(name, address)) : partners.named(name));
}

/** Tells of any id whether it is an account's, for a pass over many records. */
async function accountIds({ store }: App): Promise<(id: string) => boolean> {
  const known = new LargeMap<true>();
  await eachInSteps(await store.findLiteSoon('company', olderIds), ({ id, companyId, cardId }) => {
    for (const one of [id, companyId, cardId]) if (one) known.set(String(one), true);
  });
  await eachInSteps(await store.findLiteSoon('partner', []), ({ id }) => known.set(id, true));
  return (id) => known.has(id);
}

/**
 * Joins people or deals to the account that they name and have no link to, or one to an account that was deleted: all of
 * them, or some. Where two accounts go by one name and no address tells which, they stay as they are. Gives the number of those
 * that were joined.
 */
export async function joinNamed(app: App, type: Joined, ids?: readonly string[]): Promise<number> {
  const { store, use } = app;
  const fields = ['company', 'companyId', 'partnerId', 'email', 'contactEmail'] as const;
  const found = ids ? store.findLiteIds(type, fields, ids) : await store.findLiteSoon(type, fields);
  const isOnFile = ids ? (id: string) => Boolean(use(companies)._hierFind(id) ?? store.get('partner', id)) : await accountIds(app);
  const alone: [id: string, name: string, former: unknown, address: unknown][] = [];
  await eachInSteps(found, ({ id, company, companyId, partnerId, email, contactEmail }) => {
    const name = companyId && isOnFile(String(companyId)) ? '' : String(company ?? '').trim();
    if (name && !namesPartner(store, type, partnerId, name)) alone.push([id, name, companyId, email || contactEmail]);
  });
  if (!alone.length) return 0;
  const accountNamed = await makeAccountNamed(app);
  let joined = 0;
  for (const [id, name, former, address] of alone) {
    const due = pause();
    if (due) await due;
    const companyId = accountNamed(name, address);
    const now = store.get(type, id);
    if (!companyId || (now?.companyId && now.companyId !== former) || now?.partnerId === companyId) continue;
    await store.patch(type, id, { companyId });
    joined += 1;
  }
  return joined;
}

/** Joins all people and deals that go by one of these names of accounts. */
export async function joinNaming(app: App, names: readonly string[]): Promise<void> {
  for (const type of joined) {
    const found = await app.store.findAny(type, { company: [...new Set(names)].filter(Boolean) });
    const ids = found.map(({ id }) => id);
    if (ids.length) await joinNamed(app, type, ids);
  }
}

/**
 * Moves people or deals whose company was typed anew to the account of that name. Where there is none they stay, and an
 * emptied name takes them off their account.
 */
export async function moveToNamed(app: App, type: Joined, ids: readonly string[]): Promise<void> {
  const { store, use } = app;
  const accountNamed = await makeAccountNamed(app);
  for (const { id, company } of store.findLiteIds(type, ['company'], ids)) {
    const name = String(company ?? '').trim();
    const { companyId: at = '', partnerId = '' } = store.get(type, id) ?? {};
    const companyId = accountWith(store, partnerId)?.name === name ? undefined : name && accountNamed(name);
    // Who leaves a partner for a company works there now; a deal keeps the partner that brought it.
    const before = type === 'contact' ? at || partnerId : at;
    if (companyId !== undefined && before !== companyId) {
      await store.patch(type, id, { companyId, ...(type === 'contact' && partnerId && offPartner) });
      if (type === 'contact') await use(people).follow(id, before, companyId);
    }
    const due = pause();
    if (due) await due;
  }
}

/** The people of accounts that were deleted stand among the contacts again, with the account that they name where there is one. */
export async function releasePeople(app: App, accountIds: readonly string[]): Promise<void> {
  const { store } = app;
  const gone = new Set(accountIds.filter((id) => !accountWith(store, id)));
  const people = await store.findAny('contact', { companyId: [...gone], partnerId: [...gone] });
  for (const { id, companyId = '', partnerId = '' } of people) {
    const off = { ...(gone.has(companyId) && { companyId: undefined }), ...(gone.has(partnerId) && offPartner) };
    await store.patch('contact', id, off, { actor: 'system', reason: 'its account was deleted' });
    await pause();
  }
  await joinNamed(
    app,
    'contact',
    people.map(({ id }) => id),
  );
}

/** Sees to the people of an account that was deleted, a moment later. */
export const accountGone: Service<(id: string) => void> = service('accounts that are gone');

export function makeAccountGone(app: App): (id: string) => void {
  const name = 'the people of deleted accounts';
  const gone: string[] = [];
  // Who deletes thousands would have all names of the book compared anew for each of them.
  const gather = (id: string): void => {
    if (gone.push(id) === 1) app.after(name, 5000, () => releasePeople(app, gone.splice(0)));
  };
  return (id) => app.after(name, 5000, () => gather(id));
}
