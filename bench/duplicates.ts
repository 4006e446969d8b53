import Database from 'better-sqlite3';
import type { App } from '#core/server/app.ts';
import { start } from '#core/server/start.ts';
import { features } from '#features.server.ts';
import { duplicates } from '#book/records/server/door.ts';
import { findGroups } from '../app/book/records/server/duplicates/find-groups.ts';
import { inTurns, ms, timed, type Figure } from './figure.ts';
import { watchHolds } from './processor.ts';

const key = 'bench';

export async function duplicateFigures(dataDir: string): Promise<Figure[]> {
  const app = await start(features, { dataDir, port: 0, key, log: () => {} });
  try {
    return [await checkFigure(app), await holdFigure(app), await growthFigure(app)];
  } finally {
    await app.close();
  }
}

/** Checks people whom nobody has met, each beside one read of a contact by its id. */
async function checkFigure({ store, use }: App): Promise<Figure> {
  const { _findDuplicates } = use(duplicates);
  const met = store.rawAll<{ id: string; first: string; last: string }>(
    `SELECT id, data ->> '$.firstName' AS first, data ->> '$.lastName' AS last FROM contact WHERE rowid % 500 = 0`,
  );
  const people = met.map(({ first, last }) => ({
    firstName: `${first.slice(1)}ovan`,
    lastName: `Mc${last}ski`,
    email: `${last}@new.example`,
  }));
  const { ours, floor } = await inTurns(
    15,
    async () => {
      for (const person of people) await _findDuplicates('contact', person);
    },
    () => {
      for (const { id } of met) store.rawAll('SELECT data FROM contact WHERE id = ?', [id]);
    },
  );
  const each = (ms: number): string => `${((ms / met.length) * 1000).toFixed(1)} µs`;
  return {
    what: 'the duplicate check of a new contact, in indexed reads',
    ours: each(ours),
    floor: each(floor),
    value: ours / floor,
    target: { atMost: 10 },
  };
}

/** The longest that the server was held while it grouped every contact. */
async function holdFigure({ port }: App): Promise<Figure> {
  const read = async (path: string): Promise<void> => {
    const answer = await fetch(`http://127.0.0.1:${port}${path}`, { headers: { 'x-zv-key': key } });
    await answer.body?.pipeTo(new WritableStream());
  };
  // The first request loads what sends it, in the same thread here.
  await read('/api/version');
  const held = watchHolds();
  const took = await timed(() => read('/api/dupes?type=contact'));
  return {
    what: 'the longest hold while all contacts are grouped',
    ours: `${ms(took)} in all`,
    value: held(),
    unit: 'ms',
    target: { atMost: 15 },
  };
}

/** Grouping all contacts, beside twice the time of half of them: a work that grows with the square would take twice as long. */
async function growthFigure({ store }: App): Promise<Figure> {
  const copyOf = (where: string): Database.Database => {
    const db = new Database(':memory:');
    db.exec(
      `ATTACH '${store.path}' AS book; CREATE TABLE contact (id TEXT PRIMARY KEY, data TEXT); INSERT INTO contact SELECT id, data FROM book.contact WHERE ${where}`,
    );
    return db;
  };
  const [all, half] = [copyOf('TRUE'), copyOf('rowid % 2')];
  const times = await inTurns(
    3,
    () => findGroups(all, 'contact'),
    () => findGroups(half, 'contact'),
  );
  for (const db of [all, half]) db.close();
  const floor = times.floor * 2;
  return {
    what: 'grouping all contacts, beside twice the time of half of them',
    ours: ms(times.ours),
    floor: ms(floor),
    value: times.ours / floor,
    target: { atMost: 1.3 },
  };
}
