import type { Store } from '#core/server/store.ts';

/** How far a folder of a mailbox has been read. */
export interface Place {
  /** An IMAP folder's UIDVALIDITY: under another one the server has numbered its messages anew. */
  validity: string;
  /** The number that the next new message of an IMAP folder will have. */
  next: number;
  /** By which the mailbox tells what has changed since. */
  mark: string;
  /** Messages seen but not stored yet, the newest first: what a broken connection leaves to the next sync. */
  pending: string[];
}

export interface Places {
  read(account: string, folder: string): Place | undefined;
  /** The folders that were read. */
  folders(account: string): (Pick<Place, 'validity' | 'next'> & { folder: string })[];
  /** How many messages a folder held at the last look; nothing when the app has not looked yet since its start. */
  held(account: string, folder: string): number | undefined;
  hold(account: string, folder: string, count: number): void;
  /** A folder that is gone. */
  forget(account: string, folder: string): void;
  write(account: string, folder: string, place: Place): void;
  /** The next sync reads every folder as a first one does, and stores nothing twice. */
  readAnew(): void;
  /** Takes messages that are stored now out of what is pending. */
  done(account: string, folder: string, ids: string[]): void;
  /** The connection broke at this message. After three times it is tried once an hour, so that it holds up no other for long. */
  failed(account: string, folder: string, id: string): void;
  /** Only the mail of contacts is taken, and the sender of this message is none. */
  leaveOut(account: string, folder: string, id: string, sender: string): void;
  /** Has the messages that were left out read after all, where their sender is wanted now. */
  takeUp(isWanted: (sender: string) => boolean): void;
}

const tables = `
  CREATE TABLE IF NOT EXISTS _mail_places (account TEXT, folder TEXT, validity TEXT, next INTEGER, mark TEXT, PRIMARY KEY (account, folder)) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS _mail_pending (account TEXT, folder TEXT, id TEXT, turn INTEGER, tries INTEGER DEFAULT 0, due INTEGER DEFAULT 0,
    PRIMARY KEY (account, folder, id)) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS _mail_left_out (account TEXT, folder TEXT, id TEXT, sender TEXT, PRIMARY KEY (account, folder, id))`;
const ofFolder = 'account = ? AND folder = ?';
const hourMs = 60 * 60_000;
/** Of the messages that were left out, so many are remembered, the latest. */
const mostLeftOut = 2000;

export function openPlaces(store: Store): Places {
  store.rawExec(tables);
  const counts = new Map<string, number>();
  const keyOf = (account: string, folder: string): string => JSON.stringify([account, folder]);
  return {
    held: (account, folder) => counts.get(keyOf(account, folder)),
    hold: (account, folder, count) => void counts.set(keyOf(account, folder), count),
    read(account, folder) {
      const [place] = store.rawAll<Place>(`SELECT validity, next, mark FROM _mail_places WHERE ${ofFolder}`, [account, folder]);
      const due = [account, folder, Date.now()];
      const pending = store.rawAll<{ id: string }>(`SELECT id FROM _mail_pending WHERE ${ofFolder} AND due <= ? ORDER BY tries, turn`, due);
      return place && { ...place, pending: pending.map(({ id }) => id) };
    },
    folders: (account) => store.rawAll('SELECT folder, validity, next FROM _mail_places WHERE account = ?', [account]),
    forget(account, folder) {
      for (const table of ['_mail_places', '_mail_pending', '_mail_left_out'])
        store.rawRun(`DELETE FROM ${table} WHERE ${ofFolder}`, [account, folder]);
    },
    write(account, folder, { validity, next, mark, pending }) {
      const [before] = store.rawAll<Place>(`SELECT validity FROM _mail_places WHERE ${ofFolder}`, [account, folder]);
      if (before && before.validity !== validity)
        for (const table of ['_mail_pending', '_mail_left_out']) store.rawRun(`DELETE FROM ${table} WHERE ${ofFolder}`, [account, folder]);
      const [first] = store.rawAll<{ turn: number }>(`SELECT coalesce(min(turn), 0) AS turn FROM _mail_pending WHERE ${ofFolder}`, [
        account,
        folder,
      ]);
      store.rawRun('INSERT OR IGNORE INTO _mail_pending (account, folder, id, turn) SELECT ?, ?, value, key + ? FROM json_each(?)', [
        account,
        folder,
        first!.turn - pending.length,
        JSON.stringify(pending),
      ]);
      // Last: were the app to stop before it, the messages would be listed again.
      store.rawRun('INSERT OR REPLACE INTO _mail_places VALUES (?, ?, ?, ?, ?)', [account, folder, validity, next, mark]);
    },
    readAnew: () => store.rawRun('DELETE FROM _mail_places'),
    done(account, folder, ids) {
      store.rawRun(`DELETE FROM _mail_pending WHERE ${ofFolder} AND id IN (SELECT value FROM json_each(?))`, [
        account,
        folder,
        JSON.stringify(ids),
      ]);
    },
    failed(account, folder, id) {
      const later = [Date.now() + hourMs, account, folder, id];
      store.rawRun(`UPDATE _mail_pending SET tries = tries + 1, due = iif(tries < 2, 0, ?) WHERE ${ofFolder} AND id = ?`, later);
    },
    leaveOut(...message) {
      store.rawRun('INSERT OR REPLACE INTO _mail_left_out VALUES (?, ?, ?, ?)', message);
      store.rawRun('DELETE FROM _mail_left_out WHERE rowid <= (SELECT max(rowid) FROM _mail_left_out) - ?', [mostLeftOut]);
    },
    takeUp(isWanted) {
      const senders = store.rawAll<{ sender: string }>('SELECT DISTINCT sender FROM _mail_left_out').map(({ sender }) => sender);
      const wanted = senders.filter(isWanted);
      if (!wanted.length) return;
      const theirs = 'FROM _mail_left_out WHERE sender IN (SELECT value FROM json_each(?))';
      const given = [JSON.stringify(wanted)];
      store.rawRun(`INSERT OR IGNORE INTO _mail_pending (account, folder, id, turn) SELECT account, folder, id, -rowid ${theirs}`, given);
      store.rawRun(`DELETE ${theirs}`, given);
    },
  };
}
