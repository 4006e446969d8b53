import { monitorEventLoopDelay } from 'node:perf_hooks';
import type { App } from '#core/server/app.ts';
import { start } from '#core/server/start.ts';
import { features } from '#features.server.ts';
import { duplicates } from '#records/server/door.ts';
import { inTurns, type Figure } from './figure.ts';

const key = 'bench';

export async function duplicateFigures(dataDir: string): Promise<Figure[]> {
  const app = await start(features, { dataDir, port: 0, key, log: () => {} });
  try {
    return [await checkFigure(app), await finderFigure(app)];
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
  const people = met.map(({ first, last }) => ({ firstName: `${first.slice(1)}ovan`, lastName: `Mc${last}ski`, email: `${last}@new.example` }));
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
  return { what: 'the duplicate check of a new contact, in indexed reads', ours: each(ours), floor: each(floor), value: ours / floor, limit: { atMost: 10 } };
}

/** The longest that the server was held while it grouped every contact; of three runs, for others use the machine too. */
async function finderFigure({ port }: App): Promise<Figure> {
  const holds: number[] = [];
  const since = performance.now();
  for (let run = 0; run < 3; run += 1) {
    const held = monitorEventLoopDelay({ resolution: 1 });
    held.enable();
    const answer = await fetch(`http://127.0.0.1:${port}/api/dupes?type=contact`, { headers: { 'x-zv-key': key } });
    await answer.body?.pipeTo(new WritableStream());
    held.disable();
    holds.push(held.max / 1e6);
  }
  const each = `${Math.round((performance.now() - since) / 3)} ms in all`;
  return { what: 'the longest hold while all contacts are grouped', ours: each, floor: '', value: Math.min(...holds), unit: 'ms', limit: { atMost: 15 } };
}
