import type { Table } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { ColumnFilters } from '#book/records/shared/column-filter.ts';
import type { Done } from '#book/records/shared/record-routes.ts';
import type { ListItem } from './list.ts';

export interface ListName {
  /** The type of the list's record. */
  type: string;
  id: string;
  name: string;
}
/** Every list, of whatever list type. */
export const allLists: Route<object, { ok: true; lists: ListName[] }> = route('GET', '/api/lists/all');

/** A list as it is inserted into a mail: with all that it holds now. */
export interface FilledList {
  id: string;
  name: string;
  description: string;
  insertCount: number;
  items: ListItem[];
}
/** A saved view that a list could be made of. */
export interface ListView {
  id: string;
  name: string;
  entityType: string;
  /** How many filters it has. */
  rules: number;
  colFilters: ColumnFilters;
}
export const filledLists: Route<object, Done & { lists: FilledList[]; views: ListView[] }> = route('GET', '/api/lists');

export interface ListToSave {
  /** Empty for a new list. */
  id?: string;
  name?: string;
  items?: ListItem[];
  /** `rules` for a list that a view fills. */
  kind?: string;
  entityType?: string;
  colFilters?: ColumnFilters;
  viewId?: string;
}
export const saveList: Route<ListToSave, Done & { list: FilledList }> = route('POST', '/api/lists');
export const deleteList: Route<{ id: string }, Done> = route('POST', '/api/lists/delete');
/** Counts one more insertion into a mail. */
export const markInsert: Route<{ id: string }, Done> = route('POST', '/api/lists/mark-insert');
/** The links in a pasted text. */
export const parseLinks: Route<{ text: string }, Done & { items: ListItem[] }> = route('POST', '/api/lists/parse');

/** How the list rules' routes name a list. */
export interface ListPlace {
  listId: string;
  listType: Table;
}
