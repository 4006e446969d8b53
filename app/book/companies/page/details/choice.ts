import { on } from '#core/page/handlers.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { COMPANY_CORE_FIELDS, isExtraKey } from '../../shared/core-fields.ts';

interface Choice {
  key: string;
  label: string;
}

/** What the card of a company may show: its own fields, those that this one has besides, and those added for all. */
export function _coFieldsCandidates(record: Fields): Choice[] {
  const held = Object.keys(record).filter(
    (key) => isExtraKey(key) && record[key] !== null && record[key] !== undefined && typeof record[key] !== 'object',
  );
  const added = (on._fmFields.company ?? []).filter((key) => isExtraKey(key, true));
  const named = [...held, ...added].map((key) => ({ key, label: key }));
  return on._cardChoices(
    [...COMPANY_CORE_FIELDS, ...named, { key: 'account_team', label: 'Account team / Owner' }].map(({ key, label }) => ({ key, label })),
  );
}

export function _coFieldsManageSave(): Promise<void> {
  return on._cardChoiceSave('company', 'company_details');
}
