/** The brief reads so much of one item; a longer document is read in several. */
import type { BriefItem } from '../door.ts';

export const PART = 6000;
const MAX_PARTS = 6;

/** A text in parts, cut at a blank where one stands in the last two fifths. */
export function parts(given: string): string[] {
  const text = given.replace(/\s+/g, ' ').trim();
  const found: string[] = [];
  for (let from = 0; from < text.length && found.length < MAX_PARTS;) {
    let to = Math.min(from + PART, text.length);
    const blank = to < text.length ? text.lastIndexOf(' ', to) : -1;
    if (blank > from + PART * 0.6) to = blank;
    found.push(text.slice(from, to).trim());
    from = to;
  }
  return found.filter(Boolean);
}

/** Replaces each long document by its parts, in its place; all parts keep its id. */
export function expand(items: readonly BriefItem[]): BriefItem[] {
  return items.flatMap((item) => {
    if (item.kind !== 'document' || item.part) return [item];
    const rec = item.rec as BriefItem['rec'] & { extractedText?: string; name?: string; filename?: string };
    const pieces = parts(rec.extractedText ?? '');
    if (pieces.length < 2) return [item];
    const title = rec.name || rec.filename || '(untitled)';
    return pieces.map((extractedText, at) => {
      const name = `${title} (part ${at + 1} of ${pieces.length})`;
      return { ...item, part: at + 1, rec: { ...rec, extractedText, name } };
    });
  });
}
