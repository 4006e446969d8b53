import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { readJson, writeJson } from './json-file.ts';
import type { ShellWindow } from './platform.ts';
import type { Shell } from './shell.ts';
import { makeFolder } from './testing.ts';
import { makeWindowSession } from './window-session.ts';

const address = 'http://127.0.0.1:3131';
const bounds = { x: 0, y: 0, width: 800, height: 600 };
const windowOn = (path: string): ShellWindow =>
  ({ isOpen: () => true, address: () => address + path, bounds: () => bounds }) as ShellWindow;

let folder: ReturnType<typeof makeFolder>;
let said: string[];
beforeEach(() => {
  [folder, said] = [makeFolder(), []];
  vi.spyOn(console, 'log').mockImplementation((line) => void said.push(String(line)));
});
afterEach(() => {
  folder[Symbol.dispose]();
  vi.restoreAllMocks();
});

test('the saved windows last until the user closes them, not until the app does', () => {
  const file = join(folder.dataDir, 'window-session.json');
  const urls = (): string[] => (readJson(file) as { windows: { url: string }[] }).windows.map(({ url }) => url.replace(address, ''));
  const open: ShellWindow[] = [windowOn('/')];
  const shell = { address, _quitting: false, platform: { dataDir: folder.dataDir, windows: () => open } } as unknown as Shell;
  const session = makeWindowSession(shell);
  writeJson(file, { windows: [null, { url: 7 }] });
  session.restoreSession();
  expect(said).toEqual(['[session] the saved session held no windows']);

  open.push(...[1, 2, 3, 4, 5, 6, 7].map((number) => windowOn(`/?zvwin=p${number}`)));
  session.panelShown(open[1] as ShellWindow, `<${'x'.repeat(100)}>`);
  session.captureSession();
  expect(urls()).toEqual([`/?zvwin=${'x'.repeat(60)}`, '/?zvwin=p2', '/?zvwin=p3', '/?zvwin=p4', '/?zvwin=p5', '/?zvwin=p6']);
  expect(said.at(-1)).toContain('[session] captured 7 window(s): ');

  const next = makeWindowSession(shell);
  open.length = 1;
  next.captureSession();
  expect(urls(), 'a start that has not reopened them yet').toHaveLength(6);
  shell._quitting = true;
  session.captureSession();
  expect(urls(), 'a quit that closed them first').toHaveLength(6);
  expect(said.at(-1)).toBe('[session] quitting with no windows left — keeping the 6 already saved');
  shell._quitting = false;
  session.captureSession();
  expect(urls()).toEqual([]);
});
