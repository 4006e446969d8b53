import { route, type Route } from '#core/shared/route.ts';
import type { SlotMap, SlotWidget } from '#insight/dashboards/shared/slots.ts';

/** A piece of the start page in one of the dashboard's slots. */
export interface StartBlock extends SlotWidget {
  type: 'start';
  part: 'day' | 'agenda' | 'item' | 'recent';
  /** Of an item: the tile of the pack's basics. */
  list?: 'basics';
  k?: string;
}

export interface Blocks {
  slots: SlotMap;
  /** Whether this page fills the slots; empty until that was decided. */
  startBlocks: 'on' | 'off' | '';
  /** The user's own widgets from before are kept and can be put back. */
  canRestore: boolean;
}
const path = '/api/start/blocks';
export const readBlocks: Route<object, { ok: true } & Blocks> = route('GET', path);
/** Fills the slots with the start page, or puts the widgets from before back. */
export const setBlocks: Route<{ apply?: boolean; restore?: boolean }, { ok: true } & Blocks> = route('POST', path);
