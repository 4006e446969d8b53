import type { ServerResponse } from 'node:http';
import { Writable } from 'node:stream';
import { expect, test } from 'vitest';
import { storedJson } from '../reply.ts';
import { write } from './write.ts';

test('a long answer gives others their turn, however fast it is taken', async () => {
  const greedy = new Writable({ highWaterMark: 1, write: (_chunk, _encoding, done) => process.nextTick(done) });
  let othersHadTheirTurn = false;
  setImmediate(() => (othersHadTheirTurn = true));
  const until = performance.now() + 1000;
  function* pieces(): Iterable<string> {
    while (!othersHadTheirTurn && performance.now() < until) yield 'x'.repeat(100_000);
  }
  await write(Object.assign(greedy, { writeHead: () => {} }) as unknown as ServerResponse, storedJson(pieces()));
  expect(othersHadTheirTurn).toBe(true);
});

test('a long answer is the same text as in one piece', async () => {
  const rows = Array.from({ length: 500 }, (_, at) => ({ id: at, left: undefined, on: new Date(at), 'a "key"': [null, undefined, NaN] }));
  const book = Object.fromEntries(rows.map((row) => [row.id, row]));
  for (const said of [rows, { ok: true, left: undefined, rows, book }, { deep: [{ rows }], none: [], when: new Date(0) }]) {
    const written: string[] = [];
    const taker = new Writable({ write: (chunk, _encoding, done) => (written.push(String(chunk)), done()) });
    await write(Object.assign(taker, { writeHead: () => taker }) as unknown as ServerResponse, said);
    expect(written.join('')).toBe(JSON.stringify(said));
  }
});
