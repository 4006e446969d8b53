import { route, type Route } from '#core/shared/route.ts';

export interface RecordQuery {
  q?: string;
  /** Only records of this type, or of these between commas. */
  type?: string;
  /** The id of a record that is left out. */
  exclude?: string;
  /** The record that the search is made from, as its type, a colon and its id: what is near it comes first. */
  scope?: string;
  /** The side of the wall that the window is on: what stands on the other is marked. */
  mode?: string;
}

export interface RecordHit {
  id: string;
  entityType: string;
  /** What one record of that type is called. */
  entityLabel: string;
  name: string;
  /** The same name. */
  label: string;
  /** A second line; may be empty. */
  sub: string;
  email?: string;
  firstName?: string;
  lastName?: string;
  company?: string;
  companyName?: string;
  scoped?: true;
  /** The record through which a scoped one is near. */
  via?: string;
  otherSide?: true;
}

/** Who a note, file or clip can be filed with as an account. */
export const accountTypes = 'company,partner';

/** Records of every type that the words name; with a scope and no words, what is near. */
export const recordSearch: Route<RecordQuery, { ok: true; results: RecordHit[] }> = route('GET', '/api/entity-search');
