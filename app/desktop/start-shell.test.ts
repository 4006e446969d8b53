import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { freePort } from './free-port.ts';
import { readJson } from './json-file.ts';
import type { Platform, ShellWindow } from './platform.ts';
import { becomeOnlyShell } from './running.ts';
import { makeFolder, startTestShell, type TestShell } from './testing.ts';

const whoami = `fetch('/api/whoami').then((answer) => answer.json())`;
/** Through the app: a file that was written behind its back may be overwritten by its next save. */
const saving = (settings: string): string =>
  `fetch('/api/config', { method: 'POST', body: '${settings}', headers: { 'content-type': 'application/json' } }).then(({ ok }) => ok)`;
const until = <Value>(check: () => Value | Promise<Value>): Promise<Value> => vi.waitFor(check);

/** The browser's processes that show pages, among those that this one started. */
function pagesBelow(root: number): number[] {
  const all = execFileSync('ps', ['-eo', 'pid=,ppid=,args='], { encoding: 'utf8' })
    .split('\n')
    .map((line) => /(\d+)\s+(\d+)\s+(.*)/.exec(line) ?? [])
    .map(([, pid, parent, command = '']) => ({ pid: Number(pid), parent: Number(parent), command }));
  const below = (pid: number): typeof all => all.filter(({ parent }) => parent === pid).flatMap((child) => [child, ...below(child.pid)]);
  return below(root).flatMap(({ pid, command }) => (command.includes('--type=renderer') ? pid : []));
}

let folder: ReturnType<typeof makeFolder>;
let port: number;
let said: string[];
let running: TestShell[];
const start = async (desk: Partial<Platform> = {}): Promise<TestShell> => {
  const shell = await startTestShell(folder.dataDir, port, desk);
  running.push(shell);
  return shell;
};
const quit = async (shell: TestShell): Promise<void> => {
  shell.quit();
  await shell.ended;
};
const others = (shell: TestShell): ShellWindow[] => shell.windows().filter((window) => window !== shell.main);

beforeEach(async () => {
  [folder, port, said, running] = [makeFolder(), await freePort(), [], []];
  vi.spyOn(console, 'log').mockImplementation((line) => void said.push(String(line)));
});
afterEach(async () => {
  await Promise.all(running.map(quit));
  folder[Symbol.dispose]();
  vi.restoreAllMocks();
});

