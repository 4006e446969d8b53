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
  /** It adds what is `shown` to the field, and replaces nothing. */
  append?: boolean;
}
/** A sentence on the record that a document would have rewritten. */
export type KeptBack = Pick<FieldProposal, 'field' | 'label' | 'current'> & { kept: true };

declare module '#book/companies/shared/company.ts' {
  interface Company {
    /** What documents offered already, by field: none of it is offered again. */
    enrichAsked?: { [bucket: string]: string[] } | undefined;
  }
}

/** A document is also read for deals and tasks, and never asks the same thing twice. */
export const isDocument = (source: string): boolean => source.startsWith('document: ');

export interface NewPerson {
  firstName?: string;
  lastName?: string;
  email?: string;
  jobTitle?: string;
  phone?: string;
  mobile?: string;
}

export type ContactProposal =
  | ({ create?: undefined; contactId: string; value: string } & FieldProposal)
  | { create: true; person: NewPerson };

export interface Proposals {
  proposals: FieldProposal[];
  contactProposals: ContactProposal[];
}

/** What a text says of an account and its people that the records don't. It only notes what a document offered. */
export const scanForFacts: Route<
  { companyId: string; text: string; source?: string | undefined },
  Proposals & { ok: true; kept?: KeptBack[] }
> = route('POST', '/api/company/enrich-scan');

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
