import { contactStatuses } from '#book/contacts/shared/contact-status.ts';
import { businessTypes } from '#book/deals/shared/business-type.ts';
import { OPP_STAGES } from '#book/deals/shared/stages.ts';
import { US_STATES } from '#insight/maps/shared/us-states.ts';

const choices: { readonly [typeAndField: string]: readonly string[] } = {
  'contact:status': contactStatuses,
  'contact:personState': Object.values(US_STATES),
  'company:companyState': Object.values(US_STATES),
  'opportunity:stage': OPP_STAGES,
  'opportunity:businessType': Object.values(businessTypes),
};

/** The values to choose from where a field has such, or was given some when it was added; what a record holds beside them stays a choice. */
export function choicesOf(type: string, key: string, now = '', added?: readonly string[]): readonly string[] | undefined {
  const known = Object.hasOwn(choices, `${type}:${key}`) ? choices[`${type}:${key}`] : added;
  if (!known) return undefined;
  return [...new Set(['', ...(known.includes(now) ? [] : [now]), ...known])];
}
