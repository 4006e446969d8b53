import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { outboundLog } from '#core/shared/outbound.ts';
import { aiTools, toolLoops } from '#ai/tools/server/door.ts';
import { features } from '#features.server.ts';
import { scriptAi } from '../../../../../services/stand-ins/ai.ts';
import { claudeDesktopState, connectClaudeDesktop, connectEntry, connectionList, importServers } from '../../shared/connections.ts';
import { removeServer, saveServer, testServer, toggleServer } from '../../shared/connections.ts';
import { claudeDesktop, followMove } from './claude-desktop.ts';
import { mcpClient } from './client.ts';
import { reasonIn } from './connection.ts';

const script = fileURLToPath(new URL('../../../../../services/stand-ins/tool-server.ts', import.meta.url));
const calendar = { name: 'My Calendar', command: process.execPath, args: [script], env: { SECRET: 'open sesame' } };

let app: TestApp;
beforeEach(async () => {
  app = await startTestApp(features);
});
afterEach(async () => {
  await app.use(mcpClient).stopAll();
  await app.close();
});
const run = async (tool: string): Promise<string> => (await app.use(aiTools).executeAiTool(`mcp__my_calendar__${tool}`)).result;

test('the chat calls the tools of a connected server, whatever another server does, and each call is in the ledger', async () => {
  const saved = await app.api(saveServer, { op: 'save', server: calendar });
  await app.api(saveServer, { op: 'save', server: { name: '?!', command: '/no/such/program' } });
  expect(JSON.stringify(saved) + readFileSync(app.config.path, 'utf8')).not.toContain('sesame');

  const model = await scriptAi(app, { tools: [{ name: 'mcp__my_calendar__who_am_i' }] }, 'Done.');
  expect(await app.use(toolLoops).turn({ system: '', messages: [{ role: 'user', content: 'Who?' }] })).toMatchObject({ ok: true });
  expect(model.asked[0]).toMatchObject({
    system: expect.stringContaining('[[connect:browser]]'),
    tools: expect.arrayContaining(['search_records', 'mcp__my_calendar__picture']),
  });
  expect(model.asked[1]?.prompt).toMatch(/^\d+ open sesame$/);
  expect([await run('picture'), await run('refuse')]).toEqual(['[image]', 'That connected tool did not work: The calendar is locked.']);

  expect(await app.api(outboundLog, { limit: 2 })).toMatchObject({
    entries: [
      { host: 'My Calendar (MCP)', path: '/refuse', status: 500 },
      { method: 'MCP', status: 200 },
    ],
  });
  expect(await app.api(connectionList, {})).toMatchObject({
    servers: [
      { id: 'my_calendar', from: 'manual', running: true, tools: 4, lastError: 'The calendar is locked.' },
      { id: 'server', running: false, tools: null, lastError: '/no/such/program is not on this computer' },
    ],
  });
});

test('a server that is killed during a call fails that call at once, and starts again on the next', async () => {
  await app.api(saveServer, { op: 'save', server: calendar });
  const [first, same] = await Promise.all([run('who_am_i'), run('who_am_i')]);
  expect(same).toBe(first);
  expect(await run('die')).toBe('That connected tool did not work: My Calendar stopped');
  const second = await run('who_am_i');
  expect([second === first, second]).toEqual([false, expect.stringMatching(/sesame$/)]);

  for (const _window of [1, 2])
    expect(await app.api(toggleServer, { op: 'toggle', id: 'my_calendar', enabled: false })).toEqual({ ok: true, enabled: false });
  expect(await run('who_am_i')).toContain('no such connected tool: mcp__my_calendar__who_am_i');
  expect(await app.api(testServer, { op: 'test', id: 'my_calendar' })).toEqual({
    ok: false,
    error: 'no connected server named my_calendar',
  });
  expect(await app.api(removeServer, { op: 'remove', id: 'my_calendar' })).toEqual({ ok: true, total: 0 });
});

/** Stops a process until the test is over; left alone, it would outlast the test. */
function hang(pid: number): void {
  process.kill(pid, 'SIGSTOP');
  onTestFinished(() => {
    try {
      process.kill(pid, 'SIGKILL');
    } catch {}
  });
}

