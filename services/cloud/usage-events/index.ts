// Takes the events that installs tell of, such as a start of the app. Nobody proves who they are: nothing is worked out from
// them but sums.
import { z } from 'zod';
import { cloudPaths } from '#core/shared/addresses.ts';
import { forAnyone, type CloudService } from '../cloud.ts';

const dayMs = 86_400_000;
const keptDays = 180;

export const usageEvents: CloudService = {
  tables: 'CREATE TABLE IF NOT EXISTS usage_events (n INTEGER PRIMARY KEY, at INTEGER NOT NULL, event TEXT NOT NULL, sent TEXT NOT NULL);',
  endpoints: [
    forAnyone(
      { method: 'POST', path: cloudPaths.usageEventsUrl, maxBytes: 10_000 },
      z.looseObject({ event: z.string().min(1).max(100) }),
      (sent, { db, now }) => {
        db.prepare('INSERT INTO usage_events (at, event, sent) VALUES (?, ?, ?)').run(now(), sent.event, JSON.stringify(sent));
        return { ok: true };
      },
    ),
  ],
  start({ db, now, every }) {
    every('old usage events', dayMs, () => db.prepare('DELETE FROM usage_events WHERE at < ?').run(now() - keptDays * dayMs));
  },
};
