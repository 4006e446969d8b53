import { route, type Route } from '#core/shared/route.ts';

/** Homes of one record type, and the people who come along. */
export interface AddedPlaces {
  dayId: string;
  type: string;
  ids: string[];
  contactIds: string[];
}
/** Puts homes at the end of a day that stands; those that it has already are left as they are. */
export const addPlaces: Route<AddedPlaces, { ok: true; added: number; people: number; published: boolean }> = route(
  'POST',
  '/api/showing-day/add-places',
);
