import { service, type Service } from '#core/server/feature.ts';
import type { MergeVars } from '../shared/merge-variables.ts';

/** What an account's website audit and its zones add to a mail's tokens. Templates work without a feature that provides it. */
export type AccountValues = (
  record: { type: string; id: string },
  contactId: string,
) => Promise<{ psiVars?: MergeVars; psiTable?: string; componentVars?: MergeVars }>;
export const accountValues: Service<AccountValues> = service('an account’s values for mail');
