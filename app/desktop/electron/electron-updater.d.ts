/** What the shell uses of electron-updater, which the packaged app alone brings along. */
declare module 'electron-updater' {
  import type { EventEmitter } from 'node:events';
  interface UpdateInfo {
    version: string;
  }
  interface Events {
    'update-available': [UpdateInfo];
    'update-not-available': [UpdateInfo];
    'update-downloaded': [UpdateInfo];
    error: [Error];
  }
  interface AppUpdater extends EventEmitter<Events> {
    autoDownload: boolean;
    autoInstallOnAppQuit: boolean;
    checkForUpdates(): Promise<unknown>;
    quitAndInstall(): void;
  }
  const updater: { autoUpdater: AppUpdater };
  export default updater;
}
