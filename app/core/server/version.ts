import manifest from '../../../package.json' with { type: 'json' };

export const appVersion: string = manifest.version;
/** Whether the desktop shell runs this server. */
export const isPackaged: boolean = process.env['ZOVIRA_DESKTOP'] === '1';
/** That shell has no icon by the clock, and so can't keep running without a window. */
export const noTray: boolean = process.env['ZOVIRA_NO_TRAY'] === '1';

/** How the app names itself to the servers it asks. */
export function _zvUA(): string {
  return `Mozilla/5.0 (compatible; zovira/${appVersion})`;
}
