import Database from 'better-sqlite3';
import { openStore } from '#core/server/store/open.ts';
import { inTurns, type Figure } from './figure.ts';

const atOnce = 500;

/** The same records of the book, written through the store and by a bare upsert on a connection with the same settings. */
export async function writeFigure(dataDir: string): Promise<Figure> {
  const store = openStore(dataDir);
  const bare = new Database(store.path);
  bare.pragma('synchronous = NORMAL');
  // The store moves the log's pages on a thread of its own, for both.
  bare.pragma('wal_autocheckpoint = 0');
  const upsert = bare.prepare(
    `INSERT INTO company (id, data) VALUES (?, ?) ON CONFLICT (id) DO UPDATE SET data = excluded.data, updated_at = datetime('now')`,
  );
  const records = store.findLeanIds(
    'company',
    Array.from({ length: atOnce }, (_, at) => `company-${at * 190 + 1}`),
  );
  const texts = records.map((record) => [record.id, JSON.stringify(record)] as const);
  let round = 0;
  const { ours, floor } = await inTurns(
    15,
    async () => {
      round += 1;
      for (const record of records) await store.put('company', { ...record, icpScore: round });
    },
    () => {
      for (const [id, text] of texts) upsert.run(id, text);
    },
  );
  bare.close();
  store.close();
  const each = (ms: number): string => `${((ms / atOnce) * 1000).toFixed(1)} µs`;
  return {
    what: 'an audited write, beside a bare upsert',
    ours: each(ours),
    floor: each(floor),
    value: ours / floor,
    target: { atMost: 4 },
  };
}
