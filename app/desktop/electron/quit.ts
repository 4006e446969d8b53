import { setImmediate as nextTurn } from 'node:timers/promises';
import type { App } from 'electron';
import type { Platform } from '../platform.ts';

type Ending = Pick<App, 'on' | 'quit'>;

/** The one way in which the app ends: everything is saved and closed before the last step. */
export interface Quitting extends Pick<Platform, 'quit' | 'onQuit'> {
  hasBegun(): boolean;
  /** Ends the app with another last step, which must quit it in its turn. */
  quitInto(last: () => void): void;
}

export function makeQuitting(app: Ending): Quitting {
  let state: 'runs' | 'asks' | 'may quit' | 'quits' | 'done' = 'runs';
  const plainly = (): void => app.quit();
  let last = plainly;
  return {
    hasBegun: () => state === 'quits' || state === 'done',
    quit(how) {
      if (how && state !== 'quits' && state !== 'done') state = 'may quit';
      app.quit();
    },
    quitInto(step) {
      last = step;
      app.quit();
    },
    onQuit({ mayQuit, begins, ends }) {
      async function ask(): Promise<void> {
        state = 'asks';
        const may = await mayQuit().catch(() => true);
        // It may have been made to end in the meantime.
        if (state !== 'asks') return;
        state = may ? 'may quit' : 'runs';
        if (!may) last = plainly;
        // Asked for while Electron still hears that it was prevented, the next one would close the windows and not end the app.
        else await nextTurn().then(() => app.quit());
      }
      // Every way to quit comes here first, those of the system's own menus too.
      app.on('before-quit', (event) => {
        if (state === 'runs' || state === 'asks') event.preventDefault();
        if (state === 'runs') void ask();
        if (state !== 'may quit') return;
        state = 'quits';
        begins();
      });
      // The shell decides when the last window ends the app.
      app.on('window-all-closed', () => {});
      // By now the windows are closed.
      app.on('will-quit', (event) => {
        if (state === 'done') return;
        event.preventDefault();
        void ends().finally(() => {
          if (state === 'done') return;
          state = 'done';
          last();
        });
      });
    },
  };
}
