import { afterEach, expect, test, vi } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { askHub } from './calls.ts';

afterEach(() => void vi.useRealTimers());

test('an answer that comes slowly is waited for, and one that stands still is not', async () => {
  const app = await startTestApp([]);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  let pieces!: ReadableStreamDefaultController<Uint8Array>;
  let signal!: AbortSignal;
  vi.spyOn(app, 'fetch').mockImplementation(async (_purpose, _url, init) => {
    signal = init!.signal!;
    const body = new ReadableStream<Uint8Array>({ start: (controller) => void (pieces = controller) });
    signal.addEventListener('abort', () => pieces.error(signal.reason));
    return new Response(body);
  });
  const ask = (): Promise<unknown> => askHub(app, 'Test', 'https://hub.example', { method: 'GET' });

  const slow = ask();
  for (const piece of ['{"ok":', 'true,', '"n":1}']) {
    await vi.advanceTimersByTimeAsync(20_000);
    pieces.enqueue(new TextEncoder().encode(piece));
  }
  await vi.advanceTimersByTimeAsync(1000);
  pieces.close();
  expect(await slow).toEqual({ ok: true, n: 1 });

  const still = ask().catch((error: Error) => error.message);
  await vi.advanceTimersByTimeAsync(31_000);
  expect(await still).toBe('The sharing service did not answer (nothing came for 30 seconds).');
  vi.useRealTimers();
  await app.close();
});
