import { enableCompileCache, flushCompileCache } from 'node:module';
import { join } from 'node:path';

const root = join(import.meta.dirname, '..');
enableCompileCache(join(root, 'node_modules/.cache/node'));
try {
  const { start } = await import('./core/server/start.ts');
  const { features } = await import('./features.server.ts');
  const { ZOVIRA_DATA_DIR: dataDir = 'data', ZOVIRA_PORT: port = '3131', ZOVIRA_API_KEY: key } = process.env;
  const app = await start(features, { dataDir, port: Number(port), page: join(root, 'dist'), ...(key && { key }) });
  app.log(`[server] http://127.0.0.1:${app.port} after ${Math.round(performance.now())} ms`);
  flushCompileCache();
  const stop = (): void => void app.close().finally(() => process.exit(0));
  process.once('SIGTERM', stop).once('SIGINT', stop);
} catch (error) {
  console.error('[zovira] failed to start server', error instanceof Error ? error.stack : error);
  process.exit(1);
}
