import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { field } from '#core/page/kit/field.ts';
import type { Fields } from '#records/shared/first-text.ts';
import { _entityExtraKeys } from '../core/extra-fields.ts';
import { isSystemField } from '../core/system-field.ts';

/** The part of a built-in record's form with the fields that an import or a user added; each is named as it is stored. */
export function _cardExtraRows(type: string, record: Fields, valueOf: (key: string) => unknown = (key) => record[key]): Html | '' {
  const keys = _entityExtraKeys(type, record);
  const row = (key: string): Html => {
    const value = valueOf(key);
    return isSystemField(type, key, record) || /^data:/i.test(String(value)) ? on._zvLockedRow(key, value) : field({ label: key, name: key, value: String(value ?? ''), over: true, more: { 'data-extra': 1 } });
  };
  return keys.length ? html`<h3>Additional fields</h3>${keys.map(row)}` : '';
}
