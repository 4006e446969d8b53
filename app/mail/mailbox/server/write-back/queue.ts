import type { App } from '#core/server/app.ts';
import type { Email, EmailSend } from '../../shared/message.ts';
import { recentWrites, type MailAction } from '../door.ts';

/** Something that was done to a mail here and is to be done in its mailbox. */
export interface Entry {
  id: string;
  action: MailAction;
  /** When it was done here. */
  at: number;
}
/** Does in the mailboxes what they can be reached for, in the order of the entries, and names what needs no other try. */
type Flush = (entries: Entry[], done: (written: Entry[]) => void) => Promise<void>;

/** One way to the mailboxes. */
export interface WriteWay {
  /** Nothing for a mail that can't be found again this way. */
  write(mail: Email | EmailSend, action: MailAction): void;
  retry(): void;
}

export interface WriteQueue {
  add(entry: Omit<Entry, 'at'>): void;
  /** The line may be back: what waits goes now. */
  retry(): void;
}

const quietMs = 1500;
/** As often as the mailboxes are read. */
const retryMs = 2 * 60_000;
/** After a week the mailbox has a history of its own. */
const keptMs = 7 * 24 * 3_600_000;

// Kept beside the records: what was done on a train is done in the mailbox once there is a line, also when the app was closed before.
const table = `CREATE TABLE IF NOT EXISTS _mail_writes (turn INTEGER PRIMARY KEY AUTOINCREMENT, way TEXT, id TEXT, action TEXT, at INTEGER)`;

/** Gathers entries and hands them on together, once none has come for a moment: a burst of clicks is one batch. */
export function makeQueue({ store, use, now, after }: App, way: string, flush: Flush): WriteQueue {
  store.rawExec(table);
  const waiting = (): (Entry & { turn: number })[] =>
    store.rawAll('SELECT turn, id, action, at FROM _mail_writes WHERE way = ? ORDER BY turn', [way]);
  let lastAt = 0;
  let dueAt = Infinity;
  let isFlushing = false;

  function done(written: readonly Entry[]): void {
    const turns = JSON.stringify(written.map((entry) => (entry as Entry & { turn: number }).turn));
    store.rawRun('DELETE FROM _mail_writes WHERE turn IN (SELECT value FROM json_each(?))', [turns]);
    const left = new Set(waiting().map(({ id }) => id));
    for (const { id } of written) if (!left.has(id)) use(recentWrites).done(id);
  }
  async function send(): Promise<void> {
    // A clock that was set back holds nothing up.
    lastAt = Math.min(lastAt, now());
    const quietIn = lastAt + quietMs - now();
    if (isFlushing || quietIn > 0) return wake(isFlushing ? quietMs : quietIn);
    store.rawRun('DELETE FROM _mail_writes WHERE way = ? AND at < ?', [way, now() - keptMs]);
    const entries = waiting();
    if (!entries.length) return;
    isFlushing = true;
    try {
      await flush(entries, done);
    } finally {
      isFlushing = false;
      if (waiting().length) wake(retryMs);
    }
  }
  function wake(ms: number): void {
    const at = now() + ms;
    if (at >= dueAt) return;
    dueAt = at;
    after(`the write-back to ${way}`, ms, () => {
      // Something came up that could not wait so long.
      if (dueAt !== at) return undefined;
      dueAt = Infinity;
      return send();
    });
  }
  return {
    add({ id, action }) {
      lastAt = now();
      use(recentWrites).queued(id);
      store.rawRun('INSERT INTO _mail_writes (way, id, action, at) VALUES (?, ?, ?, ?)', [way, id, action, lastAt]);
      wake(quietMs);
    },
    retry() {
      const entries = waiting();
      for (const { id } of entries) use(recentWrites).queued(id);
      if (entries.length) wake(0);
    },
  };
}

const passing = new Set([undefined, 401, 429, 502, 503, 504]);

/** Passes over what a service won't do, such as a change to a message that it has no more. What may work later fails. */
export function unlessPassing(error: Error & { status?: number }): undefined {
  if (passing.has(error.status)) throw error;
}
