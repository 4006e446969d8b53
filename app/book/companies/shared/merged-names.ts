import { comparable } from '#book/records/shared/comparable.ts';
import { displayName } from '#book/records/shared/record-name.ts';

type Named = { readonly _mergedNames?: unknown };

/** The names of the companies that were merged into this one. A list that still has them means this one. */
export function mergedNames({ _mergedNames }: Named): string[] {
  // Read as one of a few fields, it is a text.
  return typeof _mergedNames === 'string' ? (JSON.parse(_mergedNames || '[]') as string[]) : ((_mergedNames as string[] | undefined) ?? []);
}

/** What the one that stays remembers once the other is merged into it. */
export function namesAfterMerge(keeper: Named, merged: Named): string[] {
  const own = comparable(displayName('company', keeper));
  const names = [...mergedNames(keeper), ...mergedNames(merged), displayName('company', merged)];
  return [...new Map(names.map((name) => [comparable(name), name]))].flatMap(([key, name]) => (key && key !== own ? name : []));
}
