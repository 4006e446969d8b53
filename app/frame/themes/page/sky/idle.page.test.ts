import { afterEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openLook } from '../testing.ts';

await openLook();
vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'setTimeout'] });
await import('./index.ts');
const root = document.documentElement;
const list = document.querySelector('#themeSelectBtn') as HTMLSelectElement;
const veil = (): string | undefined => document.getElementById('zvSpaceVeil')?.className;
const toasts = (): string | null | undefined => document.getElementById('toasts')?.textContent;

function choose(seconds: number): void {
  list.value = `spaceidle:${seconds}`;
  list.dispatchEvent(new Event('change', { bubbles: true }));
}

function moveTo(clientX: number, clientY: number): void {
  document.body.dispatchEvent(new MouseEvent('mousemove', { clientX, clientY, bubbles: true }));
}

/** Whether the app hears of a key. */
function press(): boolean {
  const heard = vi.fn();
  document.body.addEventListener('keydown', heard, { once: true });
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }));
  return heard.mock.calls.length > 0;
}

afterEach(() => press());

test('a delay is chosen beside the themes and said back; the list goes on showing the theme', () => {
  choose(60);
  expect([list.value, toasts()]).toEqual(['_light', expect.stringContaining('The sky fades in after 1 minute untouched')]);
  choose(120);
  expect(toasts()).toContain('after 2 minutes untouched');
  expect(
    [...list.querySelectorAll('[data-zv-idle] option')]
      .filter(({ textContent }) => textContent.startsWith('✓'))
      .map(({ textContent }) => textContent),
  ).toEqual(['✓ After 2 minutes']);
  choose(0);
  expect(toasts()).toContain('The sky stays behind the app');
  vi.advanceTimersByTime(3_600_000);
  expect(veil()).toBeUndefined();
});

test('the sky rises over an app that is left alone, and a real movement takes it away', () => {
  choose(60);
  vi.advanceTimersByTime(59_000);
  expect([veil(), on._zvSpaceDeep.isOn()]).toEqual([undefined, false]);
  vi.advanceTimersByTime(2000);
  expect([veil(), on._zvSpaceDeep.isOn()]).toEqual(['on', true]);
  moveTo(10, 10);
  moveTo(13, 12);
  expect(veil()).toBe('on');
  moveTo(13, 13);
  expect([veil(), on._zvSpaceDeep.isOn()]).toEqual(['', false]);
  vi.advanceTimersByTime(600);
  expect(veil()).toBeUndefined();
});

test('who reads a mail or types in a page beside this one has not left the app', async () => {
  const frame = document.body.appendChild(document.createElement('iframe'));
  frame.srcdoc = '<p>The offer<iframe srcdoc="<p>A newsletter"></iframe>';
  await new Promise((loaded) => frame.addEventListener('load', loaded));
  for (const inside of [frame.contentWindow, frame.contentWindow?.frames[0]]) {
    vi.advanceTimersByTime(40_000);
    inside?.dispatchEvent(new WheelEvent('wheel'));
    vi.advanceTimersByTime(40_000);
    expect(veil()).toBeUndefined();
  }
  vi.advanceTimersByTime(61_000);
  expect(veil()).toBe('on');
  frame.contentWindow?.dispatchEvent(new KeyboardEvent('keydown'));
  expect(veil()).toBe('');
  vi.advanceTimersByTime(600);
  frame.remove();
});

test('the key that wakes the app from under the veil does nothing else', () => {
  vi.advanceTimersByTime(61_000);
  expect([veil(), press(), veil()]).toEqual(['on', true, '']);
  vi.advanceTimersByTime(65_000);
  expect([veil(), press(), veil(), press()]).toEqual(['on', false, '', true]);
});

test('space that is chosen as the backdrop stays when the veil goes', async () => {
  on._frameApply('space');
  await expect.poll(() => on._zvSpaceDeep.isOn()).toBe(true);
  vi.advanceTimersByTime(61_000);
  expect(veil()).toBe('on');
  press();
  expect([on._zvSpaceDeep.isOn(), root.classList.contains('zv-space-deep')]).toEqual([true, true]);
  on._frameApply('theme');
  await expect.poll(() => on._zvSpaceDeep.isOn()).toBe(false);
});
