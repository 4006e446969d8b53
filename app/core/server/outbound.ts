import type { EgressEntry } from '#core/shared/outbound.ts';
import { service, type Service } from './feature.ts';

export interface OutboundInit extends RequestInit {
  /** The address came from a record, a mail or a page: only public addresses are reached, also after a redirect. */
  outside?: boolean;
}

/**
 * Sends a request on behalf of the user and notes in the ledger where it went, how much it sent and why.
 * `purpose` is a sentence that the user can check, the key of a known purpose, or empty where the host says it all.
 */
export type Outbound = (purpose: string, url: string | URL, init?: OutboundInit) => Promise<Response>;

/** For what leaves the machine by another way than `app.fetch`. */
export interface Ledger {
  _egressNote(entry: EgressEntry): void;
  newest(limit: number): Promise<EgressEntry[]>;
}
export const ledger: Service<Ledger> = service('outbound ledger');
