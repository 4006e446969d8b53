import { join } from 'node:path';
import { readJson, writeJson } from './json-file.ts';
import type { Rectangle, ShellWindow } from './platform.ts';
import { messageOf, type Shell } from './shell.ts';
import { isOnScreen, isRectangle } from './window-state.ts';

const mostWindows = 6;
const [firstOpensMs, eachLaterMs] = [700, 450];
const settleMs = 500;

interface SavedWindow {
  url: string;
  bounds: Rectangle;
}

/** The secondary windows, kept from one launch to the next. */
export interface WindowSession {
  captureSession(): void;
  captureSessionSoon(): void;
  restoreSession(): void;
  /** A window tells which panel it shows now. */
  panelShown(window: ShellWindow, panel: string): void;
  /** Captures what a window's life changes. */
  follow(window: ShellWindow): void;
}

export function makeWindowSession(shell: Shell): WindowSession {
  const { platform, address } = shell;
  const file = join(platform.dataDir, 'window-session.json');
  const panels = new Map<ShellWindow, string>();
  let pending: NodeJS.Timeout | undefined;
  /** Until then the file holds more than the windows that are open. */
  let isRead = false;

  /** Saved, and not reopened yet: a quit in the first seconds must not lose them. */
  const coming = new Set<SavedWindow>();

  const isSecondary = (url: string): boolean => url.startsWith(`${address}/`) && url.includes('zvwin=');
  const savedWindows = (): SavedWindow[] => {
    const { windows } = readJson(file) as { windows?: unknown };
    return Array.isArray(windows) ? windows.filter((saved) => typeof saved?.url === 'string') : [];
  };
  const openWindows = (): SavedWindow[] =>
    platform
      .windows()
      .filter((window) => window !== shell.mainWindow && window.isOpen() && isSecondary(window.address()))
      .map((window) => ({ url: onPanel(window.address(), panels.get(window)), bounds: window.bounds() }));

  function captureSession(): void {
    clearTimeout(pending);
    if (!isRead) return;
    try {
      const windows = [...openWindows(), ...coming];
      // A quit may close the windows first, and that is not the user closing them.
      const kept = windows.length || !shell._quitting ? 0 : countOr0(savedWindows);
      if (kept) return console.log(`[session] quitting with no windows left — keeping the ${kept} already saved`);
      writeJson(file, { at: Date.now(), windows: windows.slice(0, mostWindows) });
      console.log(
        `[session] captured ${windows.length} window(s): ${windows.map(({ url }) => url.replace(address, '')).join(', ') || 'none'}`,
      );
    } catch (error) {
      console.log(`[session] capture failed: ${messageOf(error)}`);
    }
  }
  function captureSessionSoon(): void {
    clearTimeout(pending);
    if (!shell._quitting) pending = setTimeout(captureSession, settleMs);
  }

  function reopen(saved: SavedWindow): void {
    if (shell._quitting) return;
    coming.delete(saved);
    const { url, bounds } = saved;
    try {
      if (!isSecondary(url)) {
        return console.log(`[session] skipped a saved window that is not this app: ${url.slice(0, 90)}`);
      }
      const place = isRectangle(bounds) && isOnScreen(bounds, platform.workAreas()) ? bounds : {};
      platform.open({ ...place, address: url, bridge: true, title: 'zovira' });
      console.log(`[session]   reopened ${url.replace(address, '')}`);
    } catch (error) {
      console.log(`[session] could not reopen a window: ${messageOf(error)}`);
    }
  }

  return {
    captureSession,
    captureSessionSoon,
    restoreSession() {
      let windows: SavedWindow[];
      isRead = true;
      try {
        windows = savedWindows();
      } catch (error) {
        const { code = messageOf(error) } = error as NodeJS.ErrnoException;
        // A first start has no such file.
        if (code === 'ENOENT') return;
        return console.log(`[session] nothing to restore (${code} reading ${file})`);
      }
      if (!windows.length) return console.log('[session] the saved session held no windows');
      console.log(`[session] restoring ${windows.length} window(s)`);
      // One after another: six pages at once would wait for one cold server.
      windows.slice(0, mostWindows).forEach((saved, at) => {
        coming.add(saved);
        setTimeout(reopen, firstOpensMs + at * eachLaterMs, saved);
      });
    },
    panelShown(window, panel) {
      const name = panel.replace(/[^\w:-]/g, '').slice(0, 60);
      if (!name || window === shell.mainWindow || panels.get(window) === name) return;
      panels.set(window, name);
      captureSessionSoon();
    },
    follow(window) {
      window.events.on('placed', captureSessionSoon);
      window.events.on('loaded', captureSessionSoon);
      window.events.once('closed', () => {
        panels.delete(window);
        captureSessionSoon();
      });
    },
  };
}

/** The address with the panel that the window shows now, in place of the one it was opened on. */
function onPanel(address: string, panel: string | undefined): string {
  return panel ? address.replace(/([?&]zvwin=)[^&#]*/, (_, start: string) => start + encodeURIComponent(panel)) : address;
}

function countOr0(read: () => unknown[]): number {
  try {
    return read().length;
  } catch {
    return 0;
  }
}
