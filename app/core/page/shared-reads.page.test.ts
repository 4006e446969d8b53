import { beforeEach, expect, test, vi } from 'vitest';

const served = vi.fn((..._asked: unknown[]) => Promise.resolve(new Response('[1,2]')));
window.fetch = served as unknown as typeof fetch;
await import('./shared-reads.ts');

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  served.mockClear();
  return () => {
    vi.runAllTimers();
    vi.useRealTimers();
  };
});

const read = async (address: string | Request): Promise<unknown> => (await fetch(address)).json();

test('readers of one list share a request, each with a body of its own, until it is 1.5 s old', async () => {
  const address = '/api/activities?companyId=Comp-1';
  expect(await Promise.all([read(address), read(address), read('/api/activities?companyId=Comp-2')])).toEqual([
    [1, 2],
    [1, 2],
    [1, 2],
  ]);
  vi.advanceTimersByTime(1499);
  await read(address);
  expect(served).toHaveBeenCalledTimes(2);
  vi.advanceTimersByTime(1);
  await read(address);
  expect(served).toHaveBeenCalledTimes(3);
  await read('/api/config');
  await read('/api/config');
  await read(new Request('/api/saved-views'));
  await read(new Request('/api/saved-views'));
  expect(served).toHaveBeenCalledTimes(6);
});

test('a failure is shared too, and a later reader asks anew', async () => {
  served.mockRejectedValueOnce(new Error('offline'));
  const both = await Promise.allSettled([read('/api/qa-draft'), read('/api/qa-draft')]);
  expect(both.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  vi.advanceTimersByTime(1500);
  expect(await read('/api/qa-draft')).toEqual([1, 2]);
});

test('nobody is given what was read before a write, nor while it was under way', async () => {
  await read('/api/entity-types');
  let written: (answer: Response) => void = () => {};
  served.mockReturnValueOnce(new Promise((resolve) => (written = resolve)));
  const write = fetch('/api/entity-types', { method: 'post' });
  await read('/api/entity-types');
  written(new Response('{}'));
  await write;
  await read('/api/entity-types');
  expect(served).toHaveBeenCalledTimes(4);
});
