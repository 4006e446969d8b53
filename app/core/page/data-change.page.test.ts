import { beforeEach, expect, test, vi } from 'vitest';
import { followDay, thisWindow } from './data-change.ts';
import { on } from './handlers.ts';
import { panel, showPanel } from './panels.ts';
import { openFrame } from './testing.ts';

const applied: string[][] = [];
let redrawn: Promise<void> | undefined;
panel({
  key: 'companies',
  label: 'Companies',
  icon: 'building',
  tables: ['company', 'contact'],
  open: (place) => (place.innerHTML = '<input>'),
  refresh(_, changed) {
    applied.push([...changed]);
    return redrawn;
  },
});

class FakeStream {
  static CLOSED = 2;
  static OPEN = 1;
  static all: FakeStream[] = [];
  readyState = 0;
  onopen?: () => void;
  onerror?: () => void;
  onmessage?: (message: { data: string }) => void;
  constructor() {
    FakeStream.all.push(this);
  }
  become(state: number): void {
    this.readyState = state;
    if (state === FakeStream.OPEN) this.onopen?.();
    else this.onerror?.();
  }
  say(event: unknown): void {
    this.onmessage?.({ data: typeof event === 'string' ? event : JSON.stringify(event) });
  }
  close(): void {
    this.readyState = FakeStream.CLOSED;
  }
}
const stream = (): FakeStream => FakeStream.all.at(-1) as FakeStream;
const noteShown = (): boolean => !document.getElementById('dataNote')?.hidden;

/** A redraw takes no time but what a test gives it: after a slow one the page rests. */
let now = 0;
vi.spyOn(performance, 'now').mockImplementation(() => now);

beforeEach(async () => {
  now += 60_000;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  vi.stubGlobal('EventSource', FakeStream);
  openFrame();
  await showPanel('companies');
  applied.length = 0;
  return () => vi.useRealTimers();
});

test('changes are gathered into one redraw, and wait while the user types', async () => {
  on.connectSSE();
  on.connectSSE();
  await vi.waitFor(() => expect(FakeStream.all).toHaveLength(1));
  stream().become(FakeStream.OPEN);
  for (const said of ['', 'null', 'undefined', '{', { type: 'data' }]) stream().say(said);
  stream().say({ type: 'data', tables: { company: 2 } });
  stream().say({ type: 'data', tables: { contact: 1, company: 1 } });
  vi.advanceTimersByTime(899);
  expect(applied).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(applied).toEqual([['company', 'contact']]);

  document.querySelector('input')?.focus();
  stream().say({ type: 'data', tables: { company: 1 } });
  vi.advanceTimersByTime(900);
  expect([applied.length, noteShown()]).toEqual([1, true]);
  document.querySelector('input')?.toggleAttribute('data-stays', true);
  expect(on._zvDataBusy()).toBe(false);
  document.querySelector('input')?.blur();
  stream().say({ type: 'data', tables: { deal: 1 } });
  vi.advanceTimersByTime(3000);
  expect([applied[1], noteShown()]).toEqual([['company', 'deal'], false]);
  stream().say({ type: 'data', tables: { deal: 1 } });
  vi.advanceTimersByTime(900);
  expect(applied).toHaveLength(2);
});

test('the window’s own write is no newer data, and a form on a page that was left holds nothing up', async () => {
  document.querySelector('input')?.focus();
  on._zvDataChanged({ company: 1 }, { company: thisWindow });
  vi.advanceTimersByTime(900);
  expect([applied, noteShown()]).toEqual([[], false]);
  document.querySelector('input')?.blur();
  document.getElementById('pages')?.insertAdjacentHTML('beforeend', '<section class="panel"><div class="editing"></div></section>');
  vi.advanceTimersByTime(3000);
  expect(applied).toEqual([['company']]);
});

test('text that is being copied stays selected, but not for ever', async () => {
  const text = document.createElement('p');
  text.textContent = '+49 30 5550134';
  document.querySelector('#pages .panel')?.append(text);
  getSelection()?.selectAllChildren(text);
  await vi.waitFor(() => expect(on._zvDataBusy()).toBe(true));
  on._zvDataChanged({ company: 1 });
  vi.advanceTimersByTime(900);
  expect([applied.length, noteShown()]).toEqual([0, true]);
  now += 10_000;
  vi.advanceTimersByTime(3000);
  expect([applied, noteShown()]).toEqual([[['company']], false]);
  getSelection()?.removeAllRanges();
});

test('a lost stream is opened again after 10, 20, 40, 80 and then 120 s, and what was missed is read', () => {
  vi.advanceTimersByTime(2000);
  for (const seconds of [10, 20, 40, 80, 120, 120]) {
    const lost = FakeStream.all.length;
    stream().become(FakeStream.CLOSED);
    vi.advanceTimersByTime(seconds * 1000 - 1);
    expect(FakeStream.all).toHaveLength(lost);
    vi.advanceTimersByTime(1);
    expect(FakeStream.all).toHaveLength(lost + 1);
  }
  stream().become(0);
  stream().become(FakeStream.OPEN);
  vi.advanceTimersByTime(900);
  expect(applied).toEqual([['*']]);
});

test('a page that was left open overnight is read again', () => {
  followDay();
  vi.advanceTimersByTime(900);
  expect(applied).toEqual([]);
  vi.useFakeTimers({ now: Date.now() + 86_400_000, toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  followDay();
  vi.advanceTimersByTime(900);
  expect(applied).toEqual([['*']]);
});

test('a page that is slow to redraw is not asked again before it stands, and rests then', async () => {
  const pass = async (seconds: number): Promise<void> => {
    for (let at = 0; at < seconds * 10; at++) {
      on._zvDataChanged({ company: 1 });
      now += 100;
      await vi.advanceTimersByTimeAsync(100);
    }
  };
  const slow = Promise.withResolvers<void>();
  redrawn = slow.promise;
  await pass(4);
  expect(applied).toHaveLength(1);
  redrawn = undefined;
  slow.resolve();
  await pass(4);
  expect(applied).toHaveLength(1);
  await pass(4);
  expect(applied.length).toBeGreaterThan(2);
});
