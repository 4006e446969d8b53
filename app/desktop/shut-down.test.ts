import { expect, test, vi } from 'vitest';
import { freePort } from './free-port.ts';
import { makeFolder, startTestShell } from './testing.ts';

test('"Shut down" in the header ends the shell and the server, and the next start brings the windows back', async () => {
  using folder = makeFolder();
  const port = await freePort();
  const first = await startTestShell(folder.dataDir, port);
  const stands = (test: string): Promise<void> =>
    vi.waitFor(async () => expect(await first.main.run(`Boolean(${test})`)).toBe(true), { interval: 100 });
  await first.main.run(`window.open('/?zvwin=companies', '_blank', 'width=820,height=610'), 0`);
  await vi.waitFor(() => expect(first.windows().some(({ address }) => address().includes('zvwin=companies'))).toBe(true), 20_000);
  await stands('window._zvPowerAsk');
  await first.main.run('void _zvPowerAsk()');
  await stands(`document.querySelector('#zvPowerGo')`);
  // The page may be gone before it can answer.
  first.main.run(`document.querySelector('#zvPowerGo').click()`).catch(() => {});
  await first.ended;
  await expect(fetch(`http://127.0.0.1:${port}`)).rejects.toThrow('fetch failed');

  const second = await startTestShell(folder.dataDir, port);
  await vi.waitFor(() => expect(second.windows().some(({ address }) => address().includes('zvwin=companies'))).toBe(true), 20_000);
  second.quit();
  await second.ended;
});
