import type { Platform, ShellWindow } from './platform.ts';

/** What the parts of the shell share. */
export interface Shell {
  platform: Platform;
  /** Where the server listens, on this computer alone. */
  port: number;
  /** `http://127.0.0.1:<port>`, without a slash at the end. */
  address: string;
  /** The secret of this launch, by which the server knows the app's own requests. */
  key: string;
  mainWindow?: ShellWindow;
  /** Whether an icon in the menu bar or the tray can bring a hidden window back. */
  trayOk: boolean;
  /** Quitting has begun: no window is kept open, and the saved windows may no longer be emptied. */
  _quitting: boolean;
  /** The server is being stopped for good. */
  shuttingDown: boolean;
}

/** The two names by which a page may reach the server. */
export function ownOrigins({ port }: Pick<Shell, 'port'>): string[] {
  return [`http://127.0.0.1:${port}`, `http://localhost:${port}`];
}

/** Compares whole origins: port 31310 is not port 3131. */
export function isOwn(shell: Pick<Shell, 'port'>, address: string): boolean {
  return ownOrigins(shell).includes(URL.parse(address)?.origin ?? '');
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
