/** Loaded before the server: it finds the port to the shell where Electron puts one, and ends when the shell is gone. */
Object.defineProperty(process, 'parentPort', { value: { postMessage: (message: unknown) => process.send?.(message) } });
process.once('disconnect', () => {
  setTimeout(() => process.exit(1), 3000).unref();
  process.kill(process.pid, 'SIGTERM');
});
