import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { expect, onTestFinished, test, vi } from 'vitest';
import { runServer } from '../tools/run-server.ts';

test('the server starts on an empty folder, lets a browser in, and stops cleanly when told to', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'zovira-'));
  const env = { ...process.env, ZOVIRA_DATA_DIR: dataDir, ZOVIRA_PORT: '0', ZOVIRA_API_KEY: '' };
  const child = spawn(process.execPath, [join(import.meta.dirname, 'server-entry.ts')], { env, stdio: ['ignore', 'pipe', 'inherit'] });
  onTestFinished(() => {
    child.kill('SIGKILL');
    rmSync(dataDir, { recursive: true, force: true });
  });
  let address: string | undefined;
  for await (const line of createInterface(child.stdout)) {
    address = /\[server\] open (\S+)/.exec(line)?.[1];
    if (address) break;
  }
  const opened = await fetch(address!, { redirect: 'manual' });
  const cookie = opened.headers.get('set-cookie')!.split(';')[0]!;
  const events = await fetch(new URL('/events', address), { headers: { cookie } });
  const ended = once(child, 'exit');
  child.kill('SIGTERM');
  expect(await events.text()).toContain('server_shutdown');
  expect(await ended).toEqual([0, null]);
});

test.runIf(process.platform === 'linux')('a program that is started from the app does not learn its key', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-'));
  mkdirSync(join(folder, 'applications'));
  writeFileSync(
    join(folder, 'applications/teller.desktop'),
    `[Desktop Entry]\nName=Teller\nExec=sh -c "env > ${folder}/told; echo whole >> ${folder}/told"\n`,
  );
  const { address, key, stop } = await runServer({ dataDir: folder, environment: { XDG_DATA_HOME: folder } });
  onTestFinished(async () => {
    await stop();
    rmSync(folder, { recursive: true, force: true });
  });
  await fetch(`${address}/api/apps/open`, { method: 'POST', headers: { 'x-zv-key': key }, body: '{"name":"Teller"}' });
  const told = await vi.waitFor(() => /^.*whole$/ms.exec(readFileSync(join(folder, 'told'), 'utf8'))![0]);
  expect(told).toContain('XDG_DATA_HOME');
  expect(told).not.toContain(key);
});

test('a server whose lines nobody reads any more goes on, and ends when told to', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'zovira-'));
  const { process: child, address, key, stop } = await runServer({ dataDir });
  onTestFinished(async () => {
    await stop('SIGKILL');
    rmSync(dataDir, { recursive: true, force: true });
  });
  for (const output of [child.stdout, child.stderr]) output?.destroy();
  const ask = (path: string, init?: RequestInit): Promise<Response> =>
    fetch(address + path, { ...init, headers: { 'x-zv-key': key }, signal: AbortSignal.timeout(20_000) });
  // An import says what it brought.
  await ask('/api/save-upload?type=company&source=a.csv&total=1', { method: 'POST', body: '{"companyName":"Harlow"}' });
  expect((await ask('/api/version')).status).toBe(200);
  await stop();
  expect(child.exitCode).toBe(0);
});
