// What a phone on the same network asks. The snapshot's names are short, for it holds the whole book.
import { route, type Route } from '#core/shared/route.ts';

/** So many accounts are shown before anybody searches: those that were touched last, which stand first. */
export const firstAccounts = 40;

export interface Snapshot {
  at: string;
  companies: { i: string; n: string; d: string }[];
  contacts: { i: string; n: string; e: string }[];
}
export const snapshot: Route<object, { ok: true } & Snapshot> = route('GET', '/api/m/snapshot');

export interface Target {
  type: 'company' | 'contact';
  id: string;
}
/** A person's lines; the first that they have is shown as their phone. */
export const phoneFields: readonly string[] = ['phone', 'mobile', 'directPhone', 'workPhone'];

export interface NearNote {
  at: string;
  text: string;
  system: boolean;
}
export interface NearRecord {
  type: Target['type'];
  rec: Partial<Record<'id' | 'name' | 'url' | 'phone' | 'industry' | 'city' | 'state' | 'owner' | 'email' | 'title' | 'company', string>>;
  notes: NearNote[];
}
export const nearRecord: Route<Target, { ok: true } & NearRecord> = route('GET', '/api/m/entity');
/**
 * `key` is the phone's own for these words: sent again after an answer that got lost, they are still one note. Where the record
 * was deleted meanwhile it may be unfiled.
 */
export const nearNote: Route<Target & { text: string; key?: string }, { ok: true; at: string; isUnfiled?: boolean }> = route(
  'POST',
  '/api/m/note',
);

export interface FieldEdit {
  entityType?: string;
  entityId?: string;
  fields: Record<string, unknown>;
  /** The values that the phone saw. */
  base?: Record<string, unknown>;
  capturedAt?: string;
}
export interface DealUpdate {
  id?: string;
  oppId?: string;
  stage?: string;
  amount?: string | number;
  closeDate?: string;
  nextStep?: string;
}
export type RecordOperation = { op: 'edit'; payload: FieldEdit } | { op: 'oppUpdate'; payload: DealUpdate };
export const nearOperation: Route<RecordOperation, { ok: true; id: string }> = route('POST', '/api/m/record');

/** Somebody who was met, at an event or anywhere. */
export interface MetPerson {
  eventId?: string;
  name: string;
  email?: string;
  jobTitle?: string;
  company?: string;
}
export const captureAtEvent: Route<MetPerson, { ok: true; contactId: string; companyId: string; joined: boolean }> = route(
  'POST',
  '/api/m/event-capture',
);
