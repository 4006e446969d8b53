import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

/** A person that this install talks to; there is one for each address. */
export interface Connection extends BaseRecord {
  withEmail: string;
  withName: string;
  /** `in` when they asked. */
  direction: 'in' | 'out';
  status: 'pending' | 'accepted' | 'declined';
  /** The direct room with them. */
  roomId: string;
  /** The user's request was made while nothing could carry it. */
  unsent?: boolean;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    connection: Connection;
  }
}

export interface Connections extends Record<'accepted' | 'pendingIn' | 'pendingOut', Connection[]> {
  ok: true;
  me: { email: string; name: string; installId: string };
}
/** Takes in what waits on the transport first. */
export const syncConnections: Route<object, Connections> = route('GET', '/api/connect/sync');

/** At most one of these holds; with none, the request is saved and goes once sharing is on. */
export interface Requested extends Partial<Record<'team' | 'accepted' | 'already' | 'sent', boolean>> {
  ok: true;
  roomId?: string;
}
export const requestConnection: Route<{ toEmail: string }, Requested> = route('POST', '/api/connect/request');
export const acceptConnection: Route<{ fromEmail: string }, { ok: true; roomId: string }> = route('POST', '/api/connect/accept');
/** Refuses a request, takes back one's own, or ends a connection. */
export const declineConnection: Route<{ fromEmail: string }, { ok: true }> = route('POST', '/api/connect/decline');
