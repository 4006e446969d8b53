import type { Table } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Companies and people can be found from the Mac's own search. */
    spotlightStubs: boolean;
  }
}

export interface Written {
  ok: true;
  created: number;
  updated: number;
  failed: number;
  /** Why the first of them failed. */
  error?: string;
}
/** Writes a record into the Contacts app of the Mac, an account with its people when `people` says so. */
export const writeToContacts: Route<{ type: Table; id: string; people?: boolean }, Written> = route('POST', '/api/export/contacts-app');

export type Stubs = { ok: true; companies: number; contacts: number; root: string } | { ok: true; disabled: true };
/** Writes the files by which the Mac's search finds companies and people. */
export const rebuildSpotlight: Route<object, Stubs> = route('POST', '/api/spotlight/rebuild');
