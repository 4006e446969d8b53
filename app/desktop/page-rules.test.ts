import { expect, test, vi } from 'vitest';
import { _keyFor } from './launch-key.ts';
import { pageRules, whatOpens } from './page-rules.ts';
import type { PageRequest, ShellWindow } from './platform.ts';
import type { Shell } from './shell.ts';

const shell = { port: 3131 };
const own = 'http://127.0.0.1:3131';

test.each<[PageRequest, boolean]>([
  [{ referrer: '', page: `${own}/?zvwin=inbox` }, true],
  [{ referrer: '', page: 'http://localhost:3131/' }, true],
  [{ referrer: '', page: '' }, true],
  [{ referrer: '', page: 'data:text/html,print' }, true],
  [{ referrer: '', page: `${own}/`, frame: 'about:srcdoc' }, true],
  [{ referrer: '', page: `${own}/`, frame: 'https://example.com/' }, false],
  [{ referrer: '', page: 'http://localhost:31310/' }, false],
  [{ referrer: '', page: 'http://127.0.0.1:3131.example.com/' }, false],
  [{ referrer: `${own}/`, page: 'https://example.com/' }, false],
  [{ referrer: '' }, true],
  [{ referrer: `${own}/` }, true],
  [{ referrer: 'https://example.com/' }, false],
])('a request from %j carries the key: %s', (request, carries) => {
  expect(_keyFor(shell, request)).toBe(carries);
});

test.each([
  ['https://zones.example.com/a?preview=1', 'zvZonePreview', 'preview'],
  ['https://zones.example.com/a', 'zvZonePreview', 'outside'],
  ['about:blank', '', 'blank'],
  [`${own}/api/documents/7/download`, '', 'download'],
  [`${own}/api/documents/7/download?inline=1`, '', 'app'],
  [`${own}/?zvwin=inbox`, 'zvInboxWindow', 'app'],
  [`${own}0/?zvwin=inbox`, '', 'outside'],
])('%s for a window named "%s" opens: %s', (address, name, opens) => {
  expect(whatOpens(shell, address, name)).toBe(opens);
});

test('a file is downloaded by the window in which it was pressed: the main one may be hidden', () => {
  const [mainWindow, from] = [{ download: vi.fn() }, { download: vi.fn() }] as unknown as [ShellWindow, ShellWindow];
  const rules = pageRules({ ...shell, mainWindow, platform: { onWindow() {} } } as unknown as Shell);
  const address = `${own}/api/documents/7/download`;
  expect(rules.open({ address, frameName: '', from })).toBeUndefined();
  expect(from.download).toHaveBeenCalledWith(address);
  expect(mainWindow.download).not.toHaveBeenCalled();
});
