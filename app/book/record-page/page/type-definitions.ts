import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { typeList } from '#book/records/shared/type-routes.ts';

/** Reads what the registry says of record types; what can't be read stays as it was known. */
export async function loadTypeDefinitions(): Promise<void> {
  const answer = await ask(typeList, {});
  if (answer.ok) Object.assign(on._edtDefByType, answer.types);
}
