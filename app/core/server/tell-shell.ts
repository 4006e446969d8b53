import type { FromShell, ToShell } from '#core/shared/shell.ts';

interface ShellPort {
  postMessage(message: ToShell): void;
  on(event: 'message', listener: (said: { data: FromShell }) => void): void;
}
const shellPort = (): ShellPort | undefined => (process as { parentPort?: ShellPort }).parentPort;

/** Tells the desktop shell that started this server; nobody hears it otherwise. */
export function tellShell(message: ToShell): void {
  shellPort()?.postMessage(message);
}

/** Hears what the shell answers. */
export function hearShell(listener: (message: FromShell) => void): void {
  shellPort()?.on('message', ({ data }) => listener(data));
}
