import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { serverBundle } from '../tools/build-server.ts';
import { runServer } from '../tools/run-server.ts';
import { inTurns, ms, type Figure } from './figure.ts';

const environment = { ZOVIRA_STAY: '1' };

/** From the first line of code until the server listens. */
export async function startFigure(dataDir: string): Promise<Figure> {
  const empty = mkdtempSync(join(tmpdir(), 'zovira-bench-'));
  const started = (folder: string) => async (): Promise<void> =>
    (await runServer({ dataDir: folder, script: serverBundle, environment })).stop('SIGKILL');
  const times = await inTurns(7, started(dataDir), started(empty));
  rmSync(empty, { recursive: true, force: true });
  return {
    what: 'ready on this book, beside an empty one',
    ours: ms(times.ours),
    floor: ms(times.floor),
    value: times.ours / times.floor,
    target: { atMost: 1.5 },
  };
}

/** What the server keeps after its first minute, when its first jobs are done, and how long they held it at most. */
export async function restFigures(dataDir: string): Promise<Figure[]> {
  const server = await runServer({ dataDir, environment, script: join(import.meta.dirname, 'measured-server.ts') });
  await wait(60_000);
  const memory = Number(execFileSync('ps', ['-o', 'rss=', '-p', String(server.process.pid)], { encoding: 'utf8' })) / 1024;
  const hold = Number(await (await fetch(`${server.address}/api/bench/hold`, { headers: { 'x-zv-key': server.key } })).text());
  await server.stop('SIGKILL');
  return [
    { what: 'memory at rest', ours: `${memory.toFixed(0)} MB`, floor: '', value: memory, unit: 'MB', target: { atMost: 400 } },
    {
      what: 'longest hold of the server by its first jobs',
      ours: `${hold.toFixed(0)} ms`,
      floor: '',
      value: hold,
      unit: 'ms',
      target: { atMost: 15 },
    },
  ];
}
