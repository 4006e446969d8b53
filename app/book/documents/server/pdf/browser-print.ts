import { execFile } from 'node:child_process';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { chromium, findProgram } from '#core/server/platform/programs.ts';

const run = promisify(execFile);

/** Prints an address with a browser that is installed on this computer and shows no window. */
export async function browserPrint(address: string, patienceMs = 60_000): Promise<Uint8Array> {
  const program = findProgram(chromium);
  if (!program) throw new Error('no browser was found on this computer that could print it');
  const folder = await mkdtemp(join(tmpdir(), 'zovira-pdf-'));
  const file = join(folder, 'page.pdf');
  // Chromium refuses to start as root with its sandbox.
  const rootFlags = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  const flags = ['--headless', '--disable-gpu', '--disable-dev-shm-usage', '--no-first-run', '--no-pdf-header-footer', ...rootFlags];
  try {
    await run(program, [...flags, `--user-data-dir=${join(folder, 'profile')}`, `--print-to-pdf=${file}`, address], {
      timeout: patienceMs,
      killSignal: 'SIGKILL',
    });
    return await readFile(file);
  } catch (error) {
    throw (error as { killed?: boolean }).killed ? new Error(`PDF generation timed out after ${patienceMs / 1000}s`) : error;
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  }
}
