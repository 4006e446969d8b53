import { firstText } from './first-text.ts';

/**
 * What a new record bears when it is made in life mode: an account stands on that side, and a person of no account, who has
 * none, is kept from colleagues.
 */
export function madeIn(mode: string, type: string, record: object = {}): { space?: 'life'; teamSyncOff?: true } {
  if (mode !== 'life') return {};
  if (type === 'company' || type === 'partner') return { space: 'life' };
  return type === 'contact' && !firstText(record, 'companyId', 'partnerId') ? { teamSyncOff: true } : {};
}
