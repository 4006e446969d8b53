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
}

type Row = Omit<Place, 'pending'> & { pending: string };

export function openPlaces(store: Store): Places {
  store.rawExec(`CREATE TABLE IF NOT EXISTS _mail_places (account TEXT, folder TEXT, validity TEXT, next INTEGER, mark TEXT, pending TEXT,
    PRIMARY KEY (account, folder)) WITHOUT ROWID`);
  return {
    read(account, folder) {
      const [row] = store.rawAll<Row>('SELECT validity, next, mark, pending FROM _mail_places WHERE account = ? AND folder = ?', [account, folder]);
      return row && { ...row, pending: JSON.parse(row.pending) as string[] };
    },
    write(account, folder, { validity, next, mark, pending }) {
      store.rawRun('INSERT OR REPLACE INTO _mail_places VALUES (?, ?, ?, ?, ?, ?)', [account, folder, validity, next, mark, JSON.stringify(pending)]);
    },
  };
}
