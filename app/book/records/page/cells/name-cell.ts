import { html, type Html } from '#core/page/html.ts';
import { avatar, logoTile } from '#core/page/kit.ts';
import { firmInitials } from '#core/shared/initials.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { request } from '#core/shared/route.ts';
import { companyLogo } from '#book/companies/shared/logo.ts';
import { cellText } from '../../shared/cell-value.ts';
import { isAccount } from '../../shared/entity-type.ts';
import { firstText } from '../../shared/first-text.ts';
import { displayName } from '../../shared/record-name.ts';
import { emptyMark } from './marks.ts';

/** One or two letters that stand for a row. */
export function _entityInitials(row: AnyRecord): string {
  const firstLetters = (...words: string[]): string =>
    words
      .map((word) => [...word][0] ?? '')
      .join('')
      .toUpperCase();
  const [first, last] = [firstText(row, 'firstName'), firstText(row, 'lastName')];
  if (first || last) return firstLetters(first, last);
  const name = firstText(row, 'name');
  if (name) return firmInitials(name) || '?';
  return firstLetters(firstText(row, 'email')) || '?';
}

const nameless = '(no name)';

/** What a row is called where something must stand. */
export function rowName(type: string, row: AnyRecord): string {
  return displayName(type, row) || firstText(row, 'email') || nameless;
}

function isPerson(type: string, row: AnyRecord): boolean {
  return type === 'contact' || type === 'lead' || firstText(row, 'firstName', 'lastName') !== '';
}

function markOf(type: string, row: AnyRecord): Html {
  const name = rowName(type, row);
  const letters = name === nameless ? '?' : _entityInitials({ ...row, name });
  if (isPerson(type, row)) return avatar({ name, letters, size: 20 });
  const hasLogo = isAccount(type) && row['companyLogoFrom'];
  return logoTile({ name, letters, size: 20, late: true, picture: hasLogo ? request(companyLogo, { id: row.id }).path : undefined });
}

const nameFields = new Set(['companyName', 'name', 'firstName', 'title']);

/** The column that opens the record: the first that names it, else the first. */
export function nameField(fields: readonly string[]): string | undefined {
  return fields.find((field) => nameFields.has(field)) ?? fields[0];
}

/** The name with the record's mark before it. Of whom a list gave the last name alone, that is no first name. */
export function nameCell(type: string, field: string): (row: AnyRecord) => Html {
  const isLastAlone = (row: AnyRecord): boolean => field === 'firstName' && firstText(row, 'lastName') !== '';
  const nameOf = (row: AnyRecord): Html | string => cellText(row[field]) || (isLastAlone(row) ? emptyMark : rowName(type, row));
  return (row) => html`<span class="row">${markOf(type, row)}<span class="strong cut">${nameOf(row)}</span></span>`;
}
