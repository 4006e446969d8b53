import { _recKey } from '../shared/cell-value.ts';
import { lacks, type Fields } from '../shared/first-text.ts';
import { heldUnder, otherName } from '../shared/type-definition.ts';
import { holdsMore, typedLike } from '../shared/typed-like.ts';

/** What a text typed over the stored value means; undefined where it would destroy what no text can say. */
export function typedValue(stored: unknown, text: string): unknown {
  if (!stored || typeof stored !== 'object' || !text.trim()) return typedLike(stored, text);
  return holdsMore(stored)
    ? undefined
    : text
        .split(',')
        .map((item) => item.trim())
        .filter(Boolean);
}

/** The key under which a record is changed when somebody changes a field of it. */
export function changedUnder(type: string, record: Fields, field: string): string {
  const other = otherName(type, field);
  return other && lacks(record, field) ? other : (_recKey(record, field) ?? heldUnder(field));
}
