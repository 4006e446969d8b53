import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { NewDeal } from '#book/notes/shared/parse/intent.ts';
import type { ParsedNote } from '#book/notes/shared/parse/parse-note.ts';

declare module '#book/notes/shared/note.ts' {
  interface Note {
    /** When the phone took it down, and when this computer stored it. */
    capturedAt?: string;
    appliedAt?: string;
    /** What the phone said it is about. */
    aboutText?: string;
    mobileUnfiled?: boolean;
    mobileParse?: ParsedNote;
    /** The words in it that begin with #. */
    mobileTags?: string[];
    /** What its capture made, and did, in words. */
    mobileCreated?: string[];
    mobileRan?: string[];
  }
}

export interface FieldConflict {
  field: string;
  mine: string;
  theirs: string;
  base: string;
}
/** An edit from a phone that met values which had moved meanwhile. */
export interface MobileConflict extends BaseRecord {
  entityType: string;
  entityId: string;
  conflicts: FieldConflict[];
  capturedAt: string;
  at: string;
  resolved: boolean;
}

/** A record that a captured note names and the book lacks. */
export interface MobileAction extends BaseRecord {
  noteId: string;
  kind: 'add_contact' | 'add_company' | 'add_opportunity';
  tool: string;
  args: {
    name?: string;
    companyName?: string;
    deal?: Pick<NewDeal, 'name' | 'amount' | 'closeDate' | 'stage'>;
    record?: Record<'firstName' | 'lastName' | 'name' | 'jobTitle' | 'companyId' | 'company', string>;
  };
  entityType: string;
  entityId: string;
  preview: string;
  status: 'proposed' | 'done' | 'dismissed';
  result?: string;
  capturedAt: string;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    mobile_conflict: MobileConflict;
    mobile_action: MobileAction;
  }
}

export interface LogRow {
  id: string;
  text: string;
  capturedAt: string;
  appliedAt: string;
  aboutText: string;
  unfiled: boolean;
  filedTo: { type: string; id: string; label: string } | null;
  companyId: string;
  companyName: string;
  parse: ParsedNote | null;
  tags: string[];
  activity: Record<'id' | 'subject' | 'dueDate' | 'status' | 'datePhrase', string> | null;
  created: string[] | null;
  ran: string[] | null;
  actions: Record<'id' | 'kind' | 'preview' | 'status' | 'result', string>[];
}
/** A phone's edit whose fields had another value here by then; `mine` is what stands here now. */
export type OpenConflict = Pick<MobileConflict, 'id' | 'entityType' | 'entityId' | 'conflicts' | 'capturedAt'> & { name: string };
export interface MobileLog {
  days: number;
  count: number;
  unfiled: number;
  pendingActions: number;
  rows: LogRow[];
  conflicts: OpenConflict[];
}
export const mobileLog: Route<{ days?: number }, { ok: true } & MobileLog> = route('GET', '/api/mobile/log');
export const rescanNote: Route<{ noteId: string }, { ok: true; parse: ParsedNote; proposed: number }> = route('POST', '/api/mobile/rescan');
export const settleAction: Route<{ id: string; do: 'run' | 'dismiss' }, { ok: true; result: string }> = route('POST', '/api/mobile/action');
/** Takes the phone's values after all, or leaves what stands here. */
export const settleConflict: Route<{ id: string; take: boolean }, { ok: true }> = route('POST', '/api/mobile/conflict');
export const reassignNote: Route<{ noteId: string; entityType: 'company'; entityId: string }, { ok: true; movedActivity: boolean }> = route(
  'POST',
  '/api/mobile/reassign',
);
