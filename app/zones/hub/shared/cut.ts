/** Any value as a text of at most this length; empty for a missing one. */
export function cut(value: unknown, most: number): string {
  return String(value ?? '').slice(0, most);
}

/** The first entries of what should be a list, without its holes. */
export function firstOf<Item>(list: readonly Item[] | null | undefined, most: number): NonNullable<Item>[] {
  return Array.isArray(list) ? (list as Item[]).slice(0, most).filter((item) => item !== null && item !== undefined) : [];
}
