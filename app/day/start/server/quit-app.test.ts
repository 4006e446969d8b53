import { expect, test, vi } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { quitApp, shutdown } from '../shared/quit.ts';
import { askAppToQuit } from './quit-app.ts';

test('the shell is asked to quit over the channel that it shares with the server; without one nobody is', () => {
  const postMessage = vi.fn();
  expect(askAppToQuit({ parentPort: { postMessage } })).toBe(true);
  expect(postMessage).toHaveBeenCalledExactlyOnceWith({ __zvQuit: 1 });
  const closed = vi.fn(() => {
    throw new Error('closed');
  });
  for (const own of [{}, { parentPort: null }, { parentPort: {} }, { parentPort: { postMessage: closed } }])
    expect(askAppToQuit(own)).toBe(false);
});

test('the page stops a server that runs on its own, and never one that a shell would start again', async () => {
  const onStop = vi.fn();
  for (const own of [{ onStop }, {}]) {
    const app = await startTestApp(features, own);
    expect(await app.api(quitApp, {})).toMatchObject({ ok: false });
    expect(await app.api(shutdown, {})).toMatchObject({ ok: 'onStop' in own });
    await vi.waitFor(() => expect(onStop).toHaveBeenCalledOnce());
    await app.close();
  }
});
