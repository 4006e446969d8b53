import { enableCompileCache, flushCompileCache, setSourceMapsSupport } from 'node:module';
import { join, resolve } from 'node:path';
import { restartExit } from './core/shared/exit-codes.ts';

// A fault of the bundle is told with the lines of its source.
setSourceMapsSupport(import.meta.filename.endsWith('.js'));
const root = join(import.meta.dirname, '..');
enableCompileCache(process.env['NODE_COMPILE_CACHE'] ?? join(root, 'node_modules/.cache/node'));
const {
  ZOVIRA_DATA_DIR: dataDir = 'data',
  ZOVIRA_PORT: port = '3131',
  ZOVIRA_API_KEY: key,
  ZOVIRA_CLOUD: cloud,
  ZOVIRA_DESKTOP,
  ZOVIRA_KEPT,
  ZOVIRA_STAY,
} = process.env;
// Programs that are started from here inherit the environment, and need no way into the app.
delete process.env['ZOVIRA_API_KEY'];

try {
  const { start } = await import('./core/server/start.ts');
  const { tellShell } = await import('./core/server/tell-shell.ts');
  const { features } = await import('./features.server.ts');
  const onRestart =
    ZOVIRA_DESKTOP === '1' || ZOVIRA_KEPT === '1'
      ? (): void => void app.close({ comesBack: true }).finally(() => process.exit(restartExit))
      : undefined;
  const app = await start(features, {
    dataDir,
    port: Number(port),
    page: join(root, 'dist'),
    onDeserted,
    onRestart,
    onStop: ZOVIRA_DESKTOP === '1' ? undefined : (): void => stop(),
    ...(key && { key }),
    ...(cloud && { cloud }),
  });
  tellShell({ __zvListens: 1 });
  app.log(`[server] http://127.0.0.1:${app.port} after ${Math.round(performance.now())} ms`);
  flushCompileCache();

  const stop = (): void => void app.close().finally(() => process.exit(0));
  process.once('SIGTERM', stop).once('SIGINT', stop);
  // Whoever read what the server says may be gone. To report that would fail in the same way, for ever.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
  // One forgotten promise or a socket that nobody listens to must not end a person's working day.
  process.on('unhandledRejection', report).on('uncaughtException', report);

  function report(error: unknown): void {
    app.log(`[server] unexpected: ${error instanceof Error ? error.stack : error}`);
  }
  /** The desktop shell owns its server's life, and ZOVIRA_STAY=1 keeps a server that is worked on. */
  function onDeserted(): void {
    if (ZOVIRA_DESKTOP === '1' || ZOVIRA_STAY === '1') return;
    app.log('No browser tabs connected for 20s — shutting down.');
    stop();
  }
} catch (error) {
  if (error instanceof Error && 'exitCode' in error) {
    console.error(error.message);
    process.exit(Number(error.exitCode));
  }
  const { isDamage, troubleOf } = await import('./core/server/trouble.ts');
  const failure = error instanceof Error ? error.stack : error;
  console.error(troubleOf(error, 'zovira could not start') ?? `[zovira] failed to start server ${failure}`);
  const out = resolve(dataDir, 'out');
  if (isDamage(error))
    console.error(
      `Unpack the newest backup of ${join(out, 'backups')}, or of your own folder for them. Copy its zovira.db into ${join(out, 'storage')} under the name zovira.db.restore: the next start takes it, and keeps the file that is there now beside it.`,
    );
  process.exit(1);
}