test('a server that hangs, as after a night’s sleep, starts anew when it is used or tested', async () => {
  await app.api(saveServer, { op: 'save', server: calendar });
  const slept = await run('who_am_i');
  hang(parseInt(slept));
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 8 * 3_600_000 });
  const woken = await run('who_am_i').finally(() => vi.useRealTimers());
  expect([woken === slept, woken]).toEqual([false, expect.stringMatching(/sesame$/)]);

  hang(parseInt(woken));
  expect(await app.api(testServer, { op: 'test', id: 'my_calendar' })).toMatchObject({ ok: true });
  expect([await run('who_am_i')]).not.toEqual([woken]);
});

test('a sign-in may take its time: a question doesn’t wait for it, and the server is there afterwards', async () => {
  const args = ['-e', `setTimeout(() => import(${JSON.stringify(script)}), 1500)`];
  await app.api(saveServer, { op: 'save', server: { ...calendar, args } });
  const client = app.use(mcpClient);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const [tested, asked] = [client.test('my_calendar'), client.tools()];
    await vi.advanceTimersByTimeAsync(10_000);
    expect(await asked).toEqual([]);
    expect((await tested).tools).toHaveLength(4);
  } finally {
    vi.useRealTimers();
  }
  expect(await client.tools()).toHaveLength(4);

  // Who gives the sign-in up takes the server away.
  await app.api(saveServer, { op: 'save', server: { ...calendar, args: ['-e', 'setInterval(() => {}, 1000)'] } });
  const pending = app.api(testServer, { op: 'test', id: 'my_calendar' });
  await vi.waitFor(() => expect(client.status()[0]?.running).toBe(true));
  await app.api(removeServer, { op: 'remove', id: 'my_calendar' });
  expect(await pending).toMatchObject({ error: 'My Calendar stopped' });
});

test('a program that is named without its folder is found where people install such, as an app from the Dock must', async () => {
  const bin = join(app.dataDir, 'home/.local/bin');
  mkdirSync(bin, { recursive: true });
  writeFileSync(join(bin, 'wiki-server'), `#!/bin/sh\nexec "${process.execPath}" "${script}"\n`, { mode: 0o755 });
  vi.stubEnv('HOME', join(app.dataDir, 'home'));
  onTestFinished(() => void vi.unstubAllEnvs());
  await app.api(saveServer, { op: 'save', server: { name: 'Wiki', command: 'wiki-server' } });
  expect(await app.api(testServer, { op: 'test', id: 'wiki' })).toMatchObject({ ok: true });
});

test('a server that quotes the key which it refuses does not bring it onto the page', async () => {
  const args = ['-e', 'console.error("Bad token", process.env.TOKEN); process.exitCode = 1'];
  const server = { name: 'Wiki', command: process.execPath, args, env: { TOKEN: 'open sesame' } };
  await app.api(saveServer, { op: 'save', server });
  expect(await app.api(testServer, { op: 'test', id: 'wiki' })).toEqual({ ok: false, error: 'Wiki stopped: Bad token •••' });
});

test.each([
  [
    `[9] Fatal error: TypeError: fetch failed\n    at fetch (file:///a.js:1:2) {\n  [cause]: Error: getaddrinfo ENOTFOUND mcp.wiki.example\n      at lookup (node:dns:1:2) {\n    code: 'ENOTFOUND'\n  }\n}\n`,
    'no connection to mcp.wiki.example',
  ],
  [
    'npm error code ENOTFOUND\nnpm error network request to https://r.example/x failed, reason: getaddrinfo ENOTFOUND r.example\nnpm error A complete log of this run can be found in: /l.log',
    'no connection to r.example',
  ],
  ['Traceback:\n  File "a.py", line 1\nModuleNotFoundError: No module named \'wiki\'\n', "No module named 'wiki'"],
  ['Set WIKI_TOKEN first.\n\n', 'Set WIKI_TOKEN first.'],
])('of what a server said as it ended, the reason is shown', (said, reason) => {
  expect(reasonIn(said)).toBe(reason);
});

test('a server whose long name begins like another’s does not take its place; one of the same name does', async () => {
  const save = (name: string) => app.api(saveServer, { op: 'save', server: { name, command: '/bin/x' } });
  for (const name of ['Salesforce of the European team', 'Salesforce of the European shop', 'salesforce of the european-team'])
    await save(name);
  expect(app.use(mcpClient).servers()).toMatchObject([
    { id: 'salesforce_of_the_europe', name: 'salesforce of the european-team' },
    { id: 'salesforce_of_the_eur_2', name: 'Salesforce of the European shop' },
  ]);
});

