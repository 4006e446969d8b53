import { expect, onTestFinished, test, vi } from 'vitest';

const answers: Record<string, (answer: Response) => void> = {};
let asked = 0;
window.fetch = ((path: string) => {
  asked += 1;
  if (path.startsWith('/api/save-upload')) return new Promise((answer) => (answers[path] = answer));
  return Promise.resolve(Response.json({ ok: true, running: true, done: 1920, total: 3184 }));
}) as typeof fetch;
await import('./import-progress.ts');

test('an import shows how far it is, once it takes longer than a moment, until the last one ends', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const bar = (): string | undefined => document.getElementById('zvImpTxt')?.textContent;
  const upload = (name: string): Promise<Response> => fetch(`/api/save-upload?${name}`, { method: 'POST' });
  const quick = upload('quick');
  await vi.advanceTimersByTimeAsync(500);
  answers['/api/save-upload?quick']?.(new Response());
  await quick;
  await vi.advanceTimersByTimeAsync(1000);
  expect([bar(), asked]).toEqual([undefined, 1]);

  const both = [upload('one'), upload('two')];
  await vi.advanceTimersByTimeAsync(600);
  await expect.poll(bar).toBe(`Importing ${(1920).toLocaleString()} of ${(3184).toLocaleString()} rows`);
  expect(document.getElementById('zvImpFill')?.style.width).toBe('60%');
  answers['/api/save-upload?one']?.(new Response());
  await both[0];
  expect(bar()).toBeDefined();
  answers['/api/save-upload?two']?.(new Response());
  await both[1];
  expect(bar()).toBeUndefined();
});
