/**
 * Sends a request on behalf of the user and notes in the ledger where it went, how much it sent and why.
 * `purpose` is a sentence that the user can check, or the key of a known purpose.
 */
export interface OutboundInit extends RequestInit {
  /** The address came from a record, a mail or a page: only public addresses are reached, also after a redirect. */
  outside?: boolean;
}
export type Outbound = (purpose: string, url: string | URL, init?: OutboundInit) => Promise<Response>;
