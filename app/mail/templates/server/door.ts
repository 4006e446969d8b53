import { service, type Service } from '#core/server/feature.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { MergeVars } from '../shared/merge-variables.ts';

/** What an account's website audit and its zones add to a mail's tokens. Templates work without a feature that provides it. */
export type AccountValues = (
  record: { type: string; id: string },
  contactId: string,
) => Promise<{ psiVars?: MergeVars; psiTable?: string; componentVars?: MergeVars }>;
export const accountValues: Service<AccountValues> = service('an account’s values for mail');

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

/** What the tokens of one person's mail stand for, and the table that replaces INSERTTABLE. */
export const mergeValues: Service<(filling: Filling) => Promise<{ vars: MergeVars; table: string }>> =
  service('the values of a mail’s tokens');
