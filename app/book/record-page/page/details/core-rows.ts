import { on } from '#core/page/handlers.ts';
import type { Html } from '#core/page/html.ts';
import type { CardContext } from '#core/page/sections.ts';
import { placedBy } from '../core/core-design.ts';
import { type CoreField, coreFields, coreValue } from '../core/core-types.ts';
import { _cardFieldHidden } from '../core/extra-fields.ts';
import { _edtRenderFieldVal } from '../fields/field-value.ts';
import { _edtRefWith } from '../ref-context.ts';

export interface CoreRows {
  /** Fields that the card shows in another way. */
  except?: readonly string[];
  /** Lines of the card's own; they stand before its long texts. */
  more?: readonly (Html | '')[];
}

/** The lines of the fields that a built-in type's card shows by itself. Those that its design places stand there. */
export function _cardCoreRows(
  { type, record }: Pick<CardContext, 'type' | 'record'>,
  { except = [], more = [] }: CoreRows = {},
): (Html | '')[] {
  const placed = placedBy(on._zvCoreCardL?.[type]);
  const shown = coreFields(type).filter(
    ({ key }) => !placed.has(key.toLowerCase()) && !except.includes(key) && !_cardFieldHidden(type, key),
  );
  const lines = (fields: readonly CoreField[]): Html[] =>
    fields.flatMap((field) => {
      const value = coreValue(record, field);
      return value === undefined ? [] : [_edtRenderFieldVal(field.key, value, field.type ?? 'text', field.label)];
    });
  const isLong = ({ key }: CoreField): boolean => /description$/i.test(key);
  return _edtRefWith(record, type, () => [...lines(shown.filter((field) => !isLong(field))), ...more, ...lines(shown.filter(isLong))]);
}
