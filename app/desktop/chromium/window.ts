import { EventEmitter, once } from 'node:events';
import { usualSize, type Asker, type Rectangle, type ShellWindow, type WindowEvents, type WindowPlan } from '../platform.ts';
import { unheard, type Browser, type Session } from './devtools.ts';
import { joinPage, type Page } from './page.ts';
import { readPlace, samePlace, setPlace, type Place } from './place.ts';
import type { ChromiumSession } from './session.ts';

/** What the windows share. */
export interface Host {
  browser: Browser;
  userAgent: string;
  /** The work areas of the displays, known from the first page on. */
  screens: Rectangle[];
  /** Opens a window of the browser on this address. */
  show(address: string, session: ChromiumSession): Promise<void>;
  answer(message: string, asker: Asker, argument: unknown): Promise<unknown>;
  /** The user pressed a notice. */
  pressed(id: number): void;
}

export interface ChromiumWindow extends ShellWindow {
  readonly session: ChromiumSession;
  /** The first address of its page, by which the page is known when it comes. */
  readonly label: string;
  page(): Page | undefined;
  join(session: Session, target: string, openedBy: 'the shell' | 'a page'): void;
  /** Its page is gone: the user closed it, or the shell did. */
  left(): void;
  /** Reads where the window stands, which the browser doesn't tell by itself. */
  look(): Promise<void>;
}

let opened = 0;

/**
 * A window of the browser. Chromium can neither hide a window nor keep one open, so a hidden one has no page: raised
 * again, it loads its last address.
 */
export function makeWindow(host: Host, plan: WindowPlan, session: ChromiumSession): ChromiumWindow {
  const { browser } = host;
  const events = new EventEmitter<WindowEvents>();
  const { x = 0, y = 0, width, height } = { ...usualSize, ...plan };
  let page: Page | undefined;
  let [isOpen, isHidden, address, zoom] = [true, false, plan.address, 1];
  let place: Place = { bounds: { x, y, width, height }, stand: plan.fullscreen ? 'fullscreen' : plan.maximized ? 'maximized' : 'normal' };

  /** Until then the browser tells where it put the window, and not where it belongs. */
  let isPlaced = false;

  const move = async (bounds: Partial<Rectangle>, stand: Place['stand']): Promise<void> => {
    if (page) await setPlace(browser, page.target, bounds, stand);
    isPlaced = true;
    await window.look();
  };
  const closePage = (): void => {
    if (page) unheard(browser.send('Target.closeTarget', { targetId: page.target }));
  };
  const end = (): void => {
    isOpen = false;
    events.emit('closed');
  };

  const window: ChromiumWindow = {
    events,
    session,
    label: `data:text/html,<title>${encodeURIComponent(plan.title ?? 'zovira')}</title><!--${++opened}-->`,
    page: () => page,
    isOpen: () => isOpen,
    isVisible: () => page !== undefined && place.stand !== 'minimized',
    isFocused: () => page?.isFocused() ?? false,
    isMaximized: () => place.stand === 'maximized',
    isFullscreen: () => place.stand === 'fullscreen',
    bounds: () => place.bounds,
    normalBounds: () => place.normal,
    address: () => page?.address() ?? address,
    pages: () => page?.count() ?? 0,
    join(given, target, openedBy) {
      page = joinPage(host, window, given, target, { bridge: plan.bridge ?? false, isLabelled: openedBy === 'the shell' });
      page.setZoom(zoom);
      isPlaced = openedBy === 'a page';
      if (isPlaced) return unheard(window.look());
      place.bounds = place.normal ?? centred(plan, host.screens[0]);
      unheard(move(place.bounds, place.stand));
      unheard(browser.send('Target.activateTarget', { targetId: target }));
    },
    left() {
      address = window.address();
      page = undefined;
      if (isOpen && !isHidden && (plan.mayClose?.() ?? true)) end();
    },
    async look() {
      if (!page || !isPlaced) return;
      const now = await readPlace(browser, page.target, place);
      const moved = !samePlace(now, place);
      place = now;
      if (moved) events.emit('placed');
    },
    load(to) {
      address = to;
      page?.load(to);
    },
    async run(code) {
      if (isHidden || !isOpen) throw new Error('the window has no page');
      if (!page) await once(events, 'turned');
      return page?.run(code);
    },
    download: (from) =>
      unheard(window.run(`Object.assign(document.createElement('a'), { href: ${JSON.stringify(from)}, download: '' }).click()`)),
    setZoom(factor) {
      zoom = factor;
      page?.setZoom(zoom);
    },
    raise() {
      isHidden = false;
      if (!page) return unheard(host.show(window.label, session));
      if (place.stand === 'minimized') unheard(move({}, 'normal'));
      unheard(browser.send('Target.activateTarget', { targetId: page.target }));
    },
    hide() {
      isHidden = true;
      closePage();
    },
    leaveFullscreen() {
      place = { ...place, stand: 'normal' };
      return move({}, 'normal');
    },
    close: closePage,
    destroy() {
      closePage();
      if (isOpen) end();
    },
  };
  return window;
}

function centred(plan: WindowPlan, area: Rectangle = { x: 0, y: 0, width: 1440, height: 900 }): Rectangle {
  const { width, height } = { ...usualSize, ...plan };
  const [x, y] = [area.x + (area.width - width) / 2, area.y + (area.height - height) / 2].map((at) => Math.max(0, Math.round(at))) as [
    number,
    number,
  ];
  return { x: plan.x ?? x, y: plan.y ?? y, width, height };
}
