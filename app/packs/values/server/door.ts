import { service, type Service } from '#core/server/feature.ts';
import type { DealRead, PriceCheck } from '../shared/home-reads.ts';

/** What is worked out of a home without a press, once it has come in. */
export interface HomeReads {
  /** Writes down whether a listing is a good deal, or was one once it has sold; a fresh read is kept unless forced. */
  _dealEval(type: string, id: string, mode: DealRead['mode'], force: boolean): Promise<DealRead>;
  /** Compares a home's price with what sold around it; `none` says why it can't. */
  _priceCheck(type: string, id: string, force: boolean): Promise<{ check?: PriceCheck; none: string }>;
}
export const homeReads: Service<HomeReads> = service('what is read out of a home');
