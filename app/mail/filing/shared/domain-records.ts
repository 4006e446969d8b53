import { route, type Route } from '#core/shared/route.ts';

/** A partner, or a record of a type that the user made, to whom a mail domain belongs. */
export interface DomainRecord {
  type: string;
  id: string;
  name: string;
  /** What one of its type is called. */
  singular: string;
}
/** Null for a domain that no such record claims. */
export const domainRecords: Route<{ domains: string[] }, { ok: true; records: { [domain: string]: DomainRecord | null } }> = route(
  'POST',
  '/api/mail/domain-records',
);

/** The types that accounts, people and deals have of their own; all others are the user's. */
export const builtInTypes: ReadonlySet<string> = new Set(['company', 'contact', 'opportunity', 'lead', 'product', 'shared_room']);
