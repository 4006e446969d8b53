import { BrowserWindow, session, type Session } from 'electron';

/** Shares nothing with the app's own pages. */
const ownSession = (): Session => session.fromPartition('print');

/** Whether a window only prints: it never shows, and is none of the app's. */
export function isPrinter({ webContents }: BrowserWindow): boolean {
  return webContents.session === ownSession();
}

/** Prints an address as a PDF, on the paper that its page names. */
export async function print(address: string): Promise<Uint8Array> {
  const window = new BrowserWindow({ show: false, webPreferences: { sandbox: true, javascript: false, session: ownSession() } });
  try {
    await window.loadURL(address);
    return await window.webContents.printToPDF({ printBackground: true, preferCSSPageSize: true, pageSize: 'A4' });
  } finally {
    window.destroy();
  }
}
