import { EventEmitter } from 'node:events';
import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { makeQuitting } from './quit.ts';

test('an update is installed only once the windows are saved and the server is gone, however often the app is asked to end', async () => {
  const steps: string[] = [];
  const { promise: ended, resolve: end } = Promise.withResolvers<void>();
  /** Ends as Electron does: the windows close between the two events, and a prevented end may be asked for again. */
  const app = Object.assign(new EventEmitter(), {
    quit() {
      let isPrevented = false;
      const event = { preventDefault: () => void (isPrevented = true) };
      app.emit('before-quit', event);
      if (!isPrevented) app.emit('will-quit', event);
      if (isPrevented) return;
      steps.push('ended');
      end();
    },
  });
  const quitting = makeQuitting(app as unknown as Parameters<typeof makeQuitting>[0]);
  const answers = [false, true];
  quitting.onQuit({
    mayQuit: async () => answers[steps.push('asked') - 1] ?? false,
    begins: () => void steps.push('saved'),
    ends: async () => void steps.push('server gone'),
  });
  const install = (): void => {
    steps.push('installing');
    app.quit();
  };
  quitting.quitInto(install);
  app.quit();
  // The user stays, and takes the update later.
  await setImmediate();
  quitting.quitInto(install);
  app.quit();
  // Electron tells of a quit while promises go on, and one that is asked for by then doesn't end the app.
  for (let step = 0; step < 50; step += 1) await Promise.resolve();
  expect(steps).toEqual(['asked', 'asked']);
  await ended;
  expect([...new Set(steps)]).toEqual(['asked', 'saved', 'server gone', 'installing', 'ended']);
  expect(steps.filter((step) => step === 'installing')).toHaveLength(1);
});
