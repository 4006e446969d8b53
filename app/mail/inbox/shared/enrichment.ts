import { route, type Route } from '#core/shared/route.ts';
import type { TechStack } from '#book/companies/shared/tech-stack.ts';

/** A new value for a field of the account. */
export interface FieldProposal {
  field: string;
  value: string | TechStack;
  /** How the review names the field and the value, and what the value would replace. */
  label: string;
  shown: string;
  current: string;
}

export interface NewPerson {
  firstName?: string;
  lastName?: string;
  email?: string;
  jobTitle?: string;
  phone?: string;
}

export type ContactProposal =
  | ({ create?: undefined; contactId: string; value: string } & FieldProposal)
  | { create: true; person: NewPerson };

export interface Proposals {
  proposals: FieldProposal[];
  contactProposals: ContactProposal[];
}

/** What a text says of an account and its people that the records don't. Changes nothing. */
export const scanForFacts: Route<{ companyId: string; text: string }, Proposals & { ok: true }> = route('POST', '/api/company/enrich-scan');

export interface Enrichment {
  companyId: string;
  fields?: Record<string, string | TechStack>;
  /** By contact id. */
  contacts?: Record<string, Record<string, string>>;
  creates?: NewPerson[];
  /** Where the facts were read. */
  source?: string;
}
/** Stores what the user ticked; `applied` names what changed. */
export const applyEnrichment: Route<Enrichment, { ok: true; applied: string[] }> = route('POST', '/api/company/enrich-apply');
