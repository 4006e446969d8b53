import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { field } from '#core/page/kit/field.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { fieldLabel } from '../core/core-types.ts';
import { _entityExtraKeys } from '../core/extra-fields.ts';
import { isSystemField } from '../core/system-field.ts';
import { isFile } from './field-keys.ts';

/** The part of a built-in record's form with the fields that an import or a user added. */
export function _cardExtraRows(type: string, record: Fields, valueOf: (key: string) => unknown = (key) => record[key]): Html | '' {
  const keys = _entityExtraKeys(type, record);
  const isKept = (key: string): boolean => isSystemField(type, key, record) || isFile(valueOf(key));
  const typed = keys
    .filter((key) => !isKept(key))
    .map((key) =>
      field({ label: fieldLabel(type, key), name: key, value: String(valueOf(key) ?? ''), over: true, more: { 'data-extra': 1 } }),
    );
  return keys.length
    ? html`${typed.length > 0 && html`<h3>Additional fields</h3>${typed}`}${keptRows(keys.filter(isKept).map((key) => on._zvLockedRow(fieldLabel(type, key), valueOf(key))))}`
    : '';
}

/** What the app keeps for itself, at the end of a form and folded until somebody asks. */
export function keptRows(rows: readonly Html[]): Html | '' {
  return rows.length
    ? html`<details class="kept-fields full"><summary>Kept by the app</summary><div class="form">${rows}</div></details>`
    : '';
}
