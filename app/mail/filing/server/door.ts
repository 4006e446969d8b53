import { service, type Service } from '#core/server/feature.ts';
import type { Table } from '#core/shared/records.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';
import type { Customers } from './customers.ts';
import type { Wall } from './wall.ts';

export { type Brands, brandsOf, squashed, squashedNames } from './brands.ts';
export type { SideOf } from './wall.ts';
/** The wall between work and life, for companies and what hangs off them; its rules stand in `shared/wall.ts`. */
export const wall: Service<Wall> = service('the wall between work and life');

export interface FilingRules {
  /** Files the waiting mail of every sender at a domain under an account; gives their number and the contacts on them. */
  fileDomain(domain: string, companyId: string): Promise<{ filed: number; contactIds: string[] }>;
  /** The ids of partners by their domain. Such a domain is never taught to a customer. */
  partnerDomains(): Promise<ReadonlyMap<string, string>>;
  /** The one customer that a mail with a partner on it is about; else empty. */
  aboutFor(mail: AnyMail): Promise<string>;
  /** Files the contacts without an account whose address is at this account's domain under it; gives their number. */
  _adoptOrphanContactsFor(kind: Table, account: { id: string }): Promise<number>;
}
export const filingRules: Service<FilingRules> = service('filing rules');

export const customers: Service<Customers> = service('customers');
