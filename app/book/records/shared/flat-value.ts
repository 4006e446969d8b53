import type { Fields } from './first-text.ts';

const has = (item: unknown, ...keys: string[]): boolean =>
  Boolean(item) && typeof item === 'object' && keys.every((key) => key in (item as object));
const plain = (item: unknown): string => (item && typeof item === 'object' ? JSON.stringify(item) : String(item ?? ''));

/** The value of a custom card's field in one line, for a model to read: a checklist, links, a table or anything else. */
export function _ccFlattenServer(value: unknown): string {
  if (!Array.isArray(value)) return plain(value);
  const [first] = value as unknown[];
  const items = value.map((item): Fields => Object(item));
  if (has(first, 't', 'done')) {
    const done = items.filter((item) => item['done']).length;
    return `${items.map((item) => `[${item['done'] ? 'x' : ' '}] ${plain(item['t'])}`).join('; ')} (${done}/${items.length} done)`;
  }
  if (has(first, 'url')) return items.map(({ label, url }) => (label ? `${label} (${plain(url)})` : plain(url))).join('; ');
  if (Array.isArray(first)) return value.map((row) => [row].flat().map(plain).join(' | ')).join('  ;  ');
  return value.map(plain).join('; ');
}
