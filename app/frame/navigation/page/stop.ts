/** Where a window is or was: a page, or the page of one record. */
export type Stop = { kind: 'panel'; panel: string; label?: string } | { kind: 'entity'; type: string; id: string };

export function isSame(a: Stop | null | undefined, b: Stop | null | undefined): boolean {
  const key = (stop: object): string =>
    JSON.stringify(['kind', 'panel', 'type', 'id'].map((part) => String((stop as Record<string, unknown>)[part] ?? '')));
  return Boolean(a && b && key(a) === key(b));
}
