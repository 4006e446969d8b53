import { route, type Route } from '#core/shared/route.ts';

/** Has a one-time code mailed to the address. */
export const enroll: Route<{ email: string; name?: string }, { ok: true; sent: boolean }> = route('POST', '/api/share/enroll');
/** With the right code the address becomes this install's sharing identity. */
export const verify: Route<{ email: string; code: string; name?: string; company?: string; phone?: string }, { ok: true }> = route(
  'POST',
  '/api/share/verify',
);
/** Checks the way to the sign-up service, one line a step; `ok` when it answered. */
export const diagnose: Route<object, { ok: boolean; lines: string[] }> = route('POST', '/api/share/diagnose');

export interface TransportTest {
  ok: true;
  wrote: boolean;
  pulledBack: boolean;
  transport: string;
  hint?: string;
  pullError?: string;
}
export const testTransport: Route<object, TransportTest> = route('POST', '/api/share/test-transport');

/** Accepts the keys that an address publishes now, in place of the pinned ones. */
export const repin: Route<{ email: string }, { ok: true }> = route('POST', '/api/e2e/repin');

/** What can be told of a record on the hub without opening it. */
export interface RecordOutside {
  k: string;
  id: string;
  kind: string;
  fromEmail: string;
}
/** What is on the hub for this install and can't be opened here. */
export const sealedShares: Route<object, { ok: boolean; error?: string; count: number; senders: string[]; items: RecordOutside[] }> = route(
  'GET',
  '/api/share/sealed',
);
export interface Released {
  ok: boolean;
  removed: number;
  found: number;
  left: number;
  error?: string;
}
export const releaseSealed: Route<object, Released> = route('POST', '/api/share/sealed/remove');

/** What the hub still holds for this install, and what waits here for a recipient's key. */
export const outbox: Route<object, { ok: true; records: RecordOutside[]; waiting: { id: string; kind: string; toEmail: string }[] }> =
  route('GET', '/api/share/outbox');
