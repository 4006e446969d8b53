import { EventEmitter } from 'node:events';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { app, utilityProcess } from 'electron';
import type { Child } from '../platform.ts';

/** Runs a script on Electron's own Node. It ends with the app, however that ends. */
export function startChild(script: string, environment: Record<string, string>): Child {
  // The app's own folder is read-only, and on macOS sealed by its signature.
  const cache = { NODE_COMPILE_CACHE: join(app.getPath('userData'), 'out', 'node-cache') };
  const child = utilityProcess.fork(script, [], {
    env: { ...process.env, ...cache, ...environment },
    stdio: 'pipe',
    serviceName: 'zovira server',
  });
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
    tell: (message) => child.postMessage(message),
    ask: () => void child.kill(),
  };
}
