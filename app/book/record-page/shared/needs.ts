import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

export type NeedKind = 'draft' | 'reply' | 'deal' | 'meeting' | 'task' | 'doc' | 'quote' | 'signal';

/** One thing that a record is waiting on. */
export interface Need {
  kind: NeedKind;
  title: string;
  detail: string;
  /** It is late, or due soon. */
  tone?: 'late' | 'soon' | undefined;
  /** Of a draft: its proposal. */
  pid?: string;
  /** What the row's verb is given: the id of a reply, a deal, a task, a document or a zone, or a meeting's id, title and time. */
  action: { arg: string };
  /** The same on every page that shows the thing. */
  key: string;
  /** The days that a clearing of it lasts; 0 for good. */
  snooze: number;
}
export interface Needs {
  ok: true;
  items: Need[];
  /** Also those that are not listed because there are too many. */
  count: number;
  cleared?: number;
}

export const needsPages = ['company', 'contact', 'lead', 'opportunity'] as const;
export type NeedsPage = (typeof needsPages)[number];
export const needsOf: Route<{ type: NeedsPage; id: string }, Needs> = route('GET', '/api/entity/needs');

export const dismissNeed: Route<
  { key?: string | undefined; title?: string | undefined; undo?: boolean | undefined },
  { ok: true; key: string; until?: string | undefined; undone?: boolean | undefined }
> = route('POST', '/api/entity/needs/dismiss');
/** From here on the document counts as read into its record. */
export const documentRead: Route<{ docId: string }, { ok: true }> = route('POST', '/api/entity/needs/doc-done');

/** A row that the user cleared by hand. */
export interface Clearing extends BaseRecord {
  key: string;
  kind: string;
  title: string;
  at: string;
  /** When it lapses; empty for never. */
  until: string;
  undoneAt?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    needs_dismiss: Clearing;
  }
}
