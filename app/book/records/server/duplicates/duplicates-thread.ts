import Database from 'better-sqlite3';
import { answerThread } from '#core/server/thread.ts';
import { findGroups } from './find-groups.ts';
import { personPlaces, type PersonType } from './person-places.ts';

export type DuplicatesJob =
  | { op: 'groups'; path: string; type: string; numberField: string }
  | { op: 'people'; path: string; type: PersonType };

/** Groups as the JSON text of a list, people as the places of their keys. */
function run(job: DuplicatesJob): Uint8Array<ArrayBuffer> | Float64Array<ArrayBuffer> {
  const db = new Database(job.path, { readonly: true });
  try {
    return job.op === 'people'
      ? personPlaces(db, job.type)
      : new TextEncoder().encode(JSON.stringify(findGroups(db, job.type, job.numberField)));
  } finally {
    db.close();
  }
}
await answerThread(run, (answer) => [answer.buffer]);
