import { userEvent } from 'vitest/browser';
import { beforeEach, expect, test, vi } from 'vitest';
import { lateHeader } from '#core/shared/late.ts';
import { route, type Route } from '#core/shared/route.ts';
import { showTogether } from './show-together.ts';

const asked: [string, unknown][] = [];
window.fetch = ((path: string, init?: RequestInit) => {
  asked.push([path, init?.body]);
  return Promise.resolve(Response.json({ ok: true }));
}) as typeof fetch;
const { ask } = await import('./ask.ts');
const { longWork, sayDone } = await import('./at-work.ts');
const { on } = await import('./handlers.ts');
const { latinKey } = await import('./latin-key.ts');
const { openFrame } = await import('./testing.ts');
const { placeTip } = await import('./quick-tips.ts');

beforeEach(() => {
  openFrame();
  asked.length = 0;
  return () => vi.useRealTimers();
});

test('the product’s mark opens what was shared while something waits, else goes home', async () => {
  const goPanel = vi.fn();
  Object.assign(on, {
    goPanel,
    _shareGreen: true,
    _shareLatest: '2026-10-22',
    _loadShareInbox: () => Promise.reject(new Error('offline')),
  });
  on._inboxFooterMailClick();
  await expect.poll(() => goPanel.mock.calls).toEqual([['shared']]);
  expect(asked).toEqual([['/api/share/mark-read', '{"seenAt":"2026-10-22"}']]);
  on._shareGreen = false;
  on._inboxFooterMailClick();
  expect(goPanel).toHaveBeenLastCalledWith('summary');
});

test('a button whose page is drawn anew while it works stays at work there, and on no other record', async () => {
  const place = document.body.appendChild(document.createElement('div'));
  const draw = async (id: string): Promise<[string | null, boolean]> => {
    on._entityDetailState = { type: 'company', id, record: { id } };
    place.innerHTML = '<button onclick="runAll(this)">Run all</button>';
    await Promise.resolve();
    const { textContent, disabled } = place.querySelector('button')!;
    return [textContent, disabled];
  };
  await draw('a');
  const work = longWork(place.querySelector('button'), 'Running…');
  work.say('Running 1/4…');
  expect([await draw('a'), await draw('b'), await draw('a')]).toEqual([
    ['Running 1/4…', true],
    ['Run all', false],
    ['Running 1/4…', true],
  ]);
  work.done();
  expect([place.textContent, place.querySelector('button')?.disabled]).toEqual(['Run all', false]);
  expect(await draw('a')).toEqual(['Run all', false]);
  on._entityDetailState = null;
});

test('a button that is pressed again while it says “Copied” gets its own words back', () => {
  vi.useFakeTimers();
  const button = document.createElement('button');
  button.innerHTML = '<svg></svg>Copy';
  sayDone(button, 'Copied');
  vi.advanceTimersByTime(1000);
  sayDone(button, 'Copied');
  expect(button.textContent).toBe('Copied');
  vi.advanceTimersByTime(2000);
  expect(button.innerHTML).toBe('<svg></svg>Copy');
});

test('a write that is sent twice at once goes out once, and what differs or comes later goes out as well', async () => {
  const save: Route<{ name: string }, { ok: true }> = route('POST', '/api/boat');
  const sent = (...names: string[]): Promise<unknown> => Promise.all(names.map((name) => ask(save, { name })));
  expect(await sent('Ada', 'Ada')).toEqual([{ ok: true }, { ok: true }]);
  await sent('Ada', 'Bo', 'Ada');
  expect(asked.map(([, body]) => body)).toEqual(['{"name":"Ada"}', '{"name":"Ada"}', '{"name":"Bo"}', '{"name":"Ada"}']);
});

test('an answer that takes long is fetched by its ticket once the server says that it is there', async () => {
  const answers = [
    Response.json({}, { status: 202, headers: { [lateHeader]: 't1' } }),
    Response.json({}, { status: 202, headers: { [lateHeader]: 't1' } }),
    Response.json({ ok: true, draft: 'Dear Dana' }),
  ];
  const before = window.fetch;
  window.fetch = ((path: string) => (asked.push([path, '']), Promise.resolve(answers.shift()))) as typeof fetch;
  const answer = ask(route('POST', '/api/draft'), {});
  await expect.poll(() => asked.length).toBe(2);
  expect(await answer).toEqual({ ok: true, draft: 'Dear Dana' });
  window.fetch = before;
  expect(asked.map(([path]) => path)).toEqual(['/api/draft', '/api/late/t1', '/api/late/t1']);
});

test('a tip stands under or over its control and inside the window', () => {
  const view = { width: 800, height: 600 };
  const tip = { width: 100, height: 24 };
  expect(placeTip(new DOMRect(780, 10, 20, 20), tip, view)).toEqual({ left: 694, top: 37 });
  expect(placeTip(new DOMRect(0, 570, 20, 20), tip, view)).toEqual({ left: 6, top: 539 });
});

test.each([1, 1.5])(
  'a small control shows its hover text at once and has it back when the pointer leaves, on a page of size %s',
  async (zoom) => {
    document.body.style.zoom = String(zoom);
    document
      .getElementById('pages')
      ?.insertAdjacentHTML('beforeend', '<button title="Archive" style="margin:80px;height:40px;align-self:start">A</button><p>Text</p>');
    const button = document.querySelector('#pages button') as HTMLElement;
    await userEvent.hover(button);
    await expect.poll(() => document.getElementById('zvFastTip')?.checkVisibility()).toBe(true);
    expect([document.getElementById('zvFastTip')?.textContent, button.title]).toEqual(['Archive', '']);
    await userEvent.hover(document.querySelector('#pages p') as HTMLElement);
    expect([document.getElementById('zvFastTip')?.checkVisibility(), button.title]).toEqual([false, 'Archive']);
  },
);

test('a shortcut’s letter is known on other scripts’ keyboards, and a sign that AltGr or Option writes is none', () => {
  const pressed = (key: string, more: KeyboardEventInit = {}): string =>
    latinKey(new KeyboardEvent('keydown', { key, code: 'KeyE', ...more }));
  expect([pressed('E'), pressed('у'), pressed('€', { modifierAltGraph: true }), pressed('€', { altKey: true })]).toEqual([
    'e',
    'e',
    '€',
    '€',
  ]);
});

test('what could not be drawn is told by whoever draws it, and its place is shown all the same', async () => {
  const place = document.createElement('div');
  await showTogether(place, Promise.reject(new Error('The database is busy.')));
  expect(place.style.opacity).toBe('');
});

test('a list whose rest could not be read says why', async () => {
  const before = window.fetch;
  window.fetch = (() => Promise.resolve(new Response('[{"id":"a"}\n{"ok":false,"error":"It is damaged."}'))) as typeof fetch;
  expect(await ask(route('GET', '/api/torn'), {})).toEqual({ ok: false, error: 'It is damaged.' });
  window.fetch = before;
});
