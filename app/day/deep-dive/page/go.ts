import { on } from '#core/page/handlers.ts';
import { _ddState } from './state.ts';

/** Opens the Deep Dive on a record. */
export async function _ddOpenFor(entityType: string, companyId: string): Promise<void> {
  if (_ddState.entityType !== entityType) Object.assign(_ddState, { entityType, companies: [] });
  Object.assign(_ddState, { companyId, record: undefined });
  await on.goPanel('deepdive');
}
