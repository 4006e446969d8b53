import type { AnyRecord } from '#core/shared/records.ts';
import { _cfDayOf } from '../../shared/calendar-day.ts';
import { _etIsNumeric } from '../../shared/cell-order.ts';
import { _rowVal } from '../../shared/cell-value.ts';
import { guessFormat, isCode, isFieldFormat, type FieldFormat } from '../../shared/field-format.ts';
import { isEmpty } from './marks.ts';

/** What the values of a column are, which decides how they stand and are written. */
export type ColumnKind = FieldFormat | 'date' | 'text';

const rowsLookedAt = 200;

/** Told by what the type's definition declares, else by the field's name, else by the values of the first rows. */
export function kindOf(field: string, rows: readonly AnyRecord[], declared?: string): ColumnKind {
  if (declared) return isFieldFormat(declared) || declared === 'date' ? declared : 'text';
  const named = guessFormat(field);
  if (named) return named;
  const values = rows
    .slice(0, rowsLookedAt)
    .map((row) => _rowVal(row, field))
    .filter((value) => !isEmpty(value));
  if (!values.length) return 'text';
  if (values.every((value) => _cfDayOf(String(value)))) return 'date';
  return !isCode(field) && values.every(_etIsNumeric) ? 'number' : 'text';
}

/** Figures and dates stand at the end of their column. */
export function isFigure(kind: ColumnKind): boolean {
  return kind !== 'text';
}
