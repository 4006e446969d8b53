/** Any value as a text of at most this length; empty for a missing one. */
export function cut(value: unknown, most: number): string {
  return String(value ?? '').slice(0, most);
}

/** The opening of a text of at most this length. It ends with a whole sentence or line where one ends late enough, else with a whole word. */
export function openingOf(text: string, most: number): string {
  if (text.length <= most) return text;
  const start = text.slice(0, most - 2);
  const end = Math.max(start.lastIndexOf('. '), start.lastIndexOf('\n'));
  return `${end > most * 0.6 ? start.slice(0, end + 1).trim() : start.replace(/\s+\S{0,30}$/, '')} …`;
}

/** The first entries of what should be a list, without its holes. */
export function firstOf<Item>(list: readonly Item[] | null | undefined, most: number): NonNullable<Item>[] {
  return Array.isArray(list) ? (list as Item[]).slice(0, most).filter((item) => item !== null && item !== undefined) : [];
}
