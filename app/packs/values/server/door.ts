import { service, type Service } from '#core/server/feature.ts';
import type { DealRead, OfferRead, PriceCheck } from '../shared/home-reads.ts';

/** What is worked out of a home and kept on its record; a fresh read is given as it is unless forced. */
export interface HomeReads {
  /** Whether a listing is a good deal, or was one. Throws a sentence when that can't be told. */
  _dealRead(type: string, id: string, mode: DealRead['mode'] | undefined, force: boolean): Promise<DealRead>;
  /** The same without a press: gives up quietly where no AI is set up. */
  _dealEval(type: string, id: string, mode: DealRead['mode'], force: boolean): Promise<DealRead | undefined>;
  /** What to offer for a home that is for sale. */
  _offerRead(type: string, id: string, force: boolean): Promise<OfferRead>;
  /** Compares a home's price with what sold around it; `none` says why it can't. */
  _priceCheck(type: string, id: string, force: boolean): Promise<{ check?: PriceCheck; none: string }>;
}
export const homeReads: Service<HomeReads> = service('what is read out of a home');
