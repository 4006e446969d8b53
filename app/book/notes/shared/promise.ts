import type { Activity } from './activity.ts';
import type { Note } from './note.ts';

const before = 'Act-';
const beforeLogged = 'Log-';

/** The task that a note's promise became; a note has one at most. */
export function promisedActivityId({ id }: Pick<Note, 'id'>): string {
  return before + id;
}

/** The call or meeting that a note tells of; a note has one at most. */
export function loggedActivityId({ id }: Pick<Note, 'id'>): string {
  return beforeLogged + id;
}

/** The note that an activity was derived from; undefined for any other activity. */
export function noteBehind({ id, source }: Pick<Activity, 'id' | 'source'>): string | undefined {
  const prefix = source === 'note' && [before, beforeLogged].find((one) => id.startsWith(one));
  return prefix ? id.slice(prefix.length) : undefined;
}
