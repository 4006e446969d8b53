import { BrowserWindow, type WebContents } from 'electron';
import type { ShellWindow } from '../platform.ts';

const known = new WeakMap<BrowserWindow, ShellWindow>();
const native = new WeakMap<ShellWindow, BrowserWindow>();

export function remember(window: BrowserWindow, own: ShellWindow): void {
  known.set(window, own);
  native.set(own, window);
}

export function shellWindow(window: BrowserWindow | null): ShellWindow | undefined {
  return window ? known.get(window) : undefined;
}

export function nativeWindow(window: ShellWindow | undefined): BrowserWindow | undefined {
  return window && native.get(window);
}

export function windowOf(contents: WebContents): ShellWindow | undefined {
  return shellWindow(BrowserWindow.fromWebContents(contents));
}

export function allWindows(): ShellWindow[] {
  return BrowserWindow.getAllWindows().flatMap((window) => shellWindow(window) ?? []);
}
