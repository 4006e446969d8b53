import { route, type Route } from '#core/shared/route.ts';

export interface ListName {
  /** The type of the list's record. */
  type: string;
  id: string;
  name: string;
}
/** Every list, of whatever list type. */
export const allLists: Route<object, { ok: true; lists: ListName[] }> = route('GET', '/api/lists/all');
