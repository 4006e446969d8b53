import { _rowVal } from '#book/records/shared/cell-value.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { isOrder, isSame, passesOrder } from '#book/records/shared/order.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { Condition, Conditions } from './rule.ts';

export function displayText(value: unknown): string {
  if (value === null || value === undefined) return '';
  if (typeof value !== 'object') return String(value);
  if (!Array.isArray(value)) return firstText(value, 'name', 'email', 'label') || JSON.stringify(value);
  const items = value.map((item) => (item && typeof item === 'object' ? firstText(item, 'name', 'email', 'label') : displayText(item)));
  return items.filter(Boolean).join(', ');
}

export function _autoCondTest(value: unknown, op: string | undefined, want: unknown): boolean {
  if (op && isOrder(op)) return passesOrder(op, String(value ?? ''), String(want ?? ''));
  const [has, wanted] = [displayText(value).trim().toLowerCase(), displayText(want).trim().toLowerCase()];
  switch (op || 'eq') {
    case 'eq':
      return isSame(has, wanted);
    case 'ne':
      return !isSame(has, wanted);
    case 'contains':
      return wanted !== '' && has.includes(wanted);
    case 'ncontains':
      return wanted === '' || !has.includes(wanted);
    case 'starts':
      return wanted !== '' && has.startsWith(wanted);
    case 'ends':
      return wanted !== '' && has.endsWith(wanted);
    case 'empty':
      return has === '';
    case 'nonempty':
    case 'nempty':
      return has !== '';
    default:
      return false;
  }
}

/** Those that name a field; the others are ignored. */
export function conditionsIn(conditions: Conditions | undefined): (Condition & { field: string })[] {
  return (conditions?.rules ?? []).filter((condition): condition is Condition & { field: string } => Boolean(condition?.field));
}

export function _autoCondPass(record: object, conditions: Conditions | undefined): boolean {
  const met = conditionsIn(conditions).map(({ field, op, value }) => _autoCondTest(_rowVal(record, field), op, value));
  return conditions?.match === 'any' && met.length ? met.includes(true) : !met.includes(false);
}

export const operators: { readonly [op: string]: string } = {
  eq: 'is',
  ne: 'is not',
  contains: 'contains',
  ncontains: 'does not contain',
  starts: 'starts with',
  ends: 'ends with',
  empty: 'is empty',
  nonempty: 'is filled in',
  gt: 'is more than',
  gte: 'is at least',
  lt: 'is less than',
  lte: 'is at most',
};

export function conditionWords({ field, op = 'eq', value }: Condition): string {
  const wanted = displayText(value);
  return `${labelOf(field ?? '')} ${operators[op === 'nempty' ? 'nonempty' : op] ?? op}${wanted && ` “${wanted}”`}`;
}

/** Whether a company's website, or a person's address, is on a domain that a business owns. */
export function _autoDomainOk(subject: { type: string; rec: object } | null): boolean {
  if (!subject) return false;
  const email = firstText(subject.rec, 'email');
  const ofPerson = email.indexOf('@') > 0 ? email.slice(email.indexOf('@') + 1) : '';
  const domain = subject.type === 'company' ? ownDomain(firstText(subject.rec, 'companyUrl', 'url')) : ofPerson;
  return domain !== '' && !isFreeMail(domain);
}
