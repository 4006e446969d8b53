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
  write(account: string, folder: string, place: Place): void;
  /** Takes messages that are stored now out of what is pending. */
  done(account: string, folder: string, ids: string[]): void;
}

export function openPlaces(store: Store): Places {
  store.rawExec(`CREATE TABLE IF NOT EXISTS _mail_places (account TEXT, folder TEXT, validity TEXT, next INTEGER, mark TEXT,
    PRIMARY KEY (account, folder)) WITHOUT ROWID;
    CREATE TABLE IF NOT EXISTS _mail_pending (account TEXT, folder TEXT, id TEXT, turn INTEGER, PRIMARY KEY (account, folder, id)) WITHOUT ROWID`);
  return {
    read(account, folder) {
      const [place] = store.rawAll<Place>('SELECT validity, next, mark FROM _mail_places WHERE account = ? AND folder = ?', [account, folder]);
      const pending = store.rawAll<{ id: string }>('SELECT id FROM _mail_pending WHERE account = ? AND folder = ? ORDER BY turn', [account, folder]);
      return place && { ...place, pending: pending.map(({ id }) => id) };
    },
    write(account, folder, { validity, next, mark, pending }) {
      store.rawRun('DELETE FROM _mail_pending WHERE account = ? AND folder = ?', [account, folder]);
      store.rawRun('INSERT INTO _mail_pending SELECT ?, ?, value, key FROM json_each(?)', [account, folder, JSON.stringify(pending)]);
      // Last: were the app to stop before it, the messages would be listed again.
      store.rawRun('INSERT OR REPLACE INTO _mail_places VALUES (?, ?, ?, ?, ?)', [account, folder, validity, next, mark]);
    },
    done(account, folder, ids) {
      store.rawRun('DELETE FROM _mail_pending WHERE account = ? AND folder = ? AND id IN (SELECT value FROM json_each(?))', [account, folder, JSON.stringify(ids)]);
    },
  };
}
