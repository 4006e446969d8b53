import { on } from '#core/page/handlers.ts';
import { shownPanel } from '#core/page/panels.ts';
import { showToast } from '#core/page/toast.ts';
import { _zvBusSend, presentRole } from './bus.ts';
import { _zvInboxFrame } from './opened-as.ts';
import { _zvWinArm } from './open-here.ts';

interface Screen {
  availWidth?: number;
  availHeight?: number;
  availLeft?: number;
  availTop?: number;
}
export interface Place {
  width: number;
  height: number;
  left: number;
  top: number;
}

let popped = 0;
let inboxWindow: Window | null = null;

/** Each new window stands a little beside the one before; the seventh is back at the first place. */
export function placeOf(screen: Screen, count: number): Place {
  const width = Math.max(900, screen.availWidth || 1440);
  const height = Math.max(600, screen.availHeight || 900);
  const own = { width: Math.min(1180, Math.round(width * 0.62)), height: Math.min(1000, height - 60) };
  const offset = (count % 6) * 28;
  const left = (screen.availLeft ?? 0) + Math.round((width - own.width) / 2) + offset;
  return { ...own, left, top: (screen.availTop ?? 0) + 20 + offset };
}

/** The name under which a window for this id or page is found again. */
export function windowName(kind: string, of: string): string {
  return kind + of.replace(/[^\w-]/g, '');
}

function features(place: Partial<Place>): string {
  return Object.entries(place)
    .map(([key, value]) => `${key}=${value}`)
    .join(',');
}

/** Opens a window beside this one; null when it was refused. `title` names what stays here then. */
export function _zvPopWindow(url: string, name: string, title?: string): Window | null {
  const opened = window.open(url, name, features(placeOf(screen, popped++)));
  if (!opened)
    showToast({
      kind: 'error',
      title: 'Could not open a window',
      msg: `This build of the app refused it. ${title || 'The page'} stays here.`,
    });
  return opened;
}

/** Puts the record page that is open into a window of its own. */
export function _zvPagePopOut(): void {
  const stop = on._navCur;
  if (stop?.kind !== 'entity') return;
  const record = encodeURIComponent(`${stop.type}:${stop.id}`);
  if (!_zvPopWindow(`/?zvwin=companies&zvrole=records&zvopen=${record}`, windowName('zvRec_', stop.id), 'This record')) return;
  showToast({ kind: 'success', title: 'Opened in its own window', msg: 'Records you open from your other windows will land there.' });
  if (!on._navGoBack()) void on.goPanel('companies');
}

export function _zvPanelPopOut(panel: string): void {
  const label = on._navLocLabel({ kind: 'panel', panel });
  if (!_zvPopWindow(`/?zvwin=${encodeURIComponent(panel)}`, windowName('zvPanel_', panel), label)) return;
  showToast({ kind: 'success', title: 'Opened in its own window', msg: label });
  void on.goPanel('summary');
}

function openInbox(): void {
  inboxWindow = window.open('/?zvwin=inbox', 'zvInboxWindow', features({ width: 1100, height: 900 }));
  if (!inboxWindow) {
    showToast({
      kind: 'error',
      title: 'Could not open a second window',
      msg: 'This build of the app refused the window. The inbox stays here.',
    });
    return;
  }
  _zvWinArm();
  if (shownPanel() === 'inbox') void on.goPanel('summary');
  showToast({ kind: 'success', title: 'Inbox opened in its own window', msg: 'Records you open from it land back here.' });
}

/** Opens the inbox in its own window, or brings that one to the front; `button` is the one that was pressed. */
export function _zvInboxWinOpen(button?: HTMLButtonElement): void {
  if (_zvInboxFrame) return;
  if (!presentRole(['inbox'])) return openOrFocus(button);
  // It may show another page by now, or have been opened by another window, or by the shell.
  void _zvBusSend(['inbox'], { kind: 'panel', panel: 'inbox' }).then((isThere) => isThere || openOrFocus(button));
}

function openOrFocus(button?: HTMLButtonElement): void {
  if (inboxWindow && !inboxWindow.closed) inboxWindow.focus();
  else openAnew(button);
}

function openAnew(button?: HTMLButtonElement): void {
  const content = [...(button?.childNodes ?? [])];
  if (button) Object.assign(button, { disabled: true, textContent: 'Opening…' });
  try {
    openInbox();
  } catch (error) {
    showToast({ kind: 'error', title: 'Could not open the inbox window', msg: error instanceof Error ? error.message : String(error) });
  } finally {
    button?.replaceChildren(...content);
    if (button) button.disabled = false;
  }
}
