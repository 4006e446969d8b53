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
