import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { holdPort, type Holding } from './hold.ts';

const noWaits = { waitMs: 5, reclaimedMs: 5 };
/** Only a holder that never answers is given up on early: a live one may take its time on a busy machine. */
const silent = { ...noWaits, probeMs: 100, whoMs: 100 };

function listen(server: Server, port: number): Promise<unknown> {
  server.listen(port, '127.0.0.1');
  return once(server, 'listening');
}

async function hold(port: number, script = 'none', times: Holding['times'] = silent): Promise<string[]> {
  const server = createServer();
  const lines: string[] = [];
  onTestFinished(() => void server.close());
  await holdPort(() => listen(server, port), { port, script, log: (line) => lines.push(line), times });
  return lines;
}

/** A process that takes connections on a free port and never answers. */
async function startSilent(): Promise<{ child: ChildProcess; port: number; folder: string }> {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-port-'));
  writeFileSync(
    join(folder, 'entry.mjs'),
    `import { createServer } from 'node:net';
const server = createServer(() => {}).listen(0, '127.0.0.1', () => console.log(server.address().port));`,
  );
  const child = spawn(process.execPath, ['entry.mjs'], { cwd: folder, stdio: ['ignore', 'pipe', 'inherit'] });
  onTestFinished(() => {
    child.kill();
    rmSync(folder, { recursive: true });
  });
  const [said] = await once(child.stdout!, 'data');
  return { child, port: Number(said), folder };
}

test('a live holder is waited for, then left alone', async () => {
  const holder = createServer((_, res) => void res.writeHead(403).end());
  await listen(holder, 0);
  const { port } = holder.address() as AddressInfo;
  await expect(hold(port, 'none', noWaits)).rejects.toMatchObject({
    exitCode: 75,
    message: `  Port ${port} is already serving zovira — leaving the running instance alone.`,
  });
  holder.on('request', () => holder.close());
  expect(await hold(port, 'none', noWaits)).toEqual([`  Port ${port} is busy — waiting for the previous instance to let go…`]);
});

test('a silent holder is ended only when it runs this very script', async () => {
  const { child, port, folder } = await startSilent();
  await expect(hold(port, join(folder, 'other.mjs'))).rejects.toMatchObject({
    exitCode: 1,
    message: expect.stringContaining(`non-zovira process(es): ${child.pid} (`),
  });
  expect(child.exitCode ?? child.signalCode).toBe(null);
  const lines = await hold(port, join(folder, 'entry.mjs'));
  expect(lines).toContain(`  Killed stuck zovira process ${child.pid}.`);
  if (!child.signalCode) await once(child, 'exit');
  expect(child.signalCode).toBe('SIGKILL');
});
