import type { Answered } from '../feature.ts';

export interface Found {
  entry: Answered;
  /** What the path itself says: the values of its `:name` parts. */
  named: Record<string, string>;
}
export type Router = (method: string, path: string) => Found | undefined;

/** A fixed path beats a pattern; two answers to one route stop the start. */
export function makeRouter(entries: Answered[]): Router {
  const fixed = new Map<string, Found>();
  const patterns = new Map<string, { test: RegExp; entry: Answered }[]>();
  const seen = new Set<string>();
  for (const entry of entries) {
    const key = `${entry.method} ${entry.path.replace(/:\w+/g, ':')}`;
    if (seen.has(key)) throw new Error(`two answers to ${entry.method} ${entry.path}`);
    seen.add(key);
    if (!entry.path.includes(':')) {
      fixed.set(key, { entry, named: {} });
      continue;
    }
    const source = entry.path.replace(/[.*+?^${}()|[\]\\]/g, '\\$&').replace(/:(\w+)/g, '(?<$1>[^/]+)');
    patterns.set(entry.method, [...(patterns.get(entry.method) ?? []), { test: new RegExp(`^${source}$`), entry }]);
  }
  return (method, path) => {
    const exact = fixed.get(`${method} ${path}`);
    if (exact) return exact;
    for (const { test, entry } of patterns.get(method) ?? []) {
      const match = test.exec(path);
      if (match) return { entry, named: Object.fromEntries(Object.entries(match.groups ?? {}).map(([name, text]) => [name, decodeURIComponent(text)])) };
    }
    return undefined;
  };
}
