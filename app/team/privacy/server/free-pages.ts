import { pause } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';

/** What one write may hold the server with, and how many of them the log takes before it is moved on. */
const pagesAtOnce = 64;
const writesInLog = 16;

/**
 * Writes zeros over what the database keeps of removed rows: its free pages, and then its log. Within the pages in use
 * SQLite does so with every change.
 */
export async function clearFreePages(store: Store): Promise<void> {
  const read = (pragma: string): number => Number(Object.values(store.sidePrepare(`PRAGMA ${pragma}`).all()[0] ?? {})[0] ?? 0);
  const room = read('page_size') - 4;
  store.sideExec('DROP TABLE IF EXISTS _zeros; CREATE TABLE _zeros (n INTEGER PRIMARY KEY, bytes BLOB)');
  const fill = store.sidePrepare('INSERT INTO _zeros (bytes) VALUES (zeroblob(?))');
  let writes = 0;
  /** Else the log would be long at the end, and moving all of it at once would hold everybody up. */
  const breathe = (): Promise<void> | undefined => {
    if (++writes % writesInLog === 0) read('wal_checkpoint(PASSIVE)');
    return pause();
  };
  for (let free = read('freelist_count'); free > 0; free = read('freelist_count')) {
    fill.run(Math.min(free, pagesAtOnce) * room);
    await breathe();
  }
  // The end of a page that was not filled up is cleared as it is given back.
  store.sideExec('PRAGMA secure_delete = ON');
  const empty = store.sidePrepare('DELETE FROM _zeros WHERE n = (SELECT min(n) FROM _zeros)');
  while (empty.run()) await breathe();
  store.sideExec('DROP TABLE _zeros; PRAGMA secure_delete = FAST');
  store.sidePrepare('PRAGMA wal_checkpoint(TRUNCATE)').all();
}