describe('the desktop shell', () => {
  test('a server that was killed comes back, and the open page goes on', async () => {
    const { main } = await start();
    await main.run(`window.typed = 'half a sentence'`);
    const { pid } = (await main.run(whoami)) as { pid: number };
    process.kill(pid, 'SIGKILL');
    const next = await until(async () => (await main.run(whoami)) as { pid: number });
    expect(next.pid).not.toBe(pid);
    expect(await main.run('typed')).toBe('half a sentence');

    process.kill(next.pid, 'SIGKILL');
    await until(async () => expect(await main.run(`fetch('/').then(() => 'up', () => 'down')`)).toBe('down'));
    await main.run('void location.reload()');
    await until(async () => expect(await main.run(`document.title + typeof window.typed`)).toBe('zoviraundefined'));
  });

  test('a window whose page crashed loads it again', async () => {
    const { main } = await start();
    await main.run(`window.typed = 'half a sentence'`);
    for (const pid of pagesBelow(process.pid)) process.kill(pid, 'SIGKILL');
    await until(async () => expect(await main.run(`document.title + typeof window.typed`)).toBe('zoviraundefined'));
  });

  test('a page from elsewhere gets no key, and no way to the shell', async () => {
    const { main, windows } = await start();
    const script = (await main.run(`document.querySelector('script[src]').src`)) as string;
    const told: string[] = [];
    const foreign = createServer((asked, answer) => {
      if (asked.url?.startsWith('/told')) told.push(asked.url);
      const tell = (what: string): string => `fetch('/told?${what}')`;
      const page = `<script src="${script}?again" onload="${tell('let in')}" onerror="${tell('kept out')}"></script><script>${tell("'+typeof zvQuitApp+typeof zvAsk+'")}</script>`;
      answer.setHeader('content-type', 'text/html').end(page);
    }).listen(0, '127.0.0.1');
    await once(foreign, 'listening');
    const address = `http://127.0.0.1:${(foreign.address() as AddressInfo).port}/`;
    await main.run(`void window.open('${address}?preview=1', 'zvZonePreview', 'width=700,height=500')`);
    await until(() => expect(told.sort()).toEqual(['/told?kept%20out', '/told?undefinedundefined']));
    expect(await main.run(`fetch("${script}?again").then((answer) => answer.status)`)).toBe(200);
    expect(windows()).toHaveLength(2);
    foreign.close();
  });

  test('the windows come back where they were, on the panel they showed', async () => {
    const first = await start();
    // Also where nobody asks the app to quit, as at the end of the computer's day.
    first.main.events.emit('placed');
    await until(() => expect(readJson(join(folder.dataDir, 'window-state.json'))).toMatchObject({ bounds: first.main.bounds() }));
    await first.main.run(`void window.open('/?zvwin=inbox', 'zvInboxWindow', 'width=800,height=600,left=40,top=30')`);
    const inbox = await until(() => others(first)[0] ?? expect.fail('no window'));
    await inbox.run(`goPanel('companies').then(() => zvWinPanel('<compan>ies'))`);
    await quit(first);
    await expect(fetch(first.main.address())).rejects.toThrow('fetch failed');

    const second = await start();
    const [again] = await until(() => (others(second).length ? others(second) : expect.fail('no window')));
    expect(again?.address()).toBe(`http://127.0.0.1:${port}/?zvwin=companies`);
    await until(() => expect(again?.bounds()).toEqual(inbox.bounds()));
    expect(second.main.bounds()).toEqual(first.main.bounds());
  });

  test('a mail that was just being written is found again from its window', async () => {
    const first = await start();
    await first.main.run('void _inboxComposeNew()');
    const composer = await until(() => others(first)[0] ?? expect.fail('no window'));
    const type = `document.querySelector('#inbCmpBody2').prepend('Half a sentence'), dispatchEvent(new InputEvent('input'))`;
    await until(() => composer.run(type));
    await quit(first);

    const second = await start();
    const again = await until(() => others(second)[0] ?? expect.fail('no window'));
    expect(again.address()).toContain('?zvwin=inbox&');
    await until(async () => expect(await again.run(`document.getElementById('toasts').textContent`)).toContain('is under Drafts'));
  });

  test('quitting asks over something half-written first: who stays keeps all windows and the server, and who goes what was just typed', async () => {
    const asked: (string[] | undefined)[] = [];
    const stood: unknown[] = [];
    let asksThere = async (): Promise<unknown> => undefined;
    const shell = await start({
      async ask({ buttons }) {
        stood.push(await asksThere());
        return asked.push(buttons) - 1;
      },
    });
    const { main } = shell;
    asksThere = () => main.run(`document.querySelector('#zvPowerAsk') !== null`);
    await main.run(`void window.open('/?zvwin=inbox', 'zvInboxWindow', 'width=800,height=600,left=40,top=30')`);
    await until(() => expect(others(shell)).toHaveLength(1));
    await main.run(`void _zvAskP('What was agreed?', '', { textarea: true })`);
    await until(() => main.run(`document.querySelector('dialog textarea').value = 'Half a sentence'`));
    await main.run('void _zvPowerAsk(), void _zvPowerGo()');
    await until(async () => expect([asked, await main.run(`document.querySelector('#zvPowerAsk')`)]).toEqual([[['Stay', 'Quit']], null]));
    expect(await main.run(whoami)).toMatchObject({ ok: true });
    expect([await main.run(`document.querySelector('dialog textarea').value`), others(shell).length]).toEqual(['Half a sentence', 1]);

    await main.run(`addEventListener('blur', () => void ${saving('{"signature":"Elin"}')})`);
    await quit(shell);
    expect(asked).toHaveLength(2);
    // Two questions at once would contradict each other.
    expect(stood).toEqual([false, false]);
    expect(readJson(join(folder.dataDir, 'zovira.config.json'))).toMatchObject({ signature: 'Elin' });
  });

  test('the close button keeps the app where an icon brings it back, and quits it where the user wants that', async () => {
    const shell = await start();
    const { main, notices } = shell;
    main.close();
    await until(() => expect(main.isVisible()).toBe(false));
    expect([main.isOpen(), notices.map(({ title }) => title)]).toEqual([true, ['zovira is still running']]);

    const menu = await shell.tray?.menu();
    const show = menu?.find(({ label }) => label === 'Open zovira')?.click;
    show?.();
    await until(() => expect([main.isVisible(), main.isFocused()]).toEqual([true, true]));
    main.close();
    await until(() => expect(main.isVisible()).toBe(false));
    expect(notices).toHaveLength(1);

    show?.();
    await until(() => expect(main.isVisible()).toBe(true));
    await main.run(saving('{"keepRunning":false}'));
    main.close();
    await shell.ended;
  });

  test('the shortcut opens the search from anywhere, and closes it when it is in front', async () => {
    const { main, shortcuts } = await start();
    const isOpen = (): Promise<unknown> => main.run(`document.getElementById('cmdkOverlay') !== null`);
    for (const open of [true, false]) {
      shortcuts.get('Alt+Space')?.();
      await until(async () => expect(await isOpen()).toBe(open));
    }
    main.close();
    await until(() => expect(main.isVisible()).toBe(false));
    shortcuts.get('Alt+Space')?.();
    await until(async () => expect([await isOpen(), main.isFocused()]).toEqual([true, true]));
  });

  test('one zoom holds for all windows, now and later', async () => {
    const shell = await start();
    const { main } = shell;
    const width = (await main.run('innerWidth')) as number;
    const cases = [
      [1.234, 1.23],
      [2, 1.6],
      [0.3, 0.6],
    ];
    for (const [asked, factor] of cases) expect(await main.run(`zvZoomSet(${asked})`)).toMatchObject({ factor, chosen: true });
    await until(async () => expect(await main.run('innerWidth')).toBe(Math.round(width / 0.6)));
    expect(readJson(join(folder.dataDir, 'zoom.json'))).toMatchObject({ factor: 0.6 });

    await main.run(`void window.open('/?zvwin=geomap', 'zvPanel_geomap', 'width=600,height=600')`);
    const map = await until(() => others(shell)[0] ?? expect.fail('no window'));
    await until(async () => expect(await map.run('innerWidth')).toBe(1000));
    expect(await map.run(`zvZoomSet('fit')`)).toMatchObject({ factor: 1, fit: 1, chosen: false });
  });

  test('what a page opens goes where it belongs', async () => {
    const { main, outside, windows } = await start();
    await main.run(
      `void window.open('https://example.com/a'), void window.open('file:///etc/passwd'), void (location.href = 'https://example.com/b')`,
    );
    await until(() => expect(outside).toEqual(['https://example.com/a', 'https://example.com/b']));
    expect(windows()).toEqual([main]);
    expect(main.address()).toBe(`http://127.0.0.1:${port}/`);
  });

  test('a window whose page went on to the browser says so', async () => {
    const shell = await start();
    const { main, outside } = shell;
    await main.run(saving('{"outlookClientId":"a1"}'));
    await main.run(`void (window.signIn = window.open('/api/outlook/oauth/start', '', 'width=520,height=700'))`);
    const window = await until(() => others(shell)[0] ?? expect.fail('no window'));
    await until(async () => expect(await window.run('document.body.textContent')).toContain('login.microsoftonline.com has opened there'));
    expect(outside).toEqual([expect.stringContaining('https://login.microsoftonline.com/')]);
    await main.run('signIn.close()');
    await until(() => expect(others(shell)).toEqual([]));
  });

  test('a second launch brings the first forward, and so does a spreadsheet that is opened with the app', async () => {
    const { main } = await start();
    using other = makeFolder();
    for (const opened of ['', '/tmp/customers.csv']) {
      main.close();
      await until(() => expect(main.isVisible()).toBe(false));
      expect(await becomeOnlyShell(port, other.dataDir, opened)).toBeUndefined();
      await until(() => expect(main.isVisible()).toBe(true));
    }
  });
});
