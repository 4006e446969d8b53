import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { writeJson } from './json-file.ts';
import { startQuickFind } from './quick-find.ts';
import type { Shell } from './shell.ts';
import { makeFolder } from './testing.ts';

afterEach(() => vi.restoreAllMocks());

/** The shortcuts that are tried, and what is said of them, where the server gives this answer. */
async function find(config: string, taken: string[] = [], dataDir = ''): Promise<{ tried: string[]; said: unknown }> {
  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  const server = createServer((asked, answer) =>
    answer.end(asked.headers['x-zv-key'] === 'k' ? config : '{"quickFindHotkey":"refused"}'),
  ).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const tried: string[] = [];
  const registerShortcut = (keys: string): boolean => {
    tried.push(keys);
    return !taken.includes(keys);
  };
  await startQuickFind({
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    key: 'k',
    platform: { registerShortcut, dataDir },
  } as unknown as Shell);
  server.close();
  return { tried, said: log.mock.lastCall?.[0] };
}

const spare = 'CommandOrControl+Shift+Y';
test.each<[config: string, taken: string[], tried: string[], said: string]>([
  ['{}', [], ['Alt+Space'], '[quickfind] hotkey Alt+Space'],
  ['{"quickFindHotkey":"  Control + K "}', [], ['Control+K'], '[quickfind] hotkey Control+K'],
  ['{"quickFindHotkey":false}', [], [], '[quickfind] off (cfg.quickFindHotkey=false)'],
  ['not JSON', ['Alt+Space'], ['Alt+Space', spare], `[quickfind] hotkey ${spare}`],
  [`{"quickFindHotkey":"${spare}"}`, [spare], [spare], `[quickfind] no hotkey: ${spare} and Cmd-Shift-Y are taken`],
])('with the configuration %s and %j taken, the shortcuts tried are %j', async (config, taken, tried, said) => {
  expect(await find(config, taken)).toEqual({ tried, said });
});

test('an app that is locked as it starts keeps to the shortcut that its user chose, or to none', async () => {
  using folder = makeFolder();
  const { dataDir } = folder;
  const locked = '{"ok":false,"locked":true}';
  for (const [quickFindHotkey, tried] of [
    ['Control+K', ['Control+K']],
    [false, []],
  ]) {
    writeJson(join(dataDir, 'zovira.config.json'), { quickFindHotkey });
    expect(await find(locked, [], dataDir)).toMatchObject({ tried });
  }
});
