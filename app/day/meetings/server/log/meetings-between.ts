import type { Store } from '#core/server/store.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { isMeeting, windowOf } from '../../shared/log.ts';

const day = 86_400_000;

/** The meetings that begin between two moments, whoever's they are; found by index. */
export function meetingsBetween(store: Store, from: number, to: number): Activity[] {
  store.ensureTable('activity');
  // A start written with a zone of its own stands up to a day away from its place.
  const [first, last] = [from - day, to + day].map((at) => new Date(at).toISOString());
  const found = store.rawAll<{ id: string }>(
    `SELECT id FROM activity WHERE ${indexedValue('meetingStart')} BETWEEN ? AND ? ORDER BY rowid`,
    [first, last],
  );
  return store
    .findLeanIds(
      'activity',
      found.map(({ id }) => id),
    )
    .filter((meeting) => {
      const start = windowOf(meeting)?.start ?? NaN;
      return isMeeting(meeting) && start >= from && start <= to;
    });
}
