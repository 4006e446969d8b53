import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { expect, onTestFinished, test } from 'vitest';

test('without a screen, the server comes back by itself for the windows that are open, and ends when it is told to', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'zovira-start-'));
  const env = { ...process.env, ZOVIRA_DATA_DIR: dataDir, ZOVIRA_PORT: '0', ZOVIRA_STAY: '1', DISPLAY: '', WAYLAND_DISPLAY: '' };
  const started = spawn(process.execPath, [join(import.meta.dirname, '../tools/start.ts')], { env, stdio: ['ignore', 'pipe', 'inherit'] });
  onTestFinished(() => {
    started.kill();
    rmSync(dataDir, { recursive: true, force: true });
  });
  let address = '';
  for await (const line of createInterface(started.stdout)) if ((address = /^Open (\S+) in/.exec(line)?.[1] ?? '')) break;
  started.stdout.resume();
  // What support is sent on request; not the address that lets a browser in.
  const log = readFileSync(join(dataDir, 'out/logs/zovira.log'), 'utf8');
  expect([log.includes('[server] http://'), log.includes(address)]).toEqual([true, false]);
  const [cookie = ''] = (await fetch(address, { redirect: 'manual' })).headers.get('set-cookie')?.split(';') ?? [];
  const processId = async (): Promise<number> => {
    const answer = await fetch(new URL('/api/whoami', address), { headers: { cookie } }).catch(() => undefined);
    return answer?.ok ? ((await answer.json()) as { pid: number }).pid : 0;
  };
  const first = await processId();
  process.kill(first, 'SIGKILL');
  await expect.poll(async () => ![0, first].includes(await processId())).toBe(true);
  started.kill('SIGTERM');
  expect(await once(started, 'exit')).toEqual([0, null]);
  expect(await processId()).toBe(0);
});
