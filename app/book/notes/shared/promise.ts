import type { Activity } from './activity.ts';
import type { Note } from './note.ts';

const before = 'Act-';

/** The task that a note's promise became; a note has one at most. */
export function promisedActivityId({ id }: Pick<Note, 'id'>): string {
  return before + id;
}

/** The note whose promise a task is; undefined for any other activity. */
export function noteBehind({ id, source }: Pick<Activity, 'id' | 'source'>): string | undefined {
  return source === 'note' && id.startsWith(before) ? id.slice(before.length) : undefined;
}
