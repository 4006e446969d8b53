import type { AnyRecord } from '#core/shared/records.ts';
import { _recKey } from '../../shared/cell-value.ts';
import { _entityFullRows, _entityRows, changesInPlace } from '../grid/state.ts';

/** The copies of a record among the rows that this window holds. */
function heldCopies(type: string, id: string): Set<AnyRecord> {
  const lists = [_entityFullRows[type] ?? [], _entityRows[type] ?? []];
  return new Set(lists.flatMap((rows) => rows.find((row) => row.id === id) ?? []));
}

/** Shows a value in the rows that this window holds, and gives the way to take it back. */
export function showLocally(type: string, id: string, field: string, value: unknown): () => void {
  const before = [...heldCopies(type, id)].map((row) => {
    const key = _recKey(row, field) ?? field;
    const was = row[key];
    row[key] = value;
    return () => void (row[key] = was);
  });
  const changed = (): void => void (changesInPlace[type] = (changesInPlace[type] ?? 0) + 1);
  changed();
  return () => {
    for (const takeBack of before) takeBack();
    changed();
  };
}

/** Puts a saved value into the rows that this window holds. */
export function _updateLocalRecord(type: string, entityId: string, field: string, value: unknown): void {
  showLocally(type, entityId, field, value);
}
