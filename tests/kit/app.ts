import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, BrowserContextOptions, Page } from 'playwright-core';
import { root } from '../../tools/build-page.ts';
import { serverBundle } from '../../tools/build-server.ts';
import { runServer, type RunningServer, type ServerSettings } from '../../tools/run-server.ts';
import { sizeFor } from '../../tools/sample-book/book.ts';
import { writeBook } from '../../tools/sample-book/write.ts';
import { startBrowser } from './browser.ts';

export interface AppPlan extends Partial<ServerSettings> {
  /** The size of the sample book; an empty book when absent. */
  companies?: number;
  /** Waits until the app has arranged the record pages of a new book, a few seconds after its first start. */
  arranged?: boolean;
  /** Lines of work that are set up with their examples. */
  packs?: string[];
  /** The app greets a new user, as it does once on each install; otherwise it takes them for greeted. */
  greets?: boolean;
}

/** The real server on a book of its own, and the windows that a person would open on it. */
export interface RunningApp extends AsyncDisposable {
  server: RunningServer;
  dataDir: string;
  /** A request of the app's own; it has the launch key. */
  request(path: string, init?: RequestInit): Promise<Response>;
  /** A window of the app, let in by a one-time address; `query` names the page that it is for. */
  open(look?: BrowserContextOptions, query?: string): Promise<Page>;
  /** Starts the server again on the same book, at the same address, so that windows outlive it. */
  restart(): Promise<void>;
}

const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')) as { version: string };
/** Once a day the home page gives way to the brief, at whatever time the test runs; and a new release tells its news. Frames have no part in it. */
export const wasShown: string = `if (self === top) {
  for (const part of ['brief', 'midday', 'wrap'])
    localStorage.setItem('zovira_' + part + '_shown', new Date().toLocaleDateString('sv'));
  localStorage.setItem('zvWhatsNewSeen', '${version}:99');
}`;

/** The credentials among settings; short ones are words that stand anywhere. */
function credentialsIn(settings: string): string[] {
  const fields = Object.entries(JSON.parse(settings) as object);
  return fields.flatMap(([name, value]) =>
    /(?:token|key|secret|password)$/i.test(name) && typeof value === 'string' && value.length > 12 ? value : [],
  );
}

/** A line for each file below the folder that holds one of them in the clear. */
function leaksIn(folder: string, credentials: ReadonlySet<string>): string[] {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return files.flatMap((file) => {
    const path = join(file.parentPath, file.name);
    const content = readFileSync(path);
    return [...credentials].some((one) => content.includes(one)) ? `${path} holds a credential in the clear.` : [];
  });
}

/** `await using app = await startApp()` ends server and windows with the test, and takes the folder away. No journey may leave a credential in the clear behind. */
export async function startApp({ companies, arranged, packs = [], greets, ...settings }: AppPlan = {}): Promise<RunningApp> {
  const dataDir = settings.dataDir ?? mkdtempSync(join(tmpdir(), 'zovira-journey-'));
  if (companies) await writeBook(dataDir, sizeFor(companies));
  else if (!greets && !settings.dataDir) writeFileSync(join(dataDir, 'zovira.config.json'), '{"tourSeen":true,"setupPackSkipped":true}');
  const arrangement = Promise.withResolvers<void>();
  const credentials = new Set<string>();
  const leaks: string[] = [];
  const log = (line: string): void => {
    settings.log?.(line);
    if ([...credentials].some((one) => line.includes(one))) leaks.push(`The log holds a credential in the clear: ${line}`);
    if (line.startsWith('[core-layouts]')) arrangement.resolve();
  };
  const plan = { dataDir, script: serverBundle, environment: { ZOVIRA_STAY: '1' }, ...settings, log };
  let browser: Promise<Browser> | undefined;
  const app: RunningApp = {
    server: await runServer(plan),
    dataDir,
    request(path, init = {}) {
      if (path === '/api/config' && typeof init.body === 'string') for (const one of credentialsIn(init.body)) credentials.add(one);
      return fetch(app.server.address + path, { ...init, headers: { 'x-zv-key': app.server.key, ...(init.headers as object) } });
    },
    async open(look = { viewport: { width: 1440, height: 900 } }, query = '') {
      browser ??= startBrowser();
      const context = await (await browser).newContext(look);
      await context.addInitScript(wasShown);
      const page = await context.newPage();
      // Before it listens, a window hears nothing of what is written.
      const listens = page.waitForResponse((answer) => new URL(answer.url()).pathname === '/events');
      const invite = await app.server.invite();
      // The invitation's cookie is the context's.
      if (query) await context.request.get(invite);
      await page.goto(query ? `${app.server.address}/${query}` : invite);
      await listens;
      return page;
    },
    async restart() {
      await app.server.stop();
      app.server = await runServer({ ...plan, key: app.server.key, port: Number(new URL(app.server.address).port) });
    },
    async [Symbol.asyncDispose]() {
      await (await browser)?.close();
      await app.server.stop();
      leaks.push(...leaksIn(dataDir, credentials.add(app.server.key)));
      // A book that was handed in is its owner's.
      if (!settings.dataDir) rmSync(dataDir, { recursive: true, force: true });
      if (leaks.length) throw new Error(leaks.join('\n'));
    },
  };
  if (arranged) await arrangement.promise;
  for (const id of packs) {
    const body = JSON.stringify({ id, sample: true });
    await app.request('/api/verticals/install', { method: 'POST', headers: { 'content-type': 'application/json' }, body });
  }
  return app;
}
