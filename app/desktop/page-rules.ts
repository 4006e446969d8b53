import { html } from './html.ts';
import type { SessionRules, ShellWindow } from './platform.ts';
import { isOwn, type Shell } from './shell.ts';

const closeAfterMs = 400;
/** What the app's own pages may ask of the system; a page from elsewhere gets none of it. */
const permitted = new Set([
  'notifications',
  'clipboard-read',
  'clipboard-sanitized-write',
  'media',
  'display-capture',
  'geolocation',
  'fullscreen',
]);
/** Schemes that are safe to hand on from a page, which may hold a stranger's mail. */
const outside = /^(https?|mailto|tel|sms):/i;

export type Opens = 'preview' | 'blank' | 'download' | 'app' | 'outside';

/** What becomes of an address for which a page wants a window. */
export function whatOpens(shell: Pick<Shell, 'port'>, address: string, frameName: string): Opens {
  const url = URL.parse(address);
  if (frameName === 'zvZonePreview' && /^https?:/.test(address) && url?.searchParams.get('preview') === '1') return 'preview';
  if (!address || address === 'about:blank') return 'blank';
  if (!url || !isOwn(shell, address)) return 'outside';
  return /\/api\/.*\/download$/.test(url.pathname) && url.searchParams.get('inline') !== '1' ? 'download' : 'app';
}

/** What the pages of the app's windows may do. */
export function pageRules(shell: Shell): SessionRules {
  const showing = new WeakSet<ShellWindow>();
  shell.platform.onWindow((window) => window.events.on('loaded', () => showing.add(window)));

  /** Whether it was opened for what it is asked for now, and shows nothing yet. */
  const isEmpty = (window: ShellWindow): boolean => window !== shell.mainWindow && !showing.has(window) && window.pages() <= 1;
  const openOutside = (address: string): void => {
    if (outside.test(address)) shell.platform.openOutside(address);
    else console.log(`[shell] refused to hand on an address of the scheme ${URL.parse(address)?.protocol ?? 'unknown'}`);
  };
  return {
    open({ address, frameName, from }) {
      const opens = whatOpens(shell, address, frameName);
      // The system asks where to save it over the window that downloads, and the main one may be hidden.
      if (opens === 'download') from.download(address);
      if (opens === 'outside') openOutside(address);
      return opens === 'download' || opens === 'outside' ? undefined : { bridge: opens === 'app' };
    },
    mayLoad(window, address) {
      const page = window.address();
      // A preview stays among its own pages, as the app's windows stay in the app.
      const isOutside = /^https?:/.test(page) && !isOwn(shell, page);
      if (isOwn(shell, address) !== isOutside) return true;
      if (isOutside) return false;
      openOutside(address);
      // A sign-in leads straight out of the app, and whoever opened it closes its window in the end. What is refused here ends first.
      if (isOwn(shell, page) && isEmpty(window)) setImmediate(() => window.isOpen() && window.load(wayOn(address)));
      return false;
    },
    permits: (permission, address) => permitted.has(permission) && isOwn(shell, address),
    download(window) {
      // A window that was opened for the file alone has nothing to show.
      if (window && isEmpty(window)) setTimeout(() => window.destroy(), closeAfterMs);
      return true;
    },
  };
}

/** What a window says whose page went to the user's browser. */
function wayOn(address: string): string {
  const page = `<!doctype html><title>zovira</title><style>${style}</style>
<h1>Go on in your browser</h1><p>${html(new URL(address).host)} has opened there. Leave this window open until you are done.</p>`;
  return `data:text/html;charset=utf-8,${encodeURIComponent(page)}`;
}

const style = `
  body { margin: 30vh auto 0; width: min(22rem, 100% - 3rem); font: 15px/1.5 system-ui, sans-serif; background: #0b1220; color: #dbe4ee; text-align: center }
  h1 { font-size: 18px; margin: 0 0 8px }
  p { margin: 0; color: #9db0c4; overflow-wrap: anywhere }
`;
