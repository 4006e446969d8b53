import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Rectangle, ShellWindow, WindowPlan } from '../platform.ts';
import { unheard, type Browser, type Session } from './devtools.ts';
import type { ChromiumWindow, Host } from './window.ts';

export interface Windows {
  all: ChromiumWindow[];
  watchers: ((window: ShellWindow) => void)[];
  add(plan: WindowPlan): ChromiumWindow;
  open(plan: WindowPlan): ShellWindow;
}

interface Wanted {
  url: string;
  windowName: string;
  windowFeatures: string[];
}

/** Gives every page that comes up its window, under the rules of its session. The browser holds a new page back until then. */
export function takePages({ browser, screens }: Host, windows: Windows): void {
  const wanted = new Map<string, Wanted>();
  browser.on('Target.attachedToTarget', async ({ sessionId, targetInfo: { targetId, url, openerId = '' } }) => {
    const session = browser.session(sessionId);
    if (!screens.length) screens.push(...(await readScreens(session).catch(() => [])));
    const window = windows.all.find((each) => each.label === url);
    const opener = windows.all.find((each) => each.page()?.target === openerId);
    session.on('Page.windowOpen', (asked) => void wanted.set(targetId, asked));
    const asked = wanted.get(openerId);
    if (window) window.join(session, targetId, 'the shell');
    // A page without one is a tab that the user opened with the browser's own keys, and none of the app's.
    else if (!opener || !asked || !takePopup(windows, opener, asked, session, targetId)) refusePage(browser, session, targetId);
  });
  browser.on('Target.detachedFromTarget', ({ targetId }) => windows.all.find((each) => each.page()?.target === targetId)?.left());
  unheard(
    browser.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type: 'page' }] }),
  );
}

/**
 * Closes a page that is held back, once it runs on without any request getting through. Closed any sooner, it would hold
 * back for good whoever opened it: both run on one thread.
 */
function refusePage(browser: Browser, page: Session, targetId: string): void {
  const close = (): void => unheard(browser.send('Target.closeTarget', { targetId }));
  unheard(page.send('Fetch.enable'));
  page.send('Runtime.runIfWaitingForDebugger').then(close, close);
}

/** False when the page gets no window, or when the shell opens a better one in its place. */
function takePopup(
  windows: Windows,
  from: ChromiumWindow,
  { url: address, windowName: frameName, windowFeatures }: Wanted,
  session: Session,
  targetId: string,
): boolean {
  const look = from.session.rules.open({ address, frameName, from });
  if (!look) return false;
  // A window with a toolbar would be one of the browser's, with tabs.
  const plan = { ...look, address, session: from.session };
  if (windowFeatures.includes('toolbar')) windows.open(plan);
  else windows.add(plan).join(session, targetId, 'a page');
  return !windowFeatures.includes('toolbar');
}

async function readScreens(session: Session): Promise<Rectangle[]> {
  const { screenInfos } = await session.send('Emulation.getScreenInfos');
  return screenInfos.map(({ availLeft: x, availTop: y, availWidth: width, availHeight: height }) => ({ x, y, width, height }));
}

export function takeDownloads(browser: Browser, windows: Windows): void {
  unheard(
    browser.send('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath: join(homedir(), 'Downloads'), eventsEnabled: true }),
  );
  browser.on('Browser.downloadWillBegin', ({ frameId, guid }) => {
    const window = windows.all.find((each) => each.page()?.target === frameId);
    if (window?.session.rules.download(window) === false) unheard(browser.send('Browser.cancelDownload', { guid }));
  });
}
