import { route, type Route } from '#core/shared/route.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';

export type ListKind = 'contact' | 'company';
/** What is empty matches everything; commas part what may be one or the other. */
export interface ListFilter {
  /** Of people. */
  titles?: string;
  company?: string;
  withEmail?: boolean;
  /** Of accounts. */
  industry?: string;
  name?: string;
  deals?: boolean;
  /** Of both. */
  state?: string;
  hot?: boolean;
}
export interface Matched {
  id: string;
  label: string;
  sub: string;
  email?: string;
}
export interface OfferedSequence {
  id: string;
  name: string;
  steps: number;
}
export interface ListPreview {
  kind: ListKind;
  /** All that match, and how many of them have an address. */
  count: number;
  withEmail: number;
  /** The first of them. */
  sample: Matched[];
  /** What people can be put into. */
  seqs: Pick<OfferedSequence, 'id' | 'name'>[];
}
interface Wanted {
  kind: ListKind;
  f: ListFilter;
}
const path = '/api/start/make-list';
export const previewList: Route<Wanted, { ok: true } & ListPreview> = route('POST', `${path}/preview`);
export const makeList: Route<Wanted & { name: string; sequenceId?: string }, { ok: true; parts: Part[]; listId: string; count: number }> =
  route('POST', `${path}/run`);
