import { service, type Service } from '#core/server/feature.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';

export interface DuplicateCandidate {
  id: string;
  /** The display name in lower case. */
  name: string;
  /** A whole percentage. */
  score: number;
  record: AnyRecord;
}

export interface Duplicates {
  /** Records that the given one, about to be created, may repeat; the surest first. A failure finds none. */
  _findDuplicates(type: Table, record: { readonly [field: string]: unknown }, threshold?: number): Promise<DuplicateCandidate[]>;
  /** The record with the same name and company as a contact or lead that comes without an e-mail. */
  findRepeated(type: Table, record: { readonly [field: string]: unknown }): Promise<AnyRecord | null>;
}
export const duplicates: Service<Duplicates> = service('duplicates');

export interface MergeRequest {
  type: Table;
  keepId: string;
  mergeIds: readonly string[];
  /** Who decided, and on what evidence: for the note on the record that stays. */
  via?: string;
  reason?: string;
}
export interface Merged {
  /** Records folded into the keeper. */
  merged: number;
  /** Records that pointed at one of them, by table. */
  byTable: { [table: string]: number };
  /** A sentence for each that could not be moved; the record it points at stays until a later merge moves it. */
  errors: string[];
}
export interface Merges {
  merge(request: MergeRequest): Promise<Merged>;
  /** What a merge would move. */
  count(type: Table, id: string): Promise<Merged['byTable']>;
}
export const merges: Service<Merges> = service('merges');
