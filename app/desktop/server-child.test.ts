import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { portTakenExit } from '#core/shared/exit-codes.ts';
import { startChild } from './chromium/child.ts';
import { forwardLines, makeServerChild } from './server-child.ts';
import type { Shell } from './shell.ts';
import { stopHard } from './stop-server.ts';
import { makeFolder } from './testing.ts';

let folder: ReturnType<typeof makeFolder>;
let said: string[];
beforeEach(() => {
  folder = makeFolder();
  said = [];
  vi.spyOn(console, 'log').mockImplementation((line) => void said.push(String(line)));
});
afterEach(() => {
  folder[Symbol.dispose]();
  vi.restoreAllMocks();
});
const script = (code: string): string => {
  const path = join(folder.dataDir, 'server.mjs');
  writeFileSync(path, code);
  return path;
};

test('a line that comes in pieces is written once, whole, with one prefix', async () => {
  const stream = new PassThrough();
  const kept: string[] = [];
  forwardLines(stream, '> ', (line) => void kept.push(line));
  for (const piece of ['a\nb', 'c\n', 'x']) stream.write(piece);
  stream.end();
  await vi.waitFor(() => expect(kept).toEqual(['a', 'bc', 'x']));
  expect(said).toEqual(['> a', '> bc', '> x']);
});

test('a server that finds its port served is not started again, and one that asks to quit is heard', async () => {
  const shell = { platform: { startChild, dataDir: folder.dataDir }, key: 'k', port: 1, shuttingDown: false } as unknown as Shell;
  const work = { portTaken: vi.fn(), quitAsked: vi.fn(), sheetOffered: vi.fn(), screenAsked: vi.fn() };
  const server = makeServerChild(
    shell,
    script(`process.parentPort.postMessage({ __zvQuit: 1 }); process.on('SIGTERM', () => process.exit(${portTakenExit}))`),
    work,
  );
  server.startServer();
  await vi.waitFor(() => expect(work.quitAsked).toHaveBeenCalledOnce(), 5000);
  expect(work.portTaken).not.toHaveBeenCalled();
  await server.stopServer();
  shell.shuttingDown = false;
  makeServerChild(shell, script(`process.exit(${portTakenExit})`), work).startServer();
  await vi.waitFor(() => expect(work.portTaken).toHaveBeenCalledOnce(), 5000);
  expect(said.join()).not.toContain('starting it again');
});

test('the shell prints what its server shows it, and says why when it can’t', async () => {
  const printer = new URL('../book/documents/server/pdf/shell-print.ts', import.meta.url).href;
  const asks = `import { _shellPdf, _shellPdfAvailable } from '${printer}';
    const tell = (address) => _shellPdf(address).then((pdf) => pdf.toString(), (error) => error.message).then((said) => console.log('told', said));
    if (_shellPdfAvailable()) { await tell('a page'); await tell(''); }
    process.on('SIGTERM', () => process.exit());`;
  const print = async (address: string): Promise<Uint8Array> => {
    if (!address) throw new Error('no paper');
    return Buffer.from(`${address} on paper`);
  };
  const shell = { platform: { startChild, print, dataDir: folder.dataDir }, key: 'k', port: 1, shuttingDown: false } as unknown as Shell;
  const server = makeServerChild(shell, script(asks), {
    portTaken: vi.fn(),
    quitAsked: vi.fn(),
    sheetOffered: vi.fn(),
    screenAsked: vi.fn(),
  });
  server.startServer();
  await vi.waitFor(() => expect(server.recentLines()).toEqual(['told a page on paper', 'told no paper']), 5000);
  await server.stopServer();
});

test('a server too busy to hear is made to end', async () => {
  const child = startChild(script(`console.log('busy'); for (;;);`), {});
  await once(child.output, 'data');
  await stopHard(child, 50);
  expect(() => process.kill(child.pid as number, 0)).toThrow('ESRCH');
});
