import { typedLike } from '../shared/typed-like.ts';

/** What a text typed over the stored value means; undefined where it would destroy what no text can say. */
export function typedValue(stored: unknown, text: string): unknown {
  if (!stored || typeof stored !== 'object' || !text.trim()) return typedLike(stored, text);
  const isPlain = Array.isArray(stored) && stored.every((item) => typeof item !== 'object');
  return isPlain ? text.split(',').map((item) => item.trim()).filter(Boolean) : undefined;
}
