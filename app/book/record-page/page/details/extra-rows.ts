import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { field, select } from '#core/page/kit/field.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { withTagsWritten } from '#book/records/shared/tags.ts';
import { fieldLabel } from '../core/core-types.ts';
import { _entityExtraKeys } from '../core/extra-fields.ts';
import { isSystemField } from '../core/system-field.ts';
import { choicesOf } from '../../shared/field-choices.ts';
import { _edtFieldType } from '../fields/field-type.ts';
import { moneyText } from '../fields/stored.ts';
import { isFile } from './field-keys.ts';

function control(type: string, key: string, value: string): Html {
  const own = { label: fieldLabel(type, key), name: key, value, over: true, more: { 'data-extra': 1 } };
  const choices = choicesOf(type, key, value, on._fmChoicesOf(type, key));
  if (choices) return select({ ...own, choices: choices.map((one) => ({ value: one, label: one || 'None' })) });
  const kind = _edtFieldType(key, value, type);
  if (kind === 'currency') return field({ ...own, value: moneyText(value) });
  const isDay = kind === 'date' && /^(\d{4}-\d\d-\d\d)?$/.test(value);
  return field(isDay ? { ...own, type: 'date' } : own);
}

/** The part of a built-in record's form with the fields that an import or a user added. */
export function _cardExtraRows(type: string, given: Fields, held: (key: string) => unknown = (key) => given[key]): Html | '' {
  const record = withTagsWritten(given);
  const valueOf = (key: string): unknown => (key === 'tags' ? record[key] : held(key));
  const keys = _entityExtraKeys(type, record);
  const isKept = (key: string): boolean => isSystemField(type, key, record) || isFile(valueOf(key));
  const typed = keys.filter((key) => !isKept(key)).map((key) => control(type, key, String(valueOf(key) ?? '')));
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
