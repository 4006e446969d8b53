// Asks every route that reads, runs every timer's job and opens every main screen on the large book, and prints what held
// the server longest and what took longest: `npm run bench -- --sweep`. `-- --sweep inbox deals` asks only what these words name.
import { cpSync, globSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { request, type Route } from '#core/shared/route.ts';
import { root } from '../tools/build-page.ts';
import { runServer } from '../tools/run-server.ts';
import { startApp } from '../tests/kit/app.ts';
import { largeBook } from './book.ts';
import type { While } from './culprit.ts';
import { untilDrawn } from './until-drawn.ts';
import { culprits, longestHold, readingRoutes, runTimerJob, timerJobs } from './sweep-routes.ts';

interface Seen {
  what: string;
  tookMs: number;
  heldMs: number;
  /** The function that took most of the longest hold, and of the whole time. */
  held?: string;
  worked?: string;
}
/** What the parameters of most routes are about. Any other is left out. */
const given: Record<string, string> = {
  type: 'company',
  entityType: 'company',
  recordType: 'company',
  id: 'company-1',
  entityId: 'company-1',
  recordId: 'company-1',
  companyId: 'company-1',
  accountId: 'company-1',
  contactId: 'contact-1',
  oppId: 'opportunity-1',
  dealId: 'opportunity-1',
  email: 'ann@harlow.example',
  q: 'ann',
  query: 'ann',
  fields: '["name"]',
};
/** These answer for as long as somebody listens. */
const endless = /^\/events|stream/;
const patience = 120_000;

/** In a terminal, what is asked just now. */
const progress = (what: string): void => void (process.stdout.isTTY && process.stdout.write(`\r\x1b[K${what}`));

/** What each costs when asked for the first time, and then once more. */
async function sweepServer(dataDir: string, isWanted: (what: string) => boolean): Promise<{ first: Seen[]; again: Seen[] }> {
  const server = await runServer({ dataDir, environment: { ZOVIRA_STAY: '1' }, script: join(import.meta.dirname, 'sweep-server.ts') });
  const ask = async <Sent, Answer>(route: Route<Sent, Answer>, sent: Sent): Promise<Answer> => {
    const { path, body } = request(route, sent);
    const init = { headers: { 'x-zv-key': server.key }, signal: AbortSignal.timeout(patience) };
    const answer = await fetch(server.address + path, { ...init, ...(body && { method: route.method, body }) });
    const text = await answer.text();
    return (text.startsWith('{') || text.startsWith('[') || /^[\d.]+$/.test(text) ? JSON.parse(text) : null) as Answer;
  };
  const all: { seen: Seen; whiles: While[] }[] = [];
  async function measure(what: string, work: () => Promise<unknown>): Promise<Seen> {
    progress(what);
    await ask(longestHold, {});
    const began = performance.now();
    const failed = await work().then(
      () => '',
      () => ' (no answer)',
    );
    const tookMs = performance.now() - began;
    const { ms: heldMs, since, ...hold } = await ask(longestHold, {});
    const seen = { what: what + failed, tookMs, heldMs };
    all.push({ seen, whiles: [hold, { from: since, until: since + tookMs }] });
    return seen;
  }
  const [first, again]: [Seen[], Seen[]] = [[], []];
  for (const { path, keys } of await ask(readingRoutes, {})) {
    if (endless.test(path) || !isWanted(path)) continue;
    const sent = Object.fromEntries(keys.flatMap((key) => (key in given ? [[key, given[key]]] : [])));
    for (const seen of [first, again]) seen.push(await measure(`GET ${path}`, () => ask({ method: 'GET', path }, sent)));
  }
  for (const name of (await ask(timerJobs, {})).filter(isWanted))
    for (const seen of [first, again]) seen.push(await measure(`the timer of ${name}`, () => ask(runTimerJob, { name })));
  progress('');
  const names = await ask(culprits, { whiles: all.flatMap(({ whiles }) => whiles) });
  for (const [at, { seen }] of all.entries()) [seen.held, seen.worked] = names.slice(at * 2);
  await server.stop('SIGKILL');
  return { first, again };
}

const keysOfPages = (): string[] =>
  globSync('app/**/page/**/*.ts', { cwd: root, exclude: ['**/*.test.ts'] }).flatMap((file) =>
    [...readFileSync(join(root, file), 'utf8').matchAll(/\bpanel\(\{\s*key: '([\w-]+)'/g)].map(([, key = '']) => key),
  );

/** Each page a second time, when all that it needs is loaded: until nothing has changed for a moment. */
async function sweepScreens(dataDir: string, isWanted: (what: string) => boolean): Promise<Seen[]> {
  await using app = await startApp({ dataDir });
  const page = await app.open();
  const seen: Seen[] = [];
  const open = (key: string): Promise<number> => untilDrawn(page, `goPanel(${JSON.stringify(key)})`);
  for (const key of keysOfPages().filter(isWanted)) {
    await open(key);
    await open('dashboard');
    seen.push({ what: `the screen ${key}`, tookMs: await open(key), heldMs: 0 });
  }
  return seen;
}

function print(title: string, seen: readonly Seen[], by: 'tookMs' | 'heldMs'): void {
  console.log(`\n${title}`);
  const slowest = seen.toSorted((a, b) => b[by] - a[by]).slice(0, 40);
  for (const { what, tookMs, heldMs, held = '', worked = '' } of slowest)
    console.log(
      `${String(Math.round(heldMs)).padStart(7)} ms held  ${String(Math.round(tookMs)).padStart(7)} ms  ${what}  ${by === 'heldMs' ? held : worked}`.trimEnd(),
    );
}

/** On a copy, which the jobs may change. */
export async function sweep(words: readonly string[]): Promise<void> {
  const isWanted = (what: string): boolean => !words.length || words.some((word) => what.includes(word));
  const dataDir = mkdtempSync(join(tmpdir(), 'zovira-sweep-'));
  cpSync(await largeBook(false), dataDir, { recursive: true });
  const { first, again } = await sweepServer(dataDir, isWanted);
  print('What held the server longest, asked for the first time', first, 'heldMs');
  print('What held the server longest, asked again', again, 'heldMs');
  print('What took longest, asked for the first time', first, 'tookMs');
  print('What took longest, asked again', again, 'tookMs');
  print('The slowest screens', await sweepScreens(dataDir, isWanted), 'tookMs');
  rmSync(dataDir, { recursive: true, force: true });
}
