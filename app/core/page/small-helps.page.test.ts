import { userEvent } from 'vitest/browser';
import { beforeEach, expect, test, vi } from 'vitest';

const answers: Record<string, (answer: Response) => void> = {};
const asked: [string, unknown][] = [];
window.fetch = ((path: string, init?: RequestInit) => {
  asked.push([path, init?.body]);
  if (path.startsWith('/api/save-upload')) return new Promise((answer) => (answers[path] = answer));
  return Promise.resolve(Response.json({ ok: true, running: true, done: 1920, total: 3184 }));
}) as typeof fetch;
const { neighbours } = await import('./neighbours.ts');
const { on } = await import('./handlers.ts');
const { openFrame } = await import('./testing.ts');
const { placeTip } = await import('./quick-tips.ts');

beforeEach(() => {
  openFrame();
  asked.length = 0;
  return () => vi.useRealTimers();
});

test('an import shows how far it is, once it takes longer than a moment, until the last one ends', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const bar = (): string | undefined => document.getElementById('zvImpTxt')?.textContent;
  const upload = (name: string): Promise<Response> => fetch(`/api/save-upload?${name}`, { method: 'POST' });
  const quick = upload('quick');
  await vi.advanceTimersByTimeAsync(500);
  answers['/api/save-upload?quick']?.(new Response());
  await quick;
  await vi.advanceTimersByTimeAsync(1000);
  expect([bar(), asked.length]).toEqual([undefined, 1]);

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

test('the product’s mark opens what was shared while something waits, else goes home', async () => {
  const goPanel = vi.fn();
  Object.assign(neighbours, { goPanel, _shareGreen: true, _shareLatest: '2026-10-22', _loadShareInbox: () => Promise.reject(new Error('offline')) });
  on._inboxFooterMailClick();
  await expect.poll(() => goPanel.mock.calls).toEqual([['shared']]);
  expect(asked).toEqual([['/api/share/mark-read', '{"seenAt":"2026-10-22"}']]);
  neighbours._shareGreen = false;
  on._inboxFooterMailClick();
  expect(goPanel).toHaveBeenLastCalledWith('summary');
});

test('a tip stands under or over its control and inside the window', () => {
  const view = { width: 800, height: 600 };
  const tip = { width: 100, height: 24 };
  expect(placeTip(new DOMRect(780, 10, 20, 20), tip, view)).toEqual({ left: 694, top: 37 });
  expect(placeTip(new DOMRect(0, 570, 20, 20), tip, view)).toEqual({ left: 6, top: 539 });
});

test('a small control shows its hover text at once and has it back when the pointer leaves', async () => {
  document.getElementById('pages')?.insertAdjacentHTML('beforeend', '<button title="Archive" style="margin:80px;align-self:start">A</button><p>Text</p>');
  const button = document.querySelector('#pages button') as HTMLElement;
  await userEvent.hover(button);
  await expect.poll(() => document.getElementById('zvFastTip')?.checkVisibility()).toBe(true);
  expect([document.getElementById('zvFastTip')?.textContent, button.title]).toEqual(['Archive', '']);
  await userEvent.hover(document.querySelector('#pages p') as HTMLElement);
  expect([document.getElementById('zvFastTip')?.checkVisibility(), button.title]).toEqual([false, 'Archive']);
});
