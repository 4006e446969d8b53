import { EventEmitter } from 'node:events';
import type { Updater } from '../platform.ts';

/** The updater of the installed app; its feed stands in the packaging configuration. */
export async function makeUpdater(): Promise<Updater> {
  const { autoUpdater } = (await import('electron-updater')).default;
  const events: Updater['events'] = new EventEmitter();
  autoUpdater.on('update-available', ({ version }) => events.emit('available', version));
  autoUpdater.on('update-not-available', () => events.emit('none'));
  autoUpdater.on('update-downloaded', ({ version }) => events.emit('downloaded', version));
  autoUpdater.on('error', (error) => events.emit('error', error));
  return {
    events,
    workAlone: () => void Object.assign(autoUpdater, { autoDownload: true, autoInstallOnAppQuit: true }),
    check: () => autoUpdater.checkForUpdates(),
    restart: () => autoUpdater.quitAndInstall(),
  };
}
