import { fork } from 'node:child_process';
import { EventEmitter } from 'node:events';
import type { Readable } from 'node:stream';
import { serverFlags } from '#core/shared/server-flags.ts';
import type { Child } from '../platform.ts';

/** Runs a script on this same Node, in a process group of its own so that Ctrl-C leaves its end to the shell. */
export function startChild(script: string, environment: Record<string, string>): Child {
  const child = fork(script, [], {
    execArgv: [...serverFlags, '--import', new URL('./parent-port.ts', import.meta.url).href],
    env: { ...process.env, ...environment },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    detached: true,
  });
  const events: Child['events'] = new EventEmitter();
  child.on('message', (message) => events.emit('message', message));
  child.once('exit', (code) => events.emit('exit', code));
  child.on('error', (error) => console.error(`[server] ${error.message}`));
  return {
    pid: child.pid,
    output: child.stdout as Readable,
    errors: child.stderr as Readable,
    events,
    tell: (message) => void (child.connected && child.send(message)),
    ask: () => void child.kill('SIGTERM'),
  };
}
