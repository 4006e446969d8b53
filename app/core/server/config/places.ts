export type Fields = Record<string | symbol, unknown>;
export const isObject = (value: unknown): value is Fields => typeof value === 'object' && value !== null;

/**
 * Calls `work` with each object that may hold the last key of `place`, which is written `key`, `key.inner` or
 * `list[].field`, and with the object that stands for it in `beside`, an older copy of the same tree.
 */
export function eachHolder(
  root: unknown,
  place: string,
  work: (holder: Fields, key: string, beside?: Fields) => void,
  beside?: unknown,
): void {
  const [step = '', ...rest] = place.split('.');
  if (!isObject(root)) return;
  const old = isObject(beside) ? beside : undefined;
  if (!rest.length) return work(root, step, old);
  const key = step.replace(/\[\]$/, '');
  const inner = root[key];
  if (key === step) return eachHolder(inner, rest.join('.'), work, old?.[key]);
  if (Array.isArray(inner)) for (const item of inner) eachHolder(item, rest.join('.'), work, sameIn(old?.[key], item));
}

/** The element that names the same thing: a list may have been sorted or shortened since. */
function sameIn(list: unknown, item: Fields): unknown {
  const name = (value: Fields): string =>
    String(['id', 'email', 'account', 'name', 'url'].map((key) => value?.[key]).find(Boolean) ?? '').toLowerCase();
  return Array.isArray(list) && isObject(item) && name(item) ? list.find((old) => name(old) === name(item)) : undefined;
}

/** Changes each text at `key`, in whatever depth below it: a credential may be a text, a list or an object of them. */
export function changeTexts(holder: Fields, key: string, change: (text: string, holder: Fields, key: string) => string): void {
  const value = holder[key];
  if (isObject(value)) for (const inner of Object.keys(value)) changeTexts(value, inner, change);
  else if (typeof value === 'string' && value) holder[key] = change(value, holder, key);
}

/** A copy that shares nothing which a caller could change. */
export function copyOf<Value>(value: Value): Value {
  if (Array.isArray(value)) return value.map(copyOf) as Value;
  if (!isObject(value)) return value;
  const copy: Fields = { ...value };
  for (const key of Object.keys(copy)) copy[key] = copyOf(copy[key]);
  return copy as Value;
}
