import { on } from '#core/page/handlers.ts';
import { readRef } from '#book/records/shared/ref-routes.ts';

/** Opens the record that a reference names; a text that names none opens nothing. */
export async function _refOpen(reference: string): Promise<void> {
  const [type, id] = readRef(reference) ?? [];
  if (!type || !id) return;
  try {
    await on._entityOpenLinked(type, id);
  } catch (error) {
    console.warn(`[page] ${reference} did not open:`, error);
  }
}
