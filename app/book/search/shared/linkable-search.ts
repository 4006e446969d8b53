import { route, type Route } from '#core/shared/route.ts';

/** Somebody who can be linked to an event or put on a list. */
export interface Linkable {
  /** The record's type. */
  kind: string;
  id: string;
  name: string;
  /** A second line; may be empty. */
  sub: string;
  email: string;
}
/** People and partners that the words name. */
export const linkableSearch: Route<{ q: string }, { ok: true; results: Linkable[] }> = route('GET', '/api/events/linkable-search');
