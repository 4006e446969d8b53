import { EventEmitter } from 'node:events';
import type { Readable } from 'node:stream';
import { utilityProcess } from 'electron';
import type { Child } from '../platform.ts';

/** Runs a script on Electron's own Node. It ends with the app, however that ends. */
export function startChild(script: string, environment: Record<string, string>): Child {
  const child = utilityProcess.fork(script, [], { env: { ...process.env, ...environment }, stdio: 'pipe', serviceName: 'zovira server' });
  const events: Child['events'] = new EventEmitter();
  child.on('message', (message) => events.emit('message', message));
  child.once('exit', (code) => events.emit('exit', code));
  return {
    // Known once it has started.
    get pid() {
      return child.pid;
    },
    output: child.stdout as Readable,
    errors: child.stderr as Readable,
    events,
    ask: () => void child.kill(),
  };
}
