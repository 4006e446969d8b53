import { EventEmitter } from 'node:events';
import { app } from 'electron';
import type { Updater } from '../platform.ts';
import type { Quitting } from './quit.ts';

/** The updater of the installed app; its feed stands in the packaging configuration. */
export async function makeUpdater(quitInto: Quitting['quitInto']): Promise<Updater> {
  const { autoUpdater } = (await import('electron-updater')).default;
  const events: Updater['events'] = new EventEmitter();
  autoUpdater.on('update-available', ({ version }) => events.emit('available', version));
  autoUpdater.on('update-not-available', () => events.emit('none'));
  autoUpdater.on('update-downloaded', ({ version }) => events.emit('downloaded', version));
  autoUpdater.on('error', (error) => events.emit('error', error));
  return {
    events,
    workAlone: () => void Object.assign(autoUpdater, { autoDownload: true, autoInstallOnAppQuit: true }),
    async check() {
      // Nothing comes back, and no event, where the system's own packages keep the app current.
      if (!(await autoUpdater.checkForUpdates())) throw new Error('This copy of zovira does not update itself.');
    },
    // Installed any sooner, the new version would find this one still open, and give way to it.
    restart: () =>
      quitInto(() => {
        autoUpdater.once('error', () => app.quit());
        autoUpdater.quitAndInstall();
      }),
  };
}
