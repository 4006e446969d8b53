import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { MergeVars } from '../shared/merge-variables.ts';

/** What an account's website audit and its zones add to a mail's tokens. Templates work without a feature that provides it. */
export type AccountValues = (
  record: { type: string; id: string },
  contactId: string,
) => Promise<{ psiVars?: MergeVars; psiTable?: string; componentVars?: MergeVars }>;
export const accountValues: Service<AccountValues> = service('an account’s values for mail');

/** Tokens whose values a feature works out for each person. */
export interface PersonTokens {
  names: readonly string[];
  /** Called when a mail names one of them. Nothing for somebody of whom the feature knows nothing. */
  valuesFor(contactId: string, app: App): Promise<{ html: { [name: string]: string }; homes: string[] } | undefined>;
}
declare module '#core/server/feature.ts' {
  interface ServerFeature {
    mailTokens?: PersonTokens;
  }
}

export interface Filling {
  contact: Partial<Contact> | undefined;
  companyId: string;
  /** The record whose website audit counts, where it is not the company. */
  audited?: { type: string; id: string } | undefined;
  /** The subject and the body, which tell whether an insight is wanted. */
  text: string;
  /** Kept for one batch, so that an account costs at most one call of the AI. Without it no AI is asked. */
  insights?: { [companyId: string]: string };
}

/** What the tokens of one person's mail stand for. */
export interface Filled {
  vars: MergeVars;
  /** Replaces INSERTTABLE. */
  table: string;
  /** The names whose values are HTML. */
  markup: string[];
  /** The homes that the mail tells a buyer of for the first time. */
  matchListingIds?: string[];
}
export const mergeValues: Service<(filling: Filling) => Promise<Filled>> = service('the values of a mail’s tokens');
