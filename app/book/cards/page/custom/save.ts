import { ask } from '#core/page/ask.ts';
import { showToast } from '#core/page/toast.ts';
import type { TableName } from '#core/shared/records.ts';
import { saveFieldValue } from '#book/records/shared/record-routes.ts';
import { openRecord } from './registry.ts';

let last: Promise<unknown> = Promise.resolve();
/** What was stored before each list that could not be: to the next save, all that was changed since is new. */
const unsaved = new WeakMap<unknown[], unknown[]>();

function storedBefore(list: unknown[] | undefined): unknown[] | undefined {
  const earlier = list && unsaved.get(list);
  return earlier ? storedBefore(earlier) : list;
}

/**
 * Stores one field of a record, one save after another, and says when that fails. Only the record it was sent for gets the
 * value. A list comes with what it held before the change.
 */
export async function storeValue(entityType: string, entityId: string, key: string, value: unknown, before?: unknown[]): Promise<boolean> {
  const saved = last.then(() =>
    ask(saveFieldValue, { entityType: entityType as TableName, entityId, key, value, before: storedBefore(before) }),
  );
  last = saved;
  const answer = await saved;
  if (!answer.ok) showToast({ kind: 'error', title: answer.error || 'Could not save' });
  if (!answer.ok && before && Array.isArray(value)) unsaved.set(value, before);
  const open = answer.ok && openRecord(entityType, entityId);
  // A list that was changed again meanwhile is sent again too.
  if (open && (!before || open.record[key] === value)) open.record[key] = answer.value ?? value;
  return answer.ok;
}
