import { unescape } from 'node:querystring';
import { _sheetPost } from './ask-server.ts';
import { _trayFront } from './main-window.ts';
import type { Shell } from './shell.ts';

const sheet = /\.(xlsx?|csv|tsv|ods|numbers)$/i;

/** The query that the page reads on load for one of the app's own links; empty for any other text. */
export function queryOf(link: string): string {
  const url = URL.parse(link);
  if (url?.protocol !== 'zovira:') return '';
  if (url.host === 'search') return `?${new URLSearchParams({ q: url.searchParams.get('q') ?? '' })}`;
  const [, type, id] = url.pathname.split('/').map(unescape);
  return url.host === 'open' && type && id ? `?${new URLSearchParams({ open: `${type}:${id}` })}` : '';
}

/** The link or the sheet among the arguments of a start. */
export function openingOf(given: string[]): string {
  return given.find((text) => queryOf(text) || sheet.test(text)) ?? '';
}

/** The user started the app again, or opened a link or a spreadsheet with it. */
export function openedWith(shell: Shell, what = ''): void {
  if (shell._quitting) return;
  const window = _trayFront(shell);
  if (sheet.test(what)) return void _sheetPost(shell, { path: what, source: 'shell' });
  const query = queryOf(what);
  // The page goes on with what it holds where it can read the link by itself.
  const code = `history.replaceState(null, '', ${JSON.stringify(`/${query}`)}), window._captureCheckUrl ? void _captureCheckUrl() : location.reload()`;
  if (query) void window.run(code).catch(() => {});
}
