import { execFile } from 'node:child_process';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { openPublicProxy } from '#core/server/outbound/public-proxy.ts';
import { chromium, findProgram } from '#core/server/platform/programs.ts';

const run = promisify(execFile);

interface Work {
  /** What the user is told took too long. */
  title: string;
  file: string;
  flags(file: string): string[];
  patienceMs: number;
}

/** The program of a browser that works without a window. Throws the sentence for a computer that has none. */
export function getHeadlessBrowser(): string {
  const program = findProgram(chromium);
  if (!program) throw new Error('No browser was found on this computer that could load the page. Install Chrome, Edge or Chromium.');
  return program;
}

/** Has a browser that is installed on this computer write a file about an address, without showing a window. */
async function browserFile(address: string, { title, file: name, flags, patienceMs }: Work): Promise<Uint8Array> {
  const program = getHeadlessBrowser();
  const folder = await mkdtemp(join(tmpdir(), 'zovira-page-'));
  const file = join(folder, name);
  // Chromium refuses to start as root with its sandbox.
  const rootFlags = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  const always = ['--headless', '--disable-gpu', '--disable-dev-shm-usage', '--no-first-run', ...rootFlags];
  try {
    await run(program, [...always, `--user-data-dir=${join(folder, 'profile')}`, ...flags(file), address], {
      timeout: patienceMs,
      killSignal: 'SIGKILL',
    });
    return await readFile(file);
  } catch (error) {
    throw (error as { killed?: boolean }).killed ? new Error(`${title} timed out after ${patienceMs / 1000}s`) : error;
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  }
}

export function browserPrint(address: string, patienceMs = 60_000): Promise<Uint8Array> {
  const flags = (file: string): string[] => ['--no-pdf-header-footer', `--print-to-pdf=${file}`];
  return browserFile(address, { title: 'PDF generation', file: 'page.pdf', flags, patienceMs });
}

/** A public page as a visitor sees its top, as PNG. Nothing that it loads can come from this computer or its network. */
export async function browserPicture(
  address: string,
  { width, height }: { width: number; height: number },
  mayReach?: (address: string) => boolean,
): Promise<Uint8Array> {
  if (!/^https?:\/\//i.test(address)) throw new Error('that is no web address');
  await using proxy = await openPublicProxy(mayReach);
  const guarded = [
    `--proxy-server=${proxy.address}`,
    '--proxy-bypass-list=<-loopback>',
    '--disable-quic',
    '--force-webrtc-ip-handling-policy=disable_non_proxied_udp',
  ];
  const size = [`--window-size=${width},${height}`, '--hide-scrollbars', '--virtual-time-budget=8000'];
  // The proxy stands until the picture is taken.
  const flags = (file: string): string[] => [...guarded, ...size, `--screenshot=${file}`];
  return await browserFile(address, { title: 'The picture of the page', file: 'page.png', flags, patienceMs: 30_000 });
}
