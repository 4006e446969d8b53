import { route, type Route } from '#core/shared/route.ts';

/** An account that some mail most likely belongs to, and why. */
export interface Suggestion {
  id: string;
  name: string;
  why: string;
}
/** The mail with one address that no account has. */
export interface SenderGroup {
  addr: string;
  name: string;
  /** Received and sent, the newest first. */
  ids: string[];
  latest: { id: string; subject: string; at: string };
  got: number;
  sent: number;
}
export interface CompanyGroup {
  /** The company's own domain. */
  dom: string;
  title: string;
  senders: SenderGroup[];
  count: number;
  latest: string;
  sg: Suggestion | null;
}
export interface ToFile {
  ok: true;
  /** Those with the most mail first. */
  companies: CompanyGroup[];
  /** People at providers where anybody has an address, the latest first. */
  people: SenderGroup[];
}
export const mailToFile: Route<{ acct?: string | undefined }, ToFile> = route('GET', '/api/inbox/to-file');

/** Files the waiting mail of a domain under an account, and remembers the domain. */
export const tagDomain: Route<{ domain: string; companyId: string }, { ok: true; filed: number }> = route('POST', '/api/inbox/tag-domain');
