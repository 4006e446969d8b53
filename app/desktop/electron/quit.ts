import type { App } from 'electron';
import type { Platform } from '../platform.ts';

type Ending = Pick<App, 'on' | 'once' | 'quit'>;

/** The one way in which the app ends: everything is saved and closed before the last step. */
export interface Quitting extends Pick<Platform, 'quit' | 'onQuit'> {
  hasBegun(): boolean;
  /** Ends the app with another last step, which must quit it in its turn. */
  quitInto(last: () => void): void;
}

export function makeQuitting(app: Ending): Quitting {
  let [hasBegun, isDone] = [false, false];
  let last = (): void => app.quit();
  return {
    hasBegun: () => hasBegun,
    quit: () => app.quit(),
    quitInto(step) {
      last = step;
      app.quit();
    },
    onQuit({ begins, ends }) {
      app.once('before-quit', () => {
        hasBegun = true;
        begins();
      });
      // The shell decides when the last window ends the app.
      app.on('window-all-closed', () => {});
      // By now the windows are closed.
      app.on('will-quit', (event) => {
        if (isDone) return;
        event.preventDefault();
        void ends().finally(() => {
          if (isDone) return;
          isDone = true;
          last();
        });
      });
    },
  };
}
