import { fork, type ChildProcess } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import type { App } from '#core/server/app.ts';
import type { RunCounts, RunMode } from '../../shared/run.ts';
import type { HostAnswer, HostCall, WorkerJob } from './host.ts';
import { makeHost } from './make-host.ts';

const script = fileURLToPath(new URL('./worker/outreach-worker.ts', import.meta.url));

export interface Runs {
  /** Gives the sentence of a refusal; one run at a time. */
  start(mode: RunMode): string;
  stop(): void;
  /** In milliseconds; 0 while nothing runs. */
  runningSince(): number;
  reportsFolder(): string;
}

export function makeRuns(app: App): Runs {
  const host = makeHost(app);
  let worker: ChildProcess | undefined;
  let startedAt = 0;

  const reportsFolder = (): string => join(app.loadConfig().scriptDir || app.dataDir, 'reports');

  async function serve(child: ChildProcess, { id, name, given }: HostCall): Promise<void> {
    const work = host[name] as (...given: unknown[]) => Promise<unknown>;
    const answer: HostAnswer = await work(...given).then(
      (result) => ({ id, answer: result }),
      (error: Error) => ({ id, error: error.message }),
    );
    if (child.connected) child.send(answer);
  }

  function follow(child: ChildProcess): void {
    for (const output of [child.stdout, child.stderr]) {
      if (output) createInterface({ input: output }).on('line', (line) => tell(line, output === child.stderr));
    }
    child.on('message', (said: HostCall | RunCounts) =>
      'name' in said ? void serve(child, said) : app.broadcast({ type: 'run', state: 'going', ...said }),
    );
    // Unheard, it would leave the run as one that goes on for ever.
    child.on('error', ({ message }) => tell(`The worker could not be started: ${message}`, true));
    child.on('close', (code, signal) => {
      if (worker === child) worker = undefined;
      app.broadcast({
        type: 'run',
        state: 'ended',
        ...(signal && { isStopped: true }),
        ...(code && !signal && { error: `The worker stopped with code ${code}. Its last lines say why.` }),
      });
    });
  }

  /** A line may begin with its level in brackets. */
  function tell(line: string, isError: boolean): void {
    const [, level, text = line] = /^\[(ok|warning|error)\] (.*)$/.exec(line) ?? [];
    const told = isError ? 'error' : (level as 'ok' | 'warning' | 'error' | undefined);
    if (text.trim()) app.broadcast({ type: 'log', text, ...(told && { level: told }) });
  }

  return {
    reportsFolder,
    start(mode) {
      if (worker) return 'The worker is already running. Stop it first, or wait until it is done.';
      const job: WorkerJob = { mode, path: app.store.path, reportsFolder: reportsFolder(), atOnce: app.loadConfig().concurrency || 10 };
      mkdirSync(job.reportsFolder, { recursive: true });
      for (const table of ['company', 'contact', 'opportunity', 'scheduled_email'] as const) app.store.ensureTable(table);
      worker = fork(script, [JSON.stringify(job)], {
        execArgv: [],
        stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
        env: { ...process.env, ELECTRON_RUN_AS_NODE: '1' },
      });
      startedAt = app.now();
      app.broadcast({ type: 'run', state: 'started', mode });
      follow(worker);
      return '';
    },
    stop: () => void worker?.kill(),
    runningSince: () => (worker ? startedAt : 0),
  };
}
