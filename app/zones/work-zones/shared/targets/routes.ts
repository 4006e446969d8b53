import { route, type Route } from '#core/shared/route.ts';
import type { CsvMark } from '#book/records/shared/sheet-files.ts';
import type { ShownAsk } from './reader-lists.ts';
import type { TargetRow } from './targets.ts';

type Done<More = object> = { ok: true } & More;
type OfZone<More = object> = { id: string } & More;

/** Each change shows on the page with its next update. */
export const setTarget: Route<OfZone<{ cid: string; state: string }>, Done> = route('POST', '/api/work-zone/targets/state');
export const removeTarget: Route<OfZone<{ cid: string }>, Done> = route('POST', '/api/work-zone/targets/remove');
export const setTargets: Route<OfZone<{ cids: string[]; state: string }>, Done<{ changed: number }>> = route(
  'POST',
  '/api/work-zone/targets/bulk-state',
);
export const removeTargets: Route<OfZone<{ cids: string[] }>, Done<{ removed: number }>> = route(
  'POST',
  '/api/work-zone/targets/bulk-remove',
);

export interface Added {
  added: number;
  /** They were targets before. */
  already: number;
  /** The names of those left out, for they belong to the user's own life. */
  ownLife?: string[];
}
export const addTargets: Route<OfZone<{ cids: string[] }>, Done<Added>> = route('POST', '/api/work-zone/targets/add');
export interface NewTarget {
  name: string;
  website?: string | undefined;
}
/** Makes accounts of names that none has yet. */
export const createTargets: Route<OfZone<{ items: NewTarget[] }>, Done<Added & { created: number }>> = route(
  'POST',
  '/api/work-zone/targets/create',
);

export interface Matched {
  cid: string;
  name: string;
  /** The name as it was given. */
  asked?: string;
}
export interface Match {
  /** One account each. */
  matched: Matched[];
  /** Names that several accounts go by. */
  unsure: { asked: string; options: Matched[] }[];
  unmatched: string[];
  /** Names with the website that stood beside them in a pasted table. */
  sites?: [name: string, site: string][];
}
/** Looks up names, or the accounts of a saved list and of the people on it. */
export const resolveTargets: Route<
  { names?: string | undefined; listId?: string | undefined },
  Done<Match & { people?: number; accounts?: number }>
> = route('POST', '/api/work-zone/targets/resolve');
export const finishAsk: Route<OfZone<{ askId: string }>, Done<{ changed: boolean }>> = route('POST', '/api/work-zone/targets/ask-done');

export const listTargets: Route<OfZone, Done<{ rows: TargetRow[]; asks: ShownAsk[] }>> = route('GET', '/api/work-zone/targets/list');
/** As a file for spreadsheets. */
export const exportTargets: Route<OfZone & { mark?: CsvMark }, Done<{ name: string; csv: string }>> = route(
  'GET',
  '/api/work-zone/targets/export',
);
