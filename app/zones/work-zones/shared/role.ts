/** The role that a job title suggests; a manager is one even where the title also names customer success. */
export type PickedRole = 'partner' | 'consultant' | 'manager' | 'cs' | 'other';

export const roleNames: Record<PickedRole, string> = {
  consultant: 'Consultant',
  manager: 'Manager',
  cs: 'Customer success',
  partner: 'Partner',
  other: 'Other',
};

const tests: readonly (readonly [PickedRole, RegExp])[] = [
  ['partner', /partner|agency|integrator|\bsi\b|reseller|consultancy/],
  ['consultant', /solution|sales engineer|\bse\b|pre-?sales|architect|technical/],
  ['manager', /manager|director|\bvp\b|vice president|head of|chief|\b(?:ceo|cro|coo)\b|president|\w*lead\b/],
  ['cs', /customer success|\bcsm\b|onboarding|support/],
];

export function guessRole(title: string): PickedRole {
  const plain = title.toLowerCase();
  return tests.find(([, words]) => words.test(plain))?.[0] ?? 'other';
}
