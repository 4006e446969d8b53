import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { ColumnFilters } from './column-filter.ts';
import type { Done } from './record-routes.ts';

export interface Sort {
  field: string;
  dir: 'asc' | 'desc';
}
/** The filters of a grid, and its sort, under a name. */
export interface SavedView extends BaseRecord {
  name: string;
  entityType: string;
  colFilters: ColumnFilters;
  sort: Sort | null;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    saved_view: SavedView;
  }
}

export const savedViews: Route<object, Done & { views: SavedView[] }> = route('GET', '/api/saved-views');

// One address takes both; `action` tells them apart.
export interface ViewToSave extends Pick<SavedView, 'name' | 'entityType' | 'colFilters'> {
  /** Of the view that this one replaces. */
  id?: string;
  sort?: Sort | null;
}
export const saveView: Route<{ action: 'save'; view: ViewToSave }, Done & { view: SavedView }> = route('POST', '/api/saved-views');
export const removeView: Route<{ action: 'delete'; id: string }, Done> = route('POST', '/api/saved-views');
