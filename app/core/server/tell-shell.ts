import type { ToShell } from '#core/shared/shell.ts';

/** Tells the desktop shell that started this server; nobody hears it otherwise. */
export function tellShell(message: ToShell): void {
  (process as { parentPort?: { postMessage(message: ToShell): void } }).parentPort?.postMessage(message);
}