test('an entry of the catalogue is saved with the whole path of its runtime, and is no longer offered by the chat', async () => {
  const connect = (id: string, url?: string) => app.api(connectEntry, { op: 'connect', id, params: url ? { url } : {} });
  expect(await connect('other')).toEqual({ ok: false, error: 'not in the catalog' });
  expect(await connect('apple')).toEqual({ ok: false, error: 'Apple apps is not available on this computer' });
  expect(await connect('hosted')).toMatchObject({ error: expect.stringContaining('MCP address') });
  expect(await app.api(saveServer, { op: 'save', server: { name: 'Empty' } })).toEqual({ ok: false, error: 'a command is required' });
  expect(await connect('hosted', 'my wiki')).toEqual({ ok: false, error: '“my wiki” is no web address.' });
  expect(await connect('hosted', ' sign.example/mcp ')).toMatchObject({
    server: { command: expect.stringMatching(/^\/.*npx$/), args: expect.arrayContaining(['https://sign.example/mcp']) },
  });
  await app.saveConfig(({ mcpServers = [] }) => ({
    mcpServers: [...mcpServers, { ...calendar, id: 'browser', catalog: 'browser', enabled: true }],
  }));
  // Not everybody has the browser that it would look for.
  vi.stubEnv('CHROMIUM', '/opt/edge');
  const { args } = app.use(mcpClient).servers()[1]!;
  vi.unstubAllEnvs();
  expect([args.includes(script), args.at(-1)]).toEqual([false, '/opt/edge']);
  expect(app.use(mcpClient).hint()).toBe('');
});

test('several services are connected by their addresses, each under a name of its own', async () => {
  const connect = (url: string) => app.api(connectEntry, { op: 'connect', id: 'hosted', params: { url } });
  for (const url of ['sign.example/mcp/a', 'https://wiki.example/mcp', 'sign.example/mcp/b', 'sign.example/mcp/a']) await connect(url);
  expect(app.use(mcpClient).servers()).toMatchObject([
    { id: 'sign_example', name: 'sign.example', args: expect.arrayContaining(['https://sign.example/mcp/a']) },
    { id: 'wiki_example', name: 'wiki.example' },
    { id: 'sign_example_2', name: 'sign.example 2', args: expect.arrayContaining(['https://sign.example/mcp/b']) },
  ]);
  expect(app.use(mcpClient).hint()).not.toContain('[[connect:hosted]]');
});

test('Claude Desktop’s servers are imported once, and its file is changed only where the app’s own entry stands', async () => {
  const { path } = app.use(claudeDesktop);
  const bringIn = () => app.api(importServers, { op: 'import_claude' });
  expect(await bringIn()).toEqual({ ok: false, error: 'Claude Desktop has no config file on this machine' });
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, '{ half a file');
  expect(await app.api(connectClaudeDesktop, {})).toMatchObject({ ok: false });
  expect(readFileSync(path, 'utf8')).toBe('{ half a file');

  const theirs = {
    theme: 'dark',
    mcpServers: { 'My Calendar': { command: 'cal', env: { KEY: 'k' } }, remote: { url: 'https://x.example' } },
  };
  writeFileSync(path, JSON.stringify(theirs));
  await app.api(connectClaudeDesktop, { remove: false });
  expect(await app.api(claudeDesktopState, {})).toMatchObject({ installed: true, port: app.port });
  expect([await bringIn(), await bringIn()]).toMatchObject([
    { added: ['My Calendar'], total: 1 },
    { added: [], total: 1 },
  ]);
  await app.api(connectClaudeDesktop, { remove: true });
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual(theirs);
});

test('Claude Desktop finds an app that was moved, and stays with another one that it was connected to', async () => {
  const { path } = app.use(claudeDesktop);
  await app.api(connectClaudeDesktop, {});
  const connected = readFileSync(path, 'utf8');
  async function afterStart(file: string): Promise<string> {
    writeFileSync(path, file);
    await followMove(app);
    return readFileSync(path, 'utf8');
  }
  expect(await afterStart(connected.replace(process.execPath, '/Users/me/Downloads/zovira.app/zovira'))).toBe(connected);
  const other = connected.replace(app.dataDir, '/Users/me/trial').replace(`${app.port}`, '4000');
  expect(await afterStart(other)).toBe(other);
});
