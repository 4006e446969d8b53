import { expect, test, vi } from 'vitest';
import { expose } from '#core/page/handlers.ts';
import { _zvBusSend, joinBus } from './bus.ts';

test('a window that is busy is waited for; one that is gone is not', async () => {
  expose({ _navLocLabel: () => '', _navCur: null });
  const peersChanged = vi.fn();
  joinBus({ open: () => {}, comeForward: () => {}, peersChanged });
  const other = new BroadcastChannel('zovira-windows');
  const appear = async (): Promise<void> => {
    peersChanged.mockClear();
    other.postMessage({ t: 'here', window: 'other', role: 'records', shows: '', usedAt: Date.now() });
    await vi.waitFor(() => expect(peersChanged).toHaveBeenCalled());
  };
  const send = (): Promise<boolean> => _zvBusSend(['records'], { kind: 'entity', entityType: 'company', id: 'c1' });
  const closed = Promise.withResolvers<void>();
  const life = navigator.locks.request('zovira-window other', () => closed.promise);
  other.onmessage = ({ data }: MessageEvent<{ t: string; mid: string }>) =>
    data.t === 'open' && setTimeout(() => other.postMessage({ t: 'ack', mid: data.mid }), 1000);
  await appear();
  expect(await send()).toBe(true);
  closed.resolve();
  other.onmessage = null;
  await life;
  expect(await send()).toBe(false);
  other.close();
});
