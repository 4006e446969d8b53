import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import type { Write } from '#core/server/store.ts';
import { newId } from '#core/shared/records.ts';
import type { Refused, Route } from '#core/shared/route.ts';
import type { Company, OwnedProduct } from '#book/companies/shared/company.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { addOwnership, addProduct } from '../shared/deal-routes.ts';
import { productNames, renewedAmong } from '../shared/money.ts';
import type { Opportunity } from '../shared/opportunity.ts';
import { ownedIn } from '../shared/owned-products.ts';
import { isWon } from '../shared/stages.ts';
import { _oppProducts } from './pricing/deal-products.ts';

const text = z.string().default('');
const changes = z.object({
  companyId: z.string(),
  oppId: text,
  oppName: text,
  add: z.array(z.object({ productId: z.string(), name: z.string() })).default([]),
  cancel: text,
});
type Change = z.output<typeof changes>;
const change: Route<Change, { ok: true }> = { method: addOwnership.method, path: addOwnership.path };

/** What the account owns after the change, or why it can't be made. A product that it owns already is not added again. */
function ownedAfter(account: Company, { add, cancel, oppId, oppName }: Change, now: string): OwnedProduct[] | string {
  const owned = ownedIn(account);
  if (cancel) {
    if (!owned.some(({ id }) => id === cancel)) return 'The account does not own that product.';
    return owned.map((entry) => (entry.id === cancel ? { canceledAt: now, ...entry } : entry));
  }
  if (!add.length) return 'Pick at least one product.';
  const bought = add.filter(({ productId }) => !owned.some((entry) => entry.productId === productId && !entry.canceledAt));
  return [...owned, ...bought.map((product) => ({ id: newId('Own-'), ...product, oppId, oppName, since: now }))];
}

async function changeOwnership({ store, now }: App, sent: Change): Promise<{ ok: true } | Refused> {
  const account = store.get('company', sent.companyId);
  if (!account) return { ok: false, error: sent.companyId ? 'That account is not on file.' : 'This deal is on no account yet.' };
  const ownedProducts = ownedAfter(account, sent, new Date(now()).toISOString());
  if (typeof ownedProducts === 'string') return { ok: false, error: ownedProducts };
  await store.patch('company', account.id, { ownedProducts });
  // What the seller says was bought is also what the deal brought in its money for.
  const deal = sent.oppId && sent.add.length > 0 && store.get('opportunity', sent.oppId);
  if (deal && !productNames(deal).length) {
    const [product, productIds] = [sent.add.map(({ name }) => name).join(', '), sent.add.map(({ productId }) => productId)];
    await store.patch('opportunity', deal.id, { product, productIds });
  }
  return { ok: true };
}

/** What an account bought with contracts that have ended or were renewed is no longer its own, unless a running one names it, or names nothing. */
export async function endOwnership({ store, now }: App, companyId: string): Promise<void> {
  const won = (await store.find('opportunity', { companyId })).filter(isWon);
  const isRenewed = renewedAmong(
    won,
    store.getAll('product').map(({ name }) => name),
  );
  const contracts = won.map((deal) => ({
    id: deal.id,
    runs: !deal.contractEndDate && !isRenewed(deal),
    productIds: _oppProducts(store, deal).map(({ id }) => id),
  }));
  function isOver({ oppId, productId, canceledAt }: OwnedProduct): boolean {
    const sellers = contracts.filter(({ id, productIds }) => id === oppId || productIds.includes(productId));
    const unnamed = contracts.filter(({ productIds }) => !productIds.length);
    return !canceledAt && sellers.length > 0 && ![...sellers, ...unnamed].some(({ runs }) => runs);
  }
  const account = store.get('company', companyId);
  const owned = account ? ownedIn(account) : [];
  const canceledAt = new Date(now()).toISOString();
  if (owned.some(isOver))
    await store.patch('company', companyId, { ownedProducts: owned.map((one) => (isOver(one) ? { ...one, canceledAt } : one)) });
}

/** The deals that a window is winning now: it asks what was bought. */
export const wonByHand: Service<Set<string>> = service('the deals that are being won by hand');

/** Where nobody can be asked, in a list, on the phone or by the chat, the account of a won deal owns what the deal names. */
export async function followWin({ action, table, record, previous, actor }: Write, app: App): Promise<void> {
  const deal = record as Opportunity;
  if (table !== 'opportunity' || action !== 'update' || !previous || isWon(previous as Opportunity) || !isWon(deal)) return;
  if (actor !== 'sync' && actor !== 'import' && !app.use(wonByHand).has(deal.id)) await ownNamed(app, deal);
}

/** The account of a won deal owns the products that the deal names. */
export async function ownNamed(app: App, deal: Opportunity): Promise<void> {
  const add = _oppProducts(app.store, deal).map(({ id, name = '' }) => ({ productId: id, name }));
  if (deal.companyId && add.length)
    await changeOwnership(app, { companyId: deal.companyId, oppId: deal.id, oppName: deal.name ?? '', add, cancel: '' });
}

export const answerOwnership: Answered[] = [
  answer(addProduct, { name: z.string().trim().min(1, 'Give the product a name.') }, async ({ name }, { store }) => {
    const known = store.getAll('product').find((product) => !product.deleted && comparable(product.name) === comparable(name));
    const product = known ?? (await store.put('product', { id: newId('Prod-', 8), name }));
    return { ok: true, product: { id: product.id, name: product.name ?? name } };
  }),
  answer(change, changes, (sent, app) => changeOwnership(app, sent)),
];
