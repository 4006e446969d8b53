import { enableCompileCache, flushCompileCache } from 'node:module';

enableCompileCache('node_modules/.cache/node');
const { start } = await import('./core/server/start.ts');
const { features } = await import('./features.server.ts');
const app = await start(features, {
  dataDir: process.env['ZOVIRA_DATA_DIR'] ?? 'data',
  port: Number(process.env['ZOVIRA_PORT'] ?? 3131),
  ...(process.env['ZOVIRA_API_KEY'] && { key: process.env['ZOVIRA_API_KEY'] }),
});
app.log(`[server] http://localhost:${app.port} after ${Math.round(performance.now())} ms`);
flushCompileCache();
