import type { Linkable } from '#book/search/shared/linkable-search.ts';
import type { NearProspect } from '../../shared/prospects.ts';

interface OpenEvent {
  recId: string;
  etype: string;
  /** Its invites; empty until the page was published here. */
  seq: string;
  /** Its page is public, be it a colleague's. */
  isUp?: boolean;
  uninvited: string[];
}

/** What the card of an event's prospects shows beside them, which outlives its redrawing. */
export const prospects: {
  _epProsState: OpenEvent | null;
  /** The contacts that the last search found, and its words. */
  _epProsRs: Linkable[] | null;
  _epProsLastQ: string;
  /** The contacts around a place, the place, and what was typed for it. */
  _epNearRs: NearProspect[] | null;
  _epNearWhere: string;
  _epNearLastQ: string;
  /** The event that both were made for. */
  _epProsPanelRec: string;
  /** Whoever was added from them since the page was loaded. */
  _epProsAdded: Set<string>;
  /** What is open to choose from, by its place; another event's is dropped. */
  pickers: Map<string, string>;
} = {
  _epProsState: null,
  _epProsRs: null,
  _epProsLastQ: '',
  _epNearRs: null,
  _epNearWhere: '',
  _epNearLastQ: '',
  _epProsPanelRec: '',
  _epProsAdded: new Set(),
  pickers: new Map(),
};

/** How long a notice that asks something stays. */
export const timeToAnswer = 15_000;

export const openEvent = (): string => prospects._epProsState?.recId ?? '';
