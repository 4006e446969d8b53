import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Rectangle, ShellWindow } from './platform.ts';
import { shouldKeep } from './close-keeps.ts';
import { makeRests } from './start-shell.ts';
import { makeFolder } from './testing.ts';
import { loadWinState, saveWinState } from './window-state.ts';

const screen = [{ x: 0, y: 0, width: 1600, height: 1000 }];
const place = { x: 100, y: 80, width: 1200, height: 800 };
let folder: ReturnType<typeof makeFolder>;
beforeEach(() => void (folder = makeFolder()));
afterEach(() => folder[Symbol.dispose]());

test.each([
  ['a good place', { maximized: false, fullscreen: false, bounds: place }, { maximized: false, fullscreen: false, bounds: place }],
  ['too narrow a place', { maximized: true, fullscreen: false, bounds: { ...place, width: 900 } }, { maximized: true, fullscreen: false }],
  ['a display that is gone', { maximized: false, fullscreen: false, bounds: { ...place, x: 1600 } }, null],
  ['a broken place', { fullscreen: true, bounds: { x: null } }, { maximized: false, fullscreen: true }],
  ['no object', 7, null],
])('%s comes back as far as it can be used', (_, saved, loaded) => {
  writeFileSync(join(folder.dataDir, 'window-state.json'), JSON.stringify(saved));
  expect(loadWinState(folder.dataDir, screen)).toEqual(loaded);
});

test('a window keeps its normal place while it fills the screen', () => {
  const save = (fills: boolean, bounds: Rectangle, normal?: Rectangle): void =>
    saveWinState(folder.dataDir, {
      isOpen: () => true,
      isFullscreen: () => fills,
      isMaximized: () => fills,
      bounds: () => bounds,
      normalBounds: () => normal,
    } as ShellWindow);
  const full = { x: 0, y: 0, width: 1600, height: 1000 };
  save(false, place);
  save(true, full);
  expect(loadWinState(folder.dataDir, screen)).toEqual({ maximized: false, fullscreen: true, bounds: place });
  save(true, full, { ...place, x: 5 });
  expect(loadWinState(folder.dataDir, screen)?.bounds?.x).toBe(5);
});

test('while a backup waits to take the book’s place, closing the window quits, so that the next start completes it', () => {
  const storage = join(folder.dataDir, 'out', 'storage');
  const kept = (): boolean => shouldKeep({ userData: folder.dataDir, trayOk: true });
  expect(kept()).toBe(true);
  mkdirSync(storage, { recursive: true });
  writeFileSync(join(storage, 'zovira.db.restore'), '');
  expect(kept()).toBe(false);
});

test('a page that crashes again and again rests longer each time, and one that held for long is back at once', () => {
  let now = 0;
  const next = makeRests(() => now);
  const rests = Array.from({ length: 9 }, () => next());
  expect(rests).toEqual([500, 1000, 2000, 4000, 8000, 16_000, 32_000, 60_000, 60_000]);
  now += 60 * 60_000;
  expect([next(), next()]).toEqual([500, 1000]);
});
