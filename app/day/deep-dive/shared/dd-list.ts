import { route, type Route } from '#core/shared/route.ts';

/** A record as the Deep Dive lists it; the whole record is read when it is chosen. */
export interface DeepDiveRow {
  id: string;
  name: string;
  /** How many people it has; absent for a person. */
  count?: number;
  /** An ISO time: the latest mail, note or thing done, else when it was last changed. */
  lastActivityAt?: string;
}

/** The records of a kind, the one with the latest activity first: companies, contacts or those of a custom type. */
export const deepDiveList: Route<{ type: string; mode?: string }, { companies: DeepDiveRow[] }> = route('GET', '/api/dd-list');
