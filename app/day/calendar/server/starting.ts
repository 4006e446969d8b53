import type { Store } from '#core/server/store.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';

const day = 86_400_000;
const startFields = { activity: 'meetingStart', meeting: 'startsAt' } as const;

/** The ids of what begins between two moments, found by index; a start written with a zone of its own stands up to a day from its place. */
export function startingBetween(store: Store, type: keyof typeof startFields, from: number, to: number): string[] {
  const field = startFields[type];
  store.ensureTable(type);
  const range = [from - day, to + day].map((at) => new Date(at).toISOString());
  const found = store.rawAll<{ id: string; start: string }>(
    `SELECT id, ${indexedValue(field)} AS start FROM "${type}" WHERE ${indexedValue(field)} BETWEEN ? AND ?`,
    range,
  );
  const isInside = (start: number): boolean => start >= from && start <= to;
  return found.filter(({ start }) => isInside(Date.parse(start))).map(({ id }) => id);
}
