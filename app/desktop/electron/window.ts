import { EventEmitter, once } from 'node:events';
import { join } from 'node:path';
import { BrowserWindow, type BrowserWindowConstructorOptions } from 'electron';
import { shellMessages, touchIdMessages } from '#core/shared/shell.ts';
import { usualSize, type ShellWindow, type WebSession, type WindowEvents, type WindowLook, type WindowPlan } from '../platform.ts';
import { fingerprints } from './fingerprints.ts';
import { nativeWindow, remember, shellWindow } from './known.ts';
import { electronSession } from './session.ts';

/**
 * Chromium's numbers for a server that isn't there, or ended as it was asked: closed, reset, refused, without an answer; the last
 * is for a computer that joined or left a network meanwhile, which breaks off what it asks of itself, too.
 */
const unreached = new Set([-100, -101, -102, -324, -21]);

/** How a window of the app is made, whoever asks for it. Its pages are kept from the system and from one another. */
export function optionsFor({ bridge, frameless, ...look }: WindowLook, session?: WebSession): BrowserWindowConstructorOptions {
  const { maximized: _, fullscreen: __, ...place } = look;
  const web = session && electronSession(session);
  const messages = Object.entries({ ...shellMessages, ...(fingerprints() && touchIdMessages) }).map(
    ([name, message]) => `${name}=${message}`,
  );
  return {
    ...place,
    backgroundColor: '#0b1220',
    acceptFirstMouse: true,
    ...(look.fullscreen && { fullscreen: true }),
    ...(frameless && { frame: false, resizable: false }),
    webPreferences: {
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      // The browser's own reader for PDF files counts as one.
      plugins: true,
      ...(web && { session: web }),
      ...(bridge && { preload: join(import.meta.dirname, 'preload.cjs'), additionalArguments: [`--zv-bridge=${messages.join(',')}`] }),
    },
  };
}

export function openWindow({ address, session, parent, mayClose, ...look }: WindowPlan): ShellWindow {
  const owner = nativeWindow(parent);
  const window = new BrowserWindow({ ...usualSize, ...optionsFor(look, session), ...(owner && { parent: owner }) });
  if (look.maximized) window.maximize();
  if (look.title) window.on('page-title-updated', (event) => event.preventDefault());
  if (mayClose) {
    window.on('close', (event) => {
      if (!mayClose()) event.preventDefault();
    });
  }
  const own = shellWindow(window);
  if (!own) throw new Error('Electron did not announce the window');
  own.load(address);
  return own;
}

/** Takes a window that has just come up, ours or one that a page opened. */
export function joinWindow(window: BrowserWindow, session: WebSession): ShellWindow {
  const { webContents: contents } = window;
  const events = new EventEmitter<WindowEvents>();
  let isReady = false;
  const turned = (): void => void events.emit('turned');
  window.on('move', () => events.emit('placed'));
  window.on('resize', () => events.emit('placed'));
  window.once('closed', () => events.emit('closed'));
  contents.on('did-navigate', () => void (isReady = false));
  contents.on('dom-ready', () => {
    isReady = true;
    turned();
  });
  contents.on('did-finish-load', () => {
    events.emit('loaded');
    turned();
  });
  contents.on('did-navigate-in-page', turned);
  contents.on('did-fail-load', (_, code, _text, address, isMainFrame) => {
    if (isMainFrame && unreached.has(code)) events.emit('failed', address);
  });
  contents.on('render-process-gone', (_, { reason }) => reason !== 'clean-exit' && events.emit('crashed'));
  contents.on('zoom-changed', (_, direction) => events.emit('zoomed', direction));
  contents.on('console-message', ({ message }) => events.emit('said', message));

  const isOpen = (): boolean => !window.isDestroyed();
  const own: ShellWindow = {
    events,
    session,
    isOpen,
    isVisible: () => isOpen() && window.isVisible() && !window.isMinimized(),
    isFocused: () => isOpen() && window.isFocused(),
    isMaximized: () => isOpen() && window.isMaximized(),
    isFullscreen: () => isOpen() && window.isFullScreen(),
    bounds: () => window.getBounds(),
    normalBounds: () => window.getNormalBounds(),
    address: () => (isOpen() ? contents.getURL() : ''),
    pages: () => contents.navigationHistory.length(),
    // A page that can't be loaded shows why in the window itself.
    load: (address) => void contents.loadURL(address).catch(() => {}),
    async run(code) {
      if (!isReady) await once(events, 'turned');
      // The contents' own function would wait until the last picture has come.
      return (await contents.mainFrame.executeJavaScript(code, true)) as unknown;
    },
    download: (address) => contents.downloadURL(address),
    dragFile: (file, icon) => contents.startDrag({ file, icon }),
    setZoom: (factor) => isOpen() && contents.setZoomFactor(factor),
    raise() {
      if (!isOpen()) return;
      if (window.isMinimized()) window.restore();
      window.show();
      window.focus();
    },
    hide: () => isOpen() && window.hide(),
    async leaveFullscreen() {
      const left = once(window, 'leave-full-screen');
      window.setFullScreen(false);
      await left;
    },
    close: () => isOpen() && window.close(),
    destroy: () => isOpen() && window.destroy(),
  };
  remember(window, own);
  return own;
}
