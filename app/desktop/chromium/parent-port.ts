import { EventEmitter } from 'node:events';

/** Loaded before the server: it finds the port to the shell where Electron puts one, and ends when the shell is gone. */
const port = Object.assign(new EventEmitter(), { postMessage: (message: unknown) => process.send?.(message) });
process.on('message', (data) => port.emit('message', { data }));
Object.defineProperty(process, 'parentPort', { value: port });
process.once('disconnect', () => {
  setTimeout(() => process.exit(1), 3000).unref();
  process.kill(process.pid, 'SIGTERM');
});
