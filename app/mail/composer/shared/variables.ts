import { leftBlank } from '#ai/models/shared/own-words.ts';
import { tokenPattern } from '#mail/templates/shared/merge-variables.ts';

export interface VariableGroup {
  label: string;
  /** Offered only while the real-estate pack is on. */
  re?: true;
  vars: { value: string; label: string }[];
}

const group = (label: string, labels: { [token: string]: string }): VariableGroup => ({
  label,
  vars: Object.entries(labels).map(([value, shown]) => ({ value, label: shown })),
});

/** The merge tokens that every template editor offers. The server has a value for each. */
export const _EMAIL_VAR_CATALOG: readonly VariableGroup[] = [
  group('Contact', {
    '{{FirstName}}': 'First name',
    '{{LastName}}': 'Last name',
    '{{Company}}': 'Company',
    '{{Email}}': 'Email',
    '{{JobTitle}}': 'Job title',
    '{{Url}}': 'URL',
  }),
  group('Account', { '{{CompanyName}}': 'Account name', '{{Industry}}': 'Industry', '{{Website}}': 'Website' }),
  group('AI', { '{{ai_insights}}': 'AI insights' }),
  group('Email', { '{{prev_subject}}': 'Previous subject', '{{signature}}': 'Signature' }),
  group('Lighthouse / PSI', {
    INSERTTABLE: 'Full scores table',
    '{{psi_mobile_performance}}': 'Mobile performance',
    '{{psi_desktop_performance}}': 'Desktop performance',
  }),
  {
    ...group('Buyer matches', {
      '{{homes}}': 'New matches (not yet sent)',
      '{{high_fits}}': 'High fits',
      '{{mid_fits}}': 'Mid fits',
      '{{low_fits}}': 'Low fits',
      '{{all_fits}}': 'Every fit',
      '{{count}}': 'How many new',
      '{{intro}}': 'Lead line',
      '{{zone}}': 'Rudi Zadu line',
    }),
    re: true,
  },
];

const token = new RegExp(tokenPattern, 'g');

/** The tokens that would reach the reader as they are written, and what an AI left open. The send itself fills the signature. */
export function unfilledTokens(text: string): string[] {
  const found = [...text.matchAll(token)].flatMap(([written, name]) => (name?.toLowerCase() === 'signature' ? [] : [written]));
  return [...new Set(found), ...leftBlank(text), ...(text.includes('INSERTTABLE') ? ['INSERTTABLE'] : [])];
}
