import { ask } from '#core/page/ask.ts';
import type { TypeDefinition } from '#records/shared/type-definition.ts';
import { typeList } from '#records/shared/type-routes.ts';

/** The definitions of the types that users, packs and imports brought, as last read. */
export const _edtDefByType: { [type: string]: TypeDefinition | null } = {};

export function _edtDef(type: string): TypeDefinition | null {
  return Object.hasOwn(_edtDefByType, type) ? (_edtDefByType[type] ?? null) : null;
}

/** Reads the definitions; what can't be read stays as it was known. */
export async function loadTypeDefinitions(): Promise<void> {
  const answer = await ask(typeList, {});
  if (answer.ok) Object.assign(_edtDefByType, answer.types);
}
