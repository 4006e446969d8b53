import { ask } from '#core/page/ask.ts';
import { leadDefinition } from '../shared/lead-definition.ts';
import type { TypeDefinition } from '../shared/type-definition.ts';
import { inSentence, pluralLabel, singularLabel } from '../shared/type-label.ts';
import { typeList } from '../shared/type-routes.ts';

/** The definitions of the record types that users, packs and imports brought, as last read. */
export const _edtDefByType: { [type: string]: TypeDefinition | null } = {};

/** The fixed definition of a built-in type that pages need a field list for. */
export function _builtinEntityDef(type: string): TypeDefinition | null {
  return type === 'lead' ? structuredClone(leadDefinition) : null;
}

export function _edtDef(type: string): TypeDefinition | undefined {
  return (Object.hasOwn(_edtDefByType, type) && _edtDefByType[type]) || undefined;
}

const followers: (() => unknown)[] = [];

let isRead = false;

/** Calls `work` each time the registry was read, and at once where it is known already. */
export function _edtFollow(work: () => unknown): void {
  followers.push(work);
  if (isRead) work();
}

/** Reads the registry again; what can't be read leaves the definitions as they were. */
export async function readTypes(): Promise<void> {
  const answer = await ask(typeList, {});
  if (!answer.ok) return;
  for (const type of Object.keys(_edtDefByType)) if (!Object.hasOwn(answer.types, type)) delete _edtDefByType[type];
  Object.assign(_edtDefByType, answer.types);
  isRead = true;
  for (const work of followers) work();
}

/** Ends once the registry was read; a page that needs the definitions may come before the menu has asked for them. */
export async function knowTypes(): Promise<void> {
  if (!isRead) await readTypes();
}

/** The tables whose records can be linked to others. */
export const linkableTables = (): string[] => ['company', 'contact', 'opportunity', 'lead', 'product', ...Object.keys(_edtDefByType)];

/** What a type's list is headed with. */
export function listLabel(type: string): string {
  return pluralLabel(type, _edtDef(type));
}

/** What one record of the type is called, and many, within a sentence. */
export function wordFor(type: string, count: number): string {
  const label = count === 1 ? singularLabel(type, _edtDef(type)) : listLabel(type);
  return inSentence(label, _edtDef(type));
}
