import type { Linkable } from '#book/search/shared/linkable-search.ts';
import type { NearbyContact } from '../../shared/member-routes.ts';

/** What the card of a list's members shows beside them, which outlives its redrawing. */
export const search: {
  /** The list that is open, and the person to be found whom the search is for. */
  _lmState: { recId: string; wanted: string } | null;
  /** The contacts that the last search found, and its words. */
  _lmProsRs: Linkable[] | null;
  _lmLastQ: string;
  /** The contacts around a place, the place, and what was typed for it. */
  _lmNearRs: NearbyContact[] | null;
  _lmNearWhere: string;
  _lmNearLastQ: string;
  /** The list that both were made for. */
  _lmPanelRec: string;
  /** Whoever was added from them since the list was opened. */
  _lmAdded: Set<string>;
} = {
  _lmState: null,
  _lmProsRs: null,
  _lmLastQ: '',
  _lmNearRs: null,
  _lmNearWhere: '',
  _lmNearLastQ: '',
  _lmPanelRec: '',
  _lmAdded: new Set(),
};
