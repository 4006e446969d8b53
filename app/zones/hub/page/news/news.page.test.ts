import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const served = serve({ '/api/config': {}, '/api/notify/leads': { ok: true, latest: '', items: [] }, '/api/room/inbox': { ok: true } });
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const event = (minute: number, more: object = {}): object => ({
  kind: 'question',
  at: `2026-01-01T10:${10 + minute}`,
  name: 'Tom',
  roomName: 'Harbor',
  roomId: 'r1',
  ...more,
});
const rung = vi.fn();
function inbox(items: object[], numbers: object = {}): Promise<void> {
  served.answers['/api/room/inbox'] = { ok: true, items, ...numbers };
  return on._roomBadgePoll();
}
beforeEach(() => {
  rung.mockClear();
  on._zvChatNotify = rung;
});

test('only what happened since the window opened rings, with the last eight told', async () => {
  await inbox([event(0), event(1)]);
  expect(rung).not.toHaveBeenCalled();
  await inbox([event(1), event(2, { kind: 'view' }), event(3, { kind: 'form', formTitle: 'wz_ack' })]);
  expect(rung).not.toHaveBeenCalled();
  await inbox(Array.from({ length: 14 }, (_, at) => event(at, { name: ' ', text: ` ${'x'.repeat(200)}` })));
  const [count, news] = rung.mock.lastCall ?? [];
  expect([count, news.length, news.at(-1)]).toEqual([
    12,
    8,
    expect.objectContaining({ kind: 'zone', title: 'Someone asked a question · Harbor', sub: 'x'.repeat(119), actAt: '2026-01-01T10:23' }),
  ]);
  rung.mockClear();
  await inbox([event(13), event(12, { roomId: 'r2', roomName: 'Read later' })]);
  expect(rung.mock.lastCall?.[1]).toEqual([expect.objectContaining({ title: 'Tom asked a question · Read later' })]);
  rung.mockClear();
  const shared = { roomId: 'r3', isTheirs: true };
  await inbox([event(0, { ...shared, at: '2026-01-01T11:00' })]);
  expect(rung).not.toHaveBeenCalled();
  await inbox([event(0, { ...shared, at: new Date(Date.now() + 1000).toISOString() })]);
  expect(rung).toHaveBeenCalledOnce();
  // Of a box for notes, what was written there; of a longer form, its name.
  for (const [at, fields, sub] of [
    ['2026-01-02', { 'Your note': 'No showings on Tuesday.', Other: '' }, 'No showings on Tuesday.'],
    ['2026-01-03', { Roof: 'new', Boiler: 'old' }, 'The form'],
  ] as const) {
    await inbox([event(0, { at, kind: 'form', formTitle: 'The form', fields })]);
    expect(rung.mock.lastCall?.[1]).toEqual([expect.objectContaining({ sub })]);
  }
});

test('questions get a number on the Shares button, other news a dot', async () => {
  document.body.insertAdjacentHTML('beforeend', '<button class="nav-item" data-panel="shared-accounts"></button>');
  const mark = (): (string | undefined)[] => {
    const found = document.querySelector<HTMLElement>('.room-news');
    return [found?.textContent, found?.title];
  };
  await inbox([], { unanswered: 1, newCount: 3 });
  expect(mark()).toEqual(['1', '1 question waiting on an answer in a zone']);
  document.querySelector('.room-news')?.remove();
  on.renderHomeNav();
  expect(mark()[0]).toBe('1');
  await inbox([], { unanswered: 0, newCount: 3 });
  expect(mark()).toEqual(['', '3 new things in your zones']);
  // A question comes while the window stands open.
  served.answers['/api/room/inbox'] = { ok: true, items: [], unanswered: 1 };
  on._zvDataApply(new Set(['prospect_room']));
  await expect.poll(() => mark()[0]).toBe('1');
  await inbox([]);
  expect(mark()).toEqual([undefined, undefined]);
});

test('a hint explains a control once, until it is put away', () => {
  document.body.insertAdjacentHTML('beforeend', '<p id="control"></p>');
  const control = document.getElementById('control');
  const shown = (): number => document.querySelectorAll('[data-zvhint=note]').length;
  on._hintOnce('nothing', control);
  on._introsSet(false);
  on._hintOnce('note', control);
  expect(shown()).toBe(0);
  on._introsSet(true);
  on._hintOnce('note', control);
  on._hintOnce('note', control);
  expect(shown()).toBe(1);
  document.querySelector<HTMLElement>('[data-zvhint=note] [title="Got it"]')?.click();
  on._hintOnce('note', control);
  expect(shown()).toBe(0);
});
