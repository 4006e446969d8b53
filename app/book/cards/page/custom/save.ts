import { ask } from '#core/page/ask.ts';
import { replaceText } from '#core/page/replace-text.ts';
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

/** The lists that are on their way to the server, by their field: the record may be read again before they are there. */
const underWay = new Map<string, unknown[]>();
const fieldOf = (type: string, id: string, key: string): string => `${type} ${id} ${key}`;

export function listUnderWay(type: string, id: string, key: string): unknown[] | undefined {
  return underWay.get(fieldOf(type, id, key));
}

/**
 * Stores one field of a record, one save after another, and says when that fails. Only the record it was sent for gets the
 * value. A list or a long text comes with what it held before the change.
 */
export async function storeValue(
  entityType: string,
  entityId: string,
  key: string,
  value: unknown,
  before?: unknown[] | string,
): Promise<boolean> {
  const sent = { entityType: entityType as TableName, entityId, key, value };
  const saved = last.then(() =>
    replaceText(typeof before === 'string' ? before : storedBefore(before), (then) => ask(saveFieldValue, { ...sent, before: then })),
  );
  last = saved;
  const field = fieldOf(entityType, entityId, key);
  if (Array.isArray(value)) underWay.set(field, value);
  const answer = await saved;
  const isLatest = underWay.get(field) === value && underWay.delete(field);
  if (!answer.ok) showToast({ kind: 'error', title: answer.error || 'Could not save' });
  if (!answer.ok && Array.isArray(before) && Array.isArray(value)) unsaved.set(value, before);
  const open = answer.ok && openRecord(entityType, entityId);
  // A list that was changed again meanwhile is sent again too.
  if (open && (!Array.isArray(before) || isLatest || open.record[key] === value)) open.record[key] = answer.value ?? value;
  return answer.ok;
}
