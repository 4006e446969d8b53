import { z } from 'zod';
import { cloudPaths } from '#core/shared/addresses.ts';
import { forInstalls, operation, type Endpoint } from '../cloud.ts';

const dayMs = 86_400_000;
const keptDays = 90;

export const sendTurnTables = `
  -- Who may send a mail that waits: copies of one install on several computers all hold it.
  CREATE TABLE IF NOT EXISTS transport_turns (email TEXT NOT NULL, mail TEXT NOT NULL, turn TEXT NOT NULL, at INTEGER NOT NULL, PRIMARY KEY (email, mail));`;

const short = z.string().min(1).max(100);

export const sendTurns: Endpoint[] = [
  forInstalls(
    operation(cloudPaths.transportProxyUrl, 'takeSendTurn'),
    { mail: short, turn: short },
    ({ mail, turn }, { db, now }, { email }) => {
      db.prepare('DELETE FROM transport_turns WHERE email = ? AND at < ?').run(email, now() - keptDays * dayMs);
      db.prepare('INSERT OR IGNORE INTO transport_turns VALUES (?, ?, ?, ?)').run(email, mail, turn, now());
      const taken = db.prepare('SELECT turn FROM transport_turns WHERE email = ? AND mail = ?').pluck().get(email, mail);
      return { ok: true, isYours: taken === turn };
    },
  ),
];
