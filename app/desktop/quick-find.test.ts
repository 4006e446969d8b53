import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test, vi } from 'vitest';
import { startQuickFind } from './quick-find.ts';
import type { Shell } from './shell.ts';

afterEach(() => vi.restoreAllMocks());

const spare = 'CommandOrControl+Shift+Y';
test.each<[config: string, taken: string[], tried: string[], said: string]>([
  ['{}', [], ['Alt+Space'], '[quickfind] hotkey Alt+Space'],
  ['{"quickFindHotkey":"  Control+K "}', [], ['Control+K'], '[quickfind] hotkey Control+K'],
  ['{"quickFindHotkey":false}', [], [], '[quickfind] off (cfg.quickFindHotkey=false)'],
  ['not JSON', ['Alt+Space'], ['Alt+Space', spare], `[quickfind] hotkey ${spare}`],
  [`{"quickFindHotkey":"${spare}"}`, [spare], [spare], `[quickfind] no hotkey: ${spare} and Cmd-Shift-Y are taken`],
])('with the configuration %s and %j taken, the shortcuts tried are %j', async (config, taken, tried, said) => {
  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  const server = createServer((asked, answer) =>
    answer.end(asked.headers['x-zv-key'] === 'k' ? config : '{"quickFindHotkey":"refused"}'),
  ).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const asked: string[] = [];
  const registerShortcut = (keys: string): boolean => {
    asked.push(keys);
    return !taken.includes(keys);
  };
  await startQuickFind({
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    key: 'k',
    platform: { registerShortcut },
  } as unknown as Shell);
  server.close();
  expect(asked).toEqual(tried);
  expect(log).toHaveBeenLastCalledWith(said);
});
