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
