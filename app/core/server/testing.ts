import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { App } from './app.ts';
import type { ServerFeature } from './feature.ts';
import { start, type Settings } from './start.ts';

export interface TestApp extends App {
  /** A bare request with the launch key, for what `api` can't say. */
  request(path: string, init?: RequestInit): Promise<Response>;
  lines: string[];
}

/** The real server on a free port and a folder of its own; both go when the test ends with `await app.close()`. */
export async function startTestApp(features: ServerFeature[], settings: Partial<Settings> = {}): Promise<TestApp> {
  const dataDir = settings.dataDir ?? mkdtempSync(join(tmpdir(), 'zovira-'));
  const lines: string[] = [];
  const key = settings.key ?? 'test-launch-key';
  const app = await start(features, { dataDir, port: 0, key, log: (line) => lines.push(line), ...settings });
  const close = app.close;
  return Object.assign(app, {
    lines,
    request: (path: string, init: RequestInit = {}) =>
      fetch(`http://127.0.0.1:${app.port}${path}`, { ...init, headers: { 'x-zv-key': key, ...(init.headers as object) } }),
    async close(ending?: { comesBack: boolean }) {
      await close(ending);
      if (!settings.dataDir) rmSync(dataDir, { recursive: true, force: true });
    },
  });
}
