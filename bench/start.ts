import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { runServer } from '../tools/run-server.ts';
import { inTurns, type Figure } from './figure.ts';

const environment = { ZOVIRA_STAY: '1' };

/** From the first line of code until the server listens. */
export async function startFigure(dataDir: string): Promise<Figure> {
  const empty = mkdtempSync(join(tmpdir(), 'zovira-bench-'));
  const started = (folder: string) => async (): Promise<void> => (await runServer({ dataDir: folder, environment })).stop('SIGKILL');
  const times = await inTurns(7, started(dataDir), started(empty));
  rmSync(empty, { recursive: true, force: true });
  const ms = (value: number): string => `${value.toFixed(0)} ms`;
  return { what: 'ready on this book, beside an empty one', ours: ms(times.ours), floor: ms(times.floor), value: times.ours / times.floor, limit: { atMost: 1.5 } };
}

function memoryOf(pid: number): number {
  return Number(execFileSync('ps', ['-o', 'rss=', '-p', String(pid)], { encoding: 'utf8' })) / 1024;
}

/** What the server keeps once its first jobs are done and nobody asks for anything. */
export async function memoryFigure(dataDir: string): Promise<Figure> {
  const server = await runServer({ dataDir, environment });
  const pid = server.process.pid ?? 0;
  const start = memoryOf(pid);
  let [before, now, most] = [0, start, start];
  while (Math.abs(now - before) > 1) {
    await wait(10_000);
    [before, now] = [now, memoryOf(pid)];
    most = Math.max(most, now);
  }
  await server.stop();
  return { what: 'memory at rest', ours: `${now.toFixed(0)} MB`, floor: `${most.toFixed(0)} MB at most`, value: now, unit: 'MB', limit: { atMost: 400 } };
}
