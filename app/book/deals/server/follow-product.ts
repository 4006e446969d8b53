import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Write } from '#core/server/store.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { productNames } from '../shared/money.ts';

const byRenaming = { actor: 'system', reason: 'renamed' };

/** Deals name their products, and accounts what they own: both follow when a product is renamed. */
export async function followProduct({ table, record, previous }: Write, { store }: App): Promise<void> {
  const [was, now] = [firstText(previous ?? {}, 'name'), firstText(record, 'name')];
  if (table !== 'product' || !was || !now || was === now) return;
  const isOld = (name: string): boolean => comparable(name) === comparable(was);
  const products = store.getAll('product');
  if (products.some(({ name, deleted }) => name && !deleted && isOld(name))) return;
  const catalog = [was, ...products.map(({ name }) => name)];

  const [deals, owners]: [string[], string[]] = [[], []];
  await eachInSteps(await store.findLiteSoon('opportunity', ['product']), ({ id, product }) => {
    if (productNames({ product: String(product ?? '') }, catalog).some(isOld)) deals.push(id);
  });
  await eachInSteps(await store.findLiteSoon('company', ['ownedProducts']), ({ id, ownedProducts }) => {
    if (String(ownedProducts ?? '').includes(record.id)) owners.push(id);
  });
  for (const id of deals) {
    const names = productNames({ product: store.get('opportunity', id)?.product ?? '' }, catalog);
    if (names.some(isOld))
      await store.patch('opportunity', id, { product: names.map((name) => (isOld(name) ? now : name)).join(', ') }, byRenaming);
  }
  for (const id of owners) {
    const owned = store.get('company', id)?.ownedProducts ?? [];
    const ownedProducts = owned.map((one) => (one.productId === record.id ? { ...one, name: now } : one));
    await store.patch('company', id, { ownedProducts }, byRenaming);
  }
}
