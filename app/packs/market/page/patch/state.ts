import type { ShownSource } from '../../shared/county.ts';
import { fewestPrices, type MarketRow } from '../../shared/neighbourhood.ts';

/** What the Market page shows of the agent's patch. */
export const _mktState: {
  areas: MarketRow[];
  sources: ShownSource[];
  /** Fewer sales than these are shown with a word of caution. */
  min: number;
  err: string;
  loaded: boolean;
  /** The area that is being read. */
  busy: string;
} = { areas: [], sources: [], min: fewestPrices, err: '', loaded: false, busy: '' };
