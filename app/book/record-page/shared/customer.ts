import type { AnyRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import { firstText } from '#book/records/shared/first-text.ts';

/** What the user says of an account: a customer, none, or what its products and contracts say. */
export type CustomerOverride = 'on' | 'off' | '';
export interface CustomerStatus {
  isCustomer: boolean;
  /** What the account's products and contracts say. */
  auto: boolean;
  activeContracts: number;
  /** The names of the products that it owns. */
  products: string[];
  override: CustomerOverride;
}

export const customerStatus: Route<{ companyId: string }, { ok: true } & CustomerStatus> = route('GET', '/api/company-customer');
export const overrideCustomer: Route<{ companyId: string; override: CustomerOverride }, { ok: true }> = route(
  'POST',
  '/api/company-customer',
);

const over: ReadonlySet<string> = new Set(['expired', 'cancelled', 'canceled', 'renewed', 'lost', 'void', 'terminated', 'closed']);

/** Whether a contract runs on a day, `YYYY-MM-DD`. */
export function isActive(contract: AnyRecord, today: string): boolean {
  const endDate = firstText(contract, 'endDate').slice(0, 10);
  return !over.has(firstText(contract, 'status').toLowerCase()) && (!endDate || endDate >= today);
}

function ownedProducts(company: AnyRecord): string[] {
  const owned = company['ownedProducts'];
  const active = (Array.isArray(owned) ? owned : []).filter((one: AnyRecord | null) => one && !one['canceledAt']);
  return active.map((one: AnyRecord | string) => (typeof one === 'string' ? one : firstText(one, 'name', 'product', 'id')));
}

export function statusOf(company: AnyRecord, contracts: readonly AnyRecord[], today: string): CustomerStatus {
  const products = ownedProducts(company);
  const activeContracts = contracts.filter((contract) => isActive(contract, today)).length;
  const auto = products.length > 0 || activeContracts > 0;
  const said = firstText(company, 'customerOverride').toLowerCase();
  const override = said === 'on' || said === 'off' ? said : '';
  return { isCustomer: override ? override === 'on' : auto, auto, activeContracts, products, override };
}

/** True for a word that means customer, false for one that means prospect. */
export function _customerWantOn(value: unknown): boolean | undefined {
  const word = String(value).trim();
  if (/^(?:customer|client|yes|y|true|on|1)$/i.test(word)) return true;
  return /^(?:prospect|not a customer|no|n|false|off|0)$/i.test(word) ? false : undefined;
}
