import { firstText } from '#book/records/shared/first-text.ts';

/** Who works in the user's own trade, such as another agent: a colleague, and no customer. */
export interface TradeRule {
  on: boolean;
  /** Ids of people and of companies, and names of companies in lower case. */
  person: ReadonlySet<string>;
  co: ReadonlySet<string>;
  names: ReadonlySet<string>;
  /** What the trade's companies and jobs are called. */
  TRADE_CO_RE?: RegExp;
  TRADE_TITLE_RE?: RegExp;
}

export const noTrade: TradeRule = { on: false, person: new Set(), co: new Set(), names: new Set() };

/** Whether a lead or contact is of the trade. A company counts whether it is linked or only named. */
export function _isTrade(person: object | null | undefined, rule: TradeRule | null | undefined): boolean {
  if (!person || !rule?.on) return false;
  const company = firstText(person, 'company').toLowerCase();
  const title = firstText(person, 'jobTitle', 'title');
  return (
    rule.person.has(firstText(person, 'id')) ||
    rule.co.has(firstText(person, 'companyId')) ||
    (company !== '' && (rule.names.has(company) || rule.TRADE_CO_RE?.test(company) === true)) ||
    (title !== '' && rule.TRADE_TITLE_RE?.test(title) === true)
  );
}
