import type { App } from '#core/server/app.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import { teammates } from '#team/sync/server/door.ts';

const day = 86_400_000;
const startFields = { activity: 'meetingStart', meeting: 'startsAt' } as const;

/** The ids of what the user has between two moments, found by index; a start written with a zone of its own stands up to a day from its place. */
export function startingBetween(
  { store, use }: Pick<App, 'store' | 'use'>,
  type: keyof typeof startFields,
  from: number,
  to: number,
): string[] {
  const field = startFields[type];
  store.ensureTable(type);
  const range = [from - day, to + day].map((at) => new Date(at).toISOString());
  const found = store.rawAll<{ id: string; start: string; colleague: string | null }>(
    `SELECT id, ${indexedValue(field)} AS start, ${indexedValue('syncedFromInstall')} AS colleague
      FROM "${type}" WHERE ${indexedValue(field)} BETWEEN ? AND ?`,
    range,
  );
  // A colleague's meeting takes none of the user's time.
  const own = use(teammates).ownInstalls();
  const isInside = (start: number): boolean => start >= from && start <= to;
  return found.filter(({ start, colleague }) => isInside(Date.parse(start)) && (!colleague || own.has(colleague))).map(({ id }) => id);
}
