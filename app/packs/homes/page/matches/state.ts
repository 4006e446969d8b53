import type { BuyerNeed, Fit } from '../../shared/home-records.ts';
import type { BoardRow, BoardTotals, BuyerRow } from '../../shared/matches-routes.ts';
import type { MatchedBuyers } from './buyers-card.ts';
import type { Band } from './fit.ts';

export type BuyerOrder = 'new' | 'old' | 'matches' | 'searched' | 'name';

interface Board {
  view: 'homes' | 'buyers';
  /** Every home on the market, with the number of buyers that it fits. */
  rows: BoardRow[];
  at: string;
  searches: number;
  totals: BoardTotals | null;
  loaded: boolean;
  error: string;
  /** The homes that are ticked. */
  sel: { [id: string]: true };
  /** The lowest band that counts, for the numbers shown and for the mails. */
  minFit: Extract<Fit, Band>;
  /** The home whose buyers stand beside the list. */
  pick: string;
  people: MatchedBuyers | null;
  picking: boolean;
  brows: BuyerRow[];
  berr: string;
  bloaded: boolean;
  bsort: BuyerOrder;
  bpick: string;
  bneed: BuyerNeed | null;
  bpicking: boolean;
}

/** What the Matches page shows. */
export const _mbState: Board = {
  view: 'homes',
  rows: [],
  at: '',
  searches: 0,
  totals: null,
  loaded: false,
  error: '',
  sel: {},
  minFit: 'mid',
  pick: '',
  people: null,
  picking: false,
  brows: [],
  berr: '',
  bloaded: false,
  bsort: 'new',
  bpick: '',
  bneed: null,
  bpicking: false,
};
