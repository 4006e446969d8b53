import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { counted } from '#core/shared/counted.ts';
import { customerStatus, type CustomerOverride, type CustomerStatus, overrideCustomer } from '../../shared/customer.ts';

/** As last read, by company, so that a page that is drawn anew shows them at once. */
const known = new Map<string, CustomerStatus>();

function pillTip({ activeContracts, products, override }: CustomerStatus): string {
  const contracts = activeContracts > 0 && counted(activeContracts, 'active contract');
  return (
    [contracts, products.length > 0 && `owns ${products.join(', ')}`, override === 'on' && 'marked customer'].filter(Boolean).join(' · ') ||
    'Customer'
  );
}

function buttonTip({ override, auto }: CustomerStatus): string {
  const now = override ? `forced ${override.toUpperCase()}` : `auto (${auto ? 'is' : 'not'} a customer)`;
  return `Customer status: ${now} — click to cycle on / off / auto`;
}

export function customerPill(companyId: string): Html {
  const status = known.get(companyId);
  const own = { class: 'pill', id: 'edCustPill', hidden: !status?.isCustomer, title: status && pillTip(status) };
  return html`<span${attributes(own)}>Customer</span>`;
}

/** A place of the user's own life is no customer. */
export function customerButton(companyId: string): Html | '' {
  if (on._zvUiMode() === 'life') return '';
  const status = known.get(companyId);
  const label = status?.isCustomer ? '✓ Customer' : status?.override === 'off' ? 'Not a customer' : 'Mark customer';
  const more = {
    id: 'edCustBtn',
    'data-override': status?.override ?? '',
    title: status && buttonTip(status),
    class: status?.isCustomer ? 'btn small cust' : 'btn small quiet line',
    hidden: !status,
  };
  const words = html`<span id="edCustLabel">${label}</span>`;
  return html`<button${attributes({ type: 'button', onclick: call('_edToggleCustomer', companyId), ...more })}>${words}</button>`;
}

/** Reads whether a company is a customer and shows it in the page's head; what can't be read changes nothing. */
export async function _edLoadCustomerStatus(companyId: string): Promise<void> {
  if (!companyId) return;
  const answer = await ask(customerStatus, { companyId });
  if (!answer.ok) return;
  known.set(companyId, answer);
  if (on._entityDetailState?.id !== companyId) return;
  const [pill, toggle] = [document.getElementById('edCustPill'), document.getElementById('edCustBtn')];
  if (pill) pill.outerHTML = customerPill(companyId).text;
  if (toggle) toggle.outerHTML = String(customerButton(companyId));
}

const next: { readonly [Now in CustomerOverride]: CustomerOverride } = { '': 'on', on: 'off', off: '' };
const said: { readonly [Now in CustomerOverride]: string } = {
  on: 'Marked as customer',
  off: 'Marked not a customer',
  '': 'Customer status set to auto',
};

/** Takes the user's word on a company one step further: a customer, none, as its data says. */
export async function _edToggleCustomer(companyId: string): Promise<void> {
  const now = document.getElementById('edCustBtn')?.dataset['override'] ?? '';
  const override = next[now === 'on' || now === 'off' ? now : ''];
  const answer = await ask(overrideCustomer, { companyId, override });
  if (answer.ok) on.showToast({ kind: 'success', title: said[override] });
  else on.showToast({ kind: 'error', title: 'Customer status not changed', msg: answer.error });
  await _edLoadCustomerStatus(companyId);
}
