import { service, type Service } from '#core/server/feature.ts';
import type { Buyer } from './buyers.ts';

export interface Buyers {
  /** The people on a search, a Rudi Zadu or a showing day. */
  _bzBuyers(recordId: string): Buyer[];
}
export const buyers: Service<Buyers> = service('the buyers on a record');
