import { comparable } from '#book/records/shared/comparable.ts';
import { displayName } from '#book/records/shared/record-name.ts';

/** The names of the companies that were merged into this one. A list that still has them means this one. */
export function mergedNames(company: object): string[] {
  const names: unknown = Reflect.get(company, '_mergedNames');
  // Read as one of a few fields, it is a text.
  return typeof names === 'string' ? (JSON.parse(names || '[]') as string[]) : ((names as string[] | undefined) ?? []);
}

/** What the one that stays remembers once the other is merged into it. */
export function namesAfterMerge(keeper: object, merged: object): string[] {
  const own = comparable(displayName('company', keeper));
  const names = [...mergedNames(keeper), ...mergedNames(merged), displayName('company', merged)];
  return [...new Map(names.map((name) => [comparable(name), name]))].flatMap(([key, name]) => (key && key !== own ? name : []));
}
