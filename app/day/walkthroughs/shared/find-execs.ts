import type { AnyRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';

/** An account with what it has already. */
export interface ThinAccount {
  id: string;
  name: string;
  domain: string;
  industry: string;
  contacts: number;
  /** One of its people is hot. */
  hot: boolean;
  /** How many are open. */
  deals: number;
}
const path = '/api/start/find-execs';
/** Those with the fewest people come first, and before them the ones asked for: `ids`, joined by commas. `q` is looked for in names. */
export const thinAccounts: Route<{ ids?: string; q?: string }, { ok: true; companies: ThinAccount[]; empty: number }> = route('GET', path);

/** Somebody who was found and waits for the user's word. */
export interface PersonToAdd {
  entityId: string;
  record: Partial<AnyRecord>;
  edits?: { [field: string]: string };
}
export const addPeople: Route<{ people: PersonToAdd[] }, { ok: true; parts: Part[]; added: number; failed: number }> = route(
  'POST',
  `${path}/import`,
);
