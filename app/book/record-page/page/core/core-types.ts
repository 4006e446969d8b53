import { COMPANY_CORE_FIELDS } from '#book/companies/shared/core-fields.ts';
import { CONTACT_CORE_FIELDS } from '#book/contacts/shared/core-fields.ts';
import { listedCloseDay } from '#book/deals/shared/stages.ts';
import type { CardField, CardFormat } from '#book/records/shared/card-field.ts';
import { _recKey, _rowVal } from '#book/records/shared/cell-value.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import type { Fields } from '#book/records/shared/first-text.ts';

/** A field that a built-in type's card shows by itself. */
export interface CoreField {
  key: string;
  label: string;
  type?: string;
  /** Other keys under which older records hold it. */
  or?: readonly string[];
}

const drawnAs: { readonly [Format in CardFormat]: string } = {
  currency: 'currency',
  integer: 'number',
  phoneUS: 'phone',
  url: 'url',
  linkedinUrl: 'url',
};

/** The fields of a details card, but for the name, which the head of the page says already. */
function shownOf(fields: readonly CardField[], more: readonly CoreField[] = []): CoreField[] {
  const own = fields.filter(({ key }) => !/^(company|first|last)Name$/.test(key));
  const draw = ({ key, label, format, or }: CardField): CoreField => {
    const type = format ? drawnAs[format] : /email$/i.test(key) ? 'email' : undefined;
    return { key, label, ...(type && { type }), ...(or && { or }) };
  };
  const isLong = ({ type }: CardField): boolean => type === 'textarea';
  return [...own.filter((field) => !isLong(field)).map(draw), ...more, ...own.filter(isLong).map(draw)];
}

const CORE: { readonly [type: string]: { readonly label: string; readonly fields: readonly CoreField[] } } = {
  company: {
    label: 'Company',
    fields: shownOf(COMPANY_CORE_FIELDS, [
      { key: 'accountTeam', label: 'Account team' },
      { key: 'accountOwner', label: 'Owner' },
      { key: 'source', label: 'Source' },
    ]),
  },
  contact: { label: 'Contact', fields: shownOf(CONTACT_CORE_FIELDS, [{ key: 'source', label: 'Source' }]) },
  opportunity: {
    label: 'Opportunity',
    fields: [
      { key: 'company', label: 'Company', type: 'ref:company' },
      { key: 'contactName', label: 'Contact', type: 'ref:contact' },
      { key: 'contactEmail', label: 'Email', type: 'email' },
      { key: 'amount', label: 'Amount', type: 'currency' },
      { key: 'stage', label: 'Stage' },
      { key: 'closeDate', label: 'Close date', type: 'date' },
      { key: 'nextStep', label: 'Next step' },
      { key: 'nextStepDate', label: 'Next step due', type: 'date' },
      { key: 'product', label: 'Product' },
      { key: 'owner', label: 'Owner' },
      { key: 'businessType', label: 'Business' },
      { key: 'source', label: 'Source' },
    ],
  },
};

export function isCoreType(type: string): boolean {
  return Object.hasOwn(CORE, type);
}

export function coreLabel(type: string): string {
  return isCoreType(type) ? CORE[type]!.label : '';
}

export function coreFields(type: string): readonly CoreField[] {
  return isCoreType(type) ? CORE[type]!.fields : [];
}

/** Fields that their card always writes in a line of its own: people are chosen there, not typed. */
const ownLines: readonly string[] = ['company:accountTeam', 'company:accountOwner', 'contact:company'];

export function hasOwnLine(type: string, key: string): boolean {
  return ownLines.includes(`${type}:${key}`);
}

/** How the card of a built-in type draws a field of its own; undefined for any other. */
export function coreTypeOf(type: string, key: string): string | undefined {
  const field = coreFields(type).find((one) => one.key.toLowerCase() === key.toLowerCase());
  return field && (field.type ?? 'text');
}

/** What a field is called on the cards of a type. */
export function fieldLabel(type: string, key: string): string {
  return coreFields(type).find((field) => field.key.toLowerCase() === key.toLowerCase())?.label ?? labelOf(key);
}

/** Every key that a core field may stand under, in lower case. */
export function coreKeys(type: string): ReadonlySet<string> {
  return new Set(
    coreFields(type)
      .flatMap(({ key, or = [] }) => [key, ...or])
      .map((key) => key.toLowerCase()),
  );
}

/** A core field's value, wherever the record holds it. */
export function coreValue(record: Fields, { key, or = [] }: CoreField): unknown {
  // Only deals have one; above the cards it stands in the same way.
  if (key === 'closeDate') return listedCloseDay(record) || undefined;
  const found = [key, ...or].map((one) => _rowVal(record, _recKey(record, one) ?? one));
  return found.find((value) => value !== undefined && value !== null && value !== '');
}
