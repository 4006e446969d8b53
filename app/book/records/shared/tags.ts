import type { Fields } from './first-text.ts';

/** Tags as a list; imports keep them, and people type them, as one text with commas. Other systems put semicolons between. */
export function tagsIn(tags: unknown): string[] {
  const all = Array.isArray(tags) ? tags.map(String) : String(tags ?? '').split(/[,;]/);
  return all.map((tag) => tag.trim()).filter(Boolean);
}

/** Each tag once, whatever its capitals. */
export function uniqueTags(tags: readonly string[]): string[] {
  const byKey = new Map<string, string>();
  for (const tag of tags) if (!byKey.has(tag.toLowerCase())) byKey.set(tag.toLowerCase(), tag);
  return [...byKey.values()];
}

/** A record whose tags are the text that people read and type. */
export const withTagsWritten = (record: Fields): Fields =>
  Array.isArray(record['tags']) ? { ...record, tags: record['tags'].join(', ') } : record;
