import { route, type Route } from '#core/shared/route.ts';

/** A filter that one press sets: the same that the funnel of its column would. */
export interface QuickFilter {
  /** The column. */
  key: string;
  label: string;
  /** The number of records that it leaves. */
  n: number;
  value?: string | number;
  /** `eq` when absent. */
  op?: string;
  vals?: string[];
  /** The user's own records. */
  mine?: boolean;
  icon?: string;
  /** Tells how far a record is, not whose it is. */
  status?: boolean;
}
export interface QuickFilters {
  chips: QuickFilter[];
  total: number;
  /** Lights the user's own records until they choose otherwise. */
  defaultMine: boolean;
}
/** In a mode, only the companies of its side are counted. */
export const quickFilters: Route<{ type: string; mode?: string }, { ok: true } & QuickFilters> = route('GET', '/api/grid/quick-filters');
