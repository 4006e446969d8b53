import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { serverBundle } from '../tools/build-server.ts';
import { runServer } from '../tools/run-server.ts';
import { inTurns, ms, type Figure } from './figure.ts';
import { runMeasured } from './run-measured.ts';

/** From the first line of code until the server listens. */
export async function startFigures(dataDir: string): Promise<Figure[]> {
  const empty = mkdtempSync(join(tmpdir(), 'zovira-bench-'));
  const started = (folder: string) => async (): Promise<void> =>
    (await runServer({ dataDir: folder, script: serverBundle, environment: { ZOVIRA_STAY: '1' } })).stop('SIGKILL');
  const times = await inTurns(7, started(dataDir), started(empty));
  rmSync(empty, { recursive: true, force: true });
  const [ours, floor] = [ms(times.ours), ms(times.floor)];
  return [
    { what: 'the server is ready', ours, floor: '', value: times.ours, unit: 'ms', target: { atMost: 1000 } },
    { what: 'ready on this book, beside an empty one', ours, floor, value: times.ours / times.floor, target: { atMost: 1.5 } },
  ];
}

/** What the server keeps after its first minute, when its first jobs are done, and how long they held it at most; then what it does while nobody asks. */
export async function restFigures(dataDir: string): Promise<Figure[]> {
  const server = await runMeasured(dataDir);
  const told = async (path: string): Promise<number> =>
    Number(await (await fetch(server.address + path, { headers: { 'x-zv-key': server.key } })).text());
  await wait(60_000);
  const hold = await told('/api/bench/hold');
  const [used, since] = [await told('/api/bench/clock'), performance.now()];
  await wait(60_000);
  const idle = ((await told('/api/bench/clock')) - used) / (performance.now() - since) / 10;
  const memory = Number(execFileSync('ps', ['-o', 'rss=', '-p', String(server.process.pid)], { encoding: 'utf8' })) / 1024;
  await server.stop('SIGKILL');
  return [
    { what: 'memory at rest', ours: `${memory.toFixed(0)} MB`, value: memory, unit: 'MB', target: { atMost: 400 } },
    { what: 'of one core, in its second minute of rest', ours: `${idle.toFixed(1)}%`, value: idle, unit: '%', target: { atMost: 1 } },
    {
      what: 'longest hold of the server by its first jobs',
      ours: `${hold.toFixed(0)} ms`,
      value: hold,
      unit: 'ms',
      target: { atMost: 15 },
    },
  ];
}
