/** The homes on file by their addresses, from which a day's stops are picked. */
import { route, type Route } from '#core/shared/route.ts';

export interface PlaceRow {
  id: string;
  type: string;
  kind: 'listing' | 'property';
  label: string;
  sub: string;
  /** It can be bought now. */
  live: boolean;
  price: string;
}
/** The homes on file that `q` names; with `create`, the one at `address` in `town`, or a new listing of it. */
export const dayPlace: Route<
  { q?: string; address?: string; town?: string; create?: boolean },
  { ok: true; matches?: PlaceRow[]; place?: { id: string; type: string; label: string }; created?: boolean }
> = route('POST', '/api/showing-day/place');
/** The same for a list to pick from: without words, the first of all. */
export const pickPlaces: Route<{ q?: string }, { ok: true; places: PlaceRow[] }> = route('GET', '/api/showing-day/places');
