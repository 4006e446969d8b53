import { service, type Service } from '#core/server/feature.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import type { HomeSummary } from '../shared/records.ts';

/** A record type whose records are homes that an agent sells. */
export interface ListingType {
  type: Table;
  label: string;
  /** The fields that name the agent, without `Ref`. */
  agents: readonly string[];
}
/** What a line of work that sells homes tells the start page. */
export interface HomesForSale {
  types(): readonly ListingType[];
  /** Nothing for a record that holds no home. */
  summary(record: AnyRecord, type: Table): HomeSummary | undefined;
  isClosed(status: string): boolean;
  /** The user's own contact. */
  me(): AnyRecord | undefined;
}
export const homesForSale: Service<HomesForSale> = service('homes for sale');
