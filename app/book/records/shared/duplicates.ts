import type { Table } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

export interface DuplicateRecord {
  id: string;
  name: string;
  email: string;
  company: string;
  /** Of a person or a deal, where it has one. */
  companyId?: string;
  url: string;
  jobTitle: string;
  phone: string;
  createdAt: string;
  updatedAt: string;
  /** The number of fields that hold something. */
  fields: number;
}

export interface DuplicateGroup {
  /** The same for the same records at every scan. */
  key: string;
  /** What they share, such as `url`. */
  reason: string;
  /** The most complete record, which a merge keeps unless told otherwise. */
  suggestId: string;
  records: DuplicateRecord[];
}

export const dupes: Route<{ type: Table }, { ok: true; groups: DuplicateGroup[] }> = route('GET', '/api/dupes');

export interface DupesMerge {
  type: Table;
  keepId: string;
  mergeIds: string[];
  via?: string;
  reason?: string;
}
export interface DupesMerged {
  ok: true;
  /** The duplicates that are gone: none while there are `errors`. */
  merged: number;
  repointed: number;
  /** A sentence for each record that still points at a merged one, which then stays. */
  errors: string[];
  /** The first of them, from a server that doesn't send them all. */
  errorTop?: string[];
}
export const dupesMerge: Route<DupesMerge, DupesMerged> = route('POST', '/api/dupes/merge');
