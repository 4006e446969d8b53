import { get } from 'node:http';
import { text } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';
import { portTakenExit } from '#core/shared/exit-codes.ts';
import { listenersOn, runsScript } from './listeners.ts';

export interface Holding {
  port: number;
  log(line: string): void;
  /** This server's own script: nothing else is ever ended. */
  script: string;
  /** How long to wait for what; only tests change it. */
  times?: Partial<typeof usual>;
}

const usual = {
  /** A shorter probe let a server in the middle of a sync look stuck. */
  probeMs: 6000,
  whoMs: 8000,
  waitMs: 800,
  reclaimedMs: 500,
};
const mostWaits = 10;

/** A reason to end the process that is told in one line. */
export interface Ending extends Error {
  exitCode: number;
}
function ending(message: string, exitCode: number): Ending {
  return Object.assign(new Error(message), { exitCode });
}

/**
 * Listens, also where another process still holds the port: waits for one that answers, since it may be letting go, and
 * ends one only when it is silent and runs this server's script. A healthy instance may be in the middle of a write.
 */
export async function holdPort(listen: () => Promise<unknown>, { port, log, script, times }: Holding): Promise<void> {
  const { probeMs, whoMs, waitMs, reclaimedMs } = { ...usual, ...times };
  for (let waits = 0; ; waits += 1) {
    try {
      await listen();
      return;
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException;
      if (code !== 'EADDRINUSE') throw ending(`Server error: ${message}`, 1);
    }
    if ((await answers(port, probeMs)) || (await _whoHoldsPort(port, whoMs))) {
      _yieldOrWait(port, waits, log);
      await pause(waitMs);
    } else {
      if (waits === mostWaits) throw ending(`  Port ${port} is held by a process that can’t be found. Change the port.`, 1);
      await _reclaimPortForce(port, script, log);
      await pause(reclaimedMs);
    }
  }
}

function _yieldOrWait(port: number, waits: number, log: Holding['log']): void {
  if (waits === mostWaits) throw ending(`  Port ${port} is already serving zovira — leaving the running instance alone.`, portTakenExit);
  if (!waits) log(`  Port ${port} is busy — waiting for the previous instance to let go…`);
}

function answers(port: number, timeout: number): Promise<boolean> {
  return ask(port, '/', timeout).then((answer) => answer !== undefined);
}

/** The identity that the holder tells, or its refusal to tell: any JSON object proves it alive. */
async function _whoHoldsPort(port: number, timeout: number): Promise<object | undefined> {
  try {
    const said: unknown = JSON.parse((await ask(port, '/api/whoami', timeout)) ?? '');
    return typeof said === 'object' && said !== null ? said : undefined;
  } catch {
    return undefined;
  }
}

/** The answer's text, empty when it broke off; nothing when no answer began in time. */
function ask(port: number, path: string, timeout: number): Promise<string | undefined> {
  return new Promise((done) => {
    const signal = AbortSignal.timeout(timeout);
    const silent = (): void => done(undefined);
    get({ host: '127.0.0.1', port, path, signal, agent: false }, (answer) => text(answer).then(done, () => done(''))).on('error', silent);
  });
}

async function _reclaimPortForce(port: number, script: string, log: Holding['log']): Promise<void> {
  log(`  Port ${port} held by an unresponsive process — checking who owns it...`);
  const found = await listenersOn(port).catch(() => {
    throw ending(`  Could not inspect port ${port} — not reclaiming.`, 1);
  });
  const foreign: string[] = [];
  for (const holder of found) {
    const name = holder.command.trim().slice(0, 60);
    if (!(await runsScript(holder, script))) {
      foreign.push(name ? `${holder.id} (${name})` : `${holder.id}`);
      continue;
    }
    try {
      process.kill(holder.id, 'SIGKILL');
      log(`  Killed stuck zovira process ${holder.id}.`);
    } catch (error) {
      foreign.push(`${holder.id} (kill failed: ${(error as Error).message})`);
    }
  }
  if (!foreign.length) return;
  const refusal = `  Port ${port} is held by non-zovira process(es): ${foreign.join(', ')} — refusing to kill them. Quit that app or change the port.`;
  if (foreign.length === found.length) throw ending(refusal, 1);
  log(refusal);
}
