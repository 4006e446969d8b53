import { labelOf } from './columns.ts';

/** The new names of fields, by the old ones. */
export type NewNames = { readonly [from: string]: string };

export function newNameOf(names: NewNames, field: string): string {
  return Object.hasOwn(names, field) ? names[field]! : field;
}

export function withNewKeys<Value>(names: NewNames, given: { readonly [field: string]: Value }): { [field: string]: Value } {
  return Object.fromEntries(Object.entries(given).map(([field, value]) => [newNameOf(names, field), value]));
}

/** What is kept of a field, under its new name. A label that only said the old one says the new one; one of the user's own stays. */
export function underNewName<Kept extends { key?: string; label?: string }>(names: NewNames, kept: Kept): Kept {
  const { key = '', label } = kept;
  const to = newNameOf(names, key);
  return to === key ? kept : { ...kept, key: to, ...(label === labelOf(key) && { label: labelOf(to) }) };
}

/** The fields that stand under another name in the place where they stood; a field that only moved has its name still. */
export function renamedFields(before: readonly string[], now: readonly string[]): NewNames {
  const names: { [from: string]: string } = {};
  before.forEach((field, at) => {
    if (now.includes(field) || !at) return;
    const to = now[now.indexOf(newNameOf(names, before[at - 1]!)) + 1];
    if (to && !before.includes(to)) names[field] = to;
  });
  return names;
}
