import { keep, kept } from '#core/page/kept.ts';
import { capital } from '#core/shared/capital.ts';
import { cellText } from '../../shared/cell-value.ts';
import { isIdOrMoment, isProtected, labelOf } from '../../shared/columns.ts';
import { guessFormat, readAmount } from '../../shared/field-format.ts';
import { firstText, type Fields } from '../../shared/first-text.ts';
import { nearDay } from '../../shared/near-day.ts';
import { readRef, refBeside } from '../../shared/ref-routes.ts';
import { shortMoney } from '../../shared/short-money.ts';
import { clockText } from '../../shared/time-of-day.ts';
import { _edtDef } from '../types.ts';

/** Where a record is, put together from what it has of its address. */
export const place = '@location';

/** Each slot takes the first of its keys that any record of the group has. */
const slots: { readonly [type: string]: readonly (readonly string[])[] } = {
  company: [
    ['companyIndustry', 'industry'],
    ['companyRevenue', 'revenue'],
    ['companyEmployees', 'employees', 'employeeRange', 'Employee Range'],
  ],
  contact: [['jobTitle', 'title'], ['company', 'companyName'], ['email']],
  opportunity: [
    ['stage', 'status'],
    ['amount', 'value', 'dealValue'],
    ['company', 'companyName'],
  ],
};

const hasValue = (records: readonly Fields[], key: string): boolean =>
  records.some((record) => record[key] !== undefined && record[key] !== null && record[key] !== '');

/** The columns that a group shows before anybody chose any. */
export function _rrDefaultKeys(type: string, records: readonly Fields[]): string[] {
  const own = (Object.hasOwn(slots, type) ? slots[type] : undefined) ?? [];
  return [...own.flatMap((keys) => keys.find((key) => hasValue(records, key)) ?? []), ...(type === 'company' ? [place] : [])];
}

/** The heading of a column on a group of a type. */
export function _rrColLabel(key: string, type: string): string {
  if (key === place) return 'Location';
  // Only a company's own list says by itself whose industry it is.
  return labelOf(type === 'company' ? key : key.replace(/^company(?=[A-Z])/, 'company_'));
}

/** What can be a column: whatever the records hold for people to read. */
export function offeredKeys(type: string, records: readonly Fields[]): string[] {
  const plain = records.flatMap((record) =>
    Object.keys(record).filter(
      (key) =>
        !isProtected(key) && !isIdOrMoment(key) && !/^name$|photo|logo/i.test(key) && typeof record[key] !== 'object' && record[key] !== '',
    ),
  );
  return [...new Set([..._rrDefaultKeys(type, records), ...plain, place])];
}

export interface ColumnSpec {
  key: string;
  label: string;
  /** Figures stand at the end of their column. */
  figures: boolean;
  read(record: Fields): string;
}

function whereIs(record: Fields): string {
  const town = [firstText(record, 'companyCity', 'personCity', 'city'), firstText(record, 'companyState', 'personState', 'state')]
    .filter(Boolean)
    .join(', ');
  return town || firstText(record, 'location', 'companyCountry', 'country');
}

function moneyText(value: unknown): string {
  const amount = readAmount(value);
  return amount === undefined ? cellText(value) : shortMoney(amount);
}

function plainText(value: unknown): string {
  const text = cellText(value);
  return /^\d{4}-\d\d-\d\d$/.test(text) ? nearDay(text) : clockText(text);
}

function spec(key: string, type: string): ColumnSpec {
  const money =
    key !== place &&
    (_edtDef(type)?.fieldTypes?.[key] === 'currency' || /^(value|dealValue)$/.test(key) || guessFormat(key) === 'currency');
  const isState = /^(?:stage|status)$/.test(key);
  const read = (record: Fields): string => {
    if (key === place) return whereIs(record);
    if (money) return moneyText(record[key]);
    return isState ? capital(cellText(record[key])) : plainText(record[key]);
  };
  return { key, label: _rrColLabel(key, type), figures: money || guessFormat(key) !== undefined, read };
}

const keyFor = (type: string, recordId?: string): string => ['zv_related_columns', type, recordId].filter(Boolean).join(':');

function readChoice(key: string): string[] | undefined {
  try {
    const stored: unknown = JSON.parse(kept(key) ?? 'null');
    return Array.isArray(stored) && stored.length ? stored.map(String) : undefined;
  } catch {
    return undefined;
  }
}

/** The columns chosen for a group: on this record, else on every one. */
function chosenKeys(type: string, recordId: string): string[] | undefined {
  return readChoice(keyFor(type, recordId)) ?? readChoice(keyFor(type));
}

/** An empty choice takes the stored one away. A choice for every list also takes the place of this record's own. */
export function keepChoice(type: string, recordId: string, keys: readonly string[], everywhere: boolean): void {
  keep(keyFor(type, everywhere ? undefined : recordId), JSON.stringify(keys));
  if (everywhere) keep(keyFor(type, recordId), '[]');
}

/** A type that users made begins with the first fields of its definition that say anything. */
function usualKeys(type: string, records: readonly Fields[]): string[] {
  if (Object.hasOwn(slots, type)) return _rrDefaultKeys(type, records);
  return (_edtDef(type)?.fields ?? []).filter((key) => key !== 'name' && hasValue(records, key)).slice(0, 2);
}

export function columnsOf(type: string, recordId: string, records: readonly Fields[]): ColumnSpec[] {
  return (chosenKeys(type, recordId) ?? usualKeys(type, records)).map((key) => spec(key, type));
}

/** The first fields of a user's own type that say anything, but for the one that names whose page the record stands on. */
export function factsLine(type: string, record: Fields, pageId: string): string {
  const keys = (_edtDef(type)?.fields ?? []).filter((key) => !/^name$/i.test(key) && readRef(refBeside(type, record, key))?.[1] !== pageId);
  // Two fields may say the same, such as the price of a home and its first one.
  const facts = new Set(keys.map((key) => spec(key, type).read(record)).filter(Boolean));
  return [...facts].slice(0, 3).join(' · ');
}
