import { ask } from '#core/page/ask.ts';
import { call, element, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, field, iconButton, openDialog, pill, row } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { agree } from '#core/page/agree.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import type { OwnedProduct } from '#book/companies/shared/company.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { recordList } from '#book/records/shared/record-routes.ts';
import { addOwnership, addProduct, cancelOwnership, type Win } from '../../shared/deal-routes.ts';
import { productNames } from '../../shared/money.ts';
import type { Opportunity } from '../../shared/opportunity.ts';
import { ownedIn } from '../../shared/owned-products.ts';
import type { Product } from '../../shared/product.ts';

/** The win that the open dialog is about. */
export let _prodLinkInfo: Win | null = null;

const boxes = (): HTMLInputElement[] => [...document.querySelectorAll<HTMLInputElement>('[open] #prodLinkList input')];

function productBox({ id, name = '' }: Product, checked: boolean): Html {
  return checkbox({ label: name, value: id, checked, more: { 'data-name': name } });
}

/** After a win: asks which products the account owns now. Those that the deal names are ticked. */
export async function _productLinkModal(won: Partial<Win> & { opp?: Opportunity }): Promise<void> {
  const { companyId = '', companyName = '', oppId = '', oppName = '', opp } = won;
  // A partner may buy for itself; products are noted on companies alone.
  if (!companyId && opp?.partnerId) return;
  if (!companyId) return void showToast({ kind: 'info', title: 'This deal is on no account', msg: 'So nobody becomes a customer by it.' });
  const answer = await ask(recordList, { type: 'product' });
  const catalog = 'records' in answer ? (answer.records as Product[]).filter(({ name, deleted }) => name && !deleted) : undefined;
  const names = productNames(
    opp ?? {},
    catalog?.map(({ name }) => name),
  );
  const named = new Set(names.map(comparable));
  const isNamed = ({ id, name }: Product): boolean => named.has(comparable(name)) || opp?.productIds?.includes(id) === true;
  // A long catalog scrolls: what is ticked must not stand out of sight.
  const listed = catalog?.toSorted((a, b) => Number(isNamed(b)) - Number(isNamed(a)));
  const unlisted = names.find((name) => !catalog?.some((product) => comparable(product.name) === comparable(name)));
  _prodLinkInfo = { companyId, companyName, oppId, oppName };
  openDialog({
    id: 'prodLinkOverlay',
    title: `What did ${companyName || 'the account'} buy?`,
    width: 440,
    body: html`<p class="${catalog ? 'muted' : 'late'}">${catalog ? 'An account that owns a product is a customer.' : 'The products could not be read.'}</p>
      <div id="prodLinkList" class="product-ticks">${listed?.map((product) => productBox(product, isNamed(product)))}</div>
      ${field({
        label: 'New product',
        value: catalog?.some(isNamed) ? '' : unlisted,
        end: button({ label: 'Add', small: true, press: call('_productLinkAddNew') }),
        more: { id: 'prodLinkNew', onkeydown: call('_productLinkKey', event) },
      })}`,
    actions: [
      button({ label: 'Skip', press: call('_dialogClose', element) }),
      button({ label: 'Save', kind: 'primary', press: call('_productLinkSave'), more: { autofocus: true } }),
    ],
  });
}

export function _productLinkKey(press: KeyboardEvent): void {
  if (press.key !== 'Enter') return;
  press.preventDefault();
  void _productLinkAddNew();
}

export async function _productLinkAddNew(): Promise<void> {
  const input = document.querySelector<HTMLInputElement>('#prodLinkNew');
  const name = input?.value.trim();
  if (!input || !name) return input?.focus();
  const answer = await ask(addProduct, { name });
  if (!answer.ok) return void showToast({ kind: 'error', title: answer.error || 'Could not add product' });
  const listed = boxes().find(({ value }) => value === answer.product.id);
  if (listed) listed.checked = true;
  else document.getElementById('prodLinkList')?.insertAdjacentHTML('beforeend', productBox(answer.product, true).text);
  input.value = '';
}

export async function _productLinkSave(): Promise<void> {
  const win = _prodLinkInfo;
  const typed = document.querySelector<HTMLInputElement>('#prodLinkNew');
  if (typed?.value.trim()) await _productLinkAddNew();
  // It could not be added, which was told.
  if (typed?.value.trim()) return;
  const add = boxes().flatMap(({ checked, value, dataset }) => (checked ? [{ productId: value, name: dataset['name'] ?? '' }] : []));
  if (!win) return;
  if (!add.length) return void showToast({ kind: 'warning', title: 'Pick at least one product (or Skip)' });
  const answer = await ask(addOwnership, { ...win, add });
  if (!answer.ok) return void showToast({ kind: 'error', title: answer.error || 'Could not link' });
  document.querySelector<HTMLDialogElement>('#prodLinkOverlay')?.close();
  showToast({ kind: 'success', title: 'Customer!', msg: `${win.companyName || 'Account'} now owns ${counted(add.length, 'product')}` });
}

export async function _custCancelOwnership(companyId: string, entryId: string, name: string): Promise<void> {
  const question = `Cancel ${name || 'this product'}? The account loses customer status for it (history is kept).`;
  if (!(await agree(question, 'Cancel the product'))) return;
  const answer = await ask(cancelOwnership, { companyId, cancel: entryId });
  if (!answer.ok) return void showToast({ kind: 'error', title: answer.error || 'Could not cancel' });
  showToast({ kind: 'success', title: 'Ownership canceled' });
  await on.loadEntity('company', companyId);
}

function ownedRow({ id, productId, name, oppName, since, canceledAt }: OwnedProduct, companyId: string | undefined): Html {
  const cancel =
    companyId &&
    !canceledAt &&
    iconButton({ label: `Cancel ${name}`, icon: 'close', small: true, press: call('_custCancelOwnership', companyId, id, name) });
  return row({
    title: html`<span class="cut">${name}</span>${canceledAt && pill('Canceled', 'muted')}`,
    detail: oppName ?? '',
    detailFigure: [since, canceledAt]
      .filter(Boolean)
      .map((time) => nearDay(time))
      .join(' – '),
    ...(productId && { press: call('_entityOpenLinked', 'product', productId) }),
    ...(cancel && { actions: html`<span class="tools">${cancel}</span>` }),
  });
}

registerSection({
  type: 'owned_products',
  label: 'Products owned',
  desc: 'What the account has bought, and what it has given up',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 4, h: 3 },
  fits: ['company'],
  count: ({ record }) => ownedIn(record).filter(({ canceledAt }) => !canceledAt).length || undefined,
  renderEntity(context) {
    const owned = ownedIn(context.record);
    if (!owned.length) return empty({ text: 'Nothing yet. A won deal asks what was bought.' });
    return html`${owned.map((entry) => ownedRow(entry, on._isMirror(context) ? undefined : context.id))}`;
  },
});
