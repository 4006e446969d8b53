import { EventEmitter } from 'node:events';
import { expect, test } from 'vitest';
import { makeQuitting } from './quit.ts';

test('an update is installed only once the windows are saved and the server is gone, however often the app is asked to end', async () => {
  const steps: string[] = [];
  const { promise: ended, resolve: end } = Promise.withResolvers<void>();
  /** Ends as Electron does: the windows close between the two events, and a prevented end may be asked for again. */
  const app = Object.assign(new EventEmitter(), {
    quit() {
      app.emit('before-quit');
      let isPrevented = false;
      app.emit('will-quit', { preventDefault: () => void (isPrevented = true) });
      if (isPrevented) return;
      steps.push('ended');
      end();
    },
  });
  const quitting = makeQuitting(app as unknown as Parameters<typeof makeQuitting>[0]);
  quitting.onQuit({ begins: () => void steps.push('saved'), ends: async () => void steps.push('server gone') });
  quitting.quitInto(() => {
    steps.push('installing');
    app.quit();
  });
  app.quit();
  await ended;
  expect([...new Set(steps)]).toEqual(['saved', 'server gone', 'installing', 'ended']);
  expect(steps.filter((step) => step === 'installing')).toHaveLength(1);
});
