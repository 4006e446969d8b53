import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { SECTION_REGISTRY, type CardContext } from '#core/page/sections.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';

let served: Served;
const found = {
  ok: true,
  companies: [{ name: 'Harlow' }],
  contacts: [{ name: 'Ann Lee' }, { name: 'Ben Orr' }],
  notes: [],
  events: [{ title: 'Fair', date: '2027-01-08' }],
};
const text = (id: string): string => document.getElementById(id)?.textContent.trim() ?? '';

beforeEach(async () => {
  served = serve({
    '/api/capture-clipper': { ok: true, key: 'k' },
    '/api/capture-extract': found,
    '/api/capture-staged': { ok: true, text: 'Harlow', sourceTitle: 'A page' },
  });
  openFrame();
  await import('./index.ts');
  await import('./second-half.ts');
});

test('what is found starts ticked, and only what stays ticked is filed', async () => {
  on._captureOpen({ text: 'Harlow', sourceTitle: 'A page' });
  expect(text('captureSource')).toBe('from A page');
  await on._captureExtract();
  expect(text('captureCount')).toBe('1 company, 2 contacts, 0 notes, 1 event selected');
  on._captureTick('events', 0, false);
  on._captureTick('contacts', 1, false);
  expect(on._captureCounts()).toEqual({ co: 1, ct: 1, nt: 0, ev: 0 });
  expect(text('captureCount')).toBe('1 company, 1 contact, 0 notes selected');
  served.answers['/api/capture-save'] = { ok: true, saved: { companies: 1, contacts: 1, notes: 0, events: 0 }, known: 0, first: null };
  await on._captureCommit();
  expect(served.asked.at(-1)?.body).toMatchObject({
    companies: [{ name: 'Harlow' }],
    contacts: [{ name: 'Ann Lee' }],
    events: [],
    sourceTitle: 'A page',
    namesOthers: false,
  });
  expect(document.getElementById('captureModal')).toBeNull();
});

test('a text without records is offered as a list of its links', async () => {
  Object.assign(served.answers, {
    '/api/capture-extract': { ok: false, error: '' },
    '/api/lists/parse': { ok: true, items: [{ url: 'a' }] },
    '/api/lists': { ok: true, list: { name: 'Links' } },
  });
  on._captureOpen();
  await on._captureExtract();
  expect(text('captureStatus')).toBe('Paste some text first.');
  on._captureOpen({ text: 'a.example' });
  await on._captureExtract();
  await vi.waitFor(() => expect(text('captureStatus')).toBe('Extraction failed. Save 1 link as a list instead'));
  await on._captureSaveAsList();
  expect(served.asked.at(-1)).toMatchObject({ path: '/api/lists', body: { items: [{ url: 'a' }] } });
});

test('neither the keys that open the form nor a clip take away what is being written in it', async () => {
  on._captureOpen();
  const field = document.querySelector<HTMLTextAreaElement>('#captureText')!;
  field.value = 'Met Ann at the fair';
  const heard = vi.fn();
  addEventListener('keydown', heard);
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'V', ctrlKey: true, shiftKey: true, bubbles: true }));
  removeEventListener('keydown', heard);
  on._captureOpen();
  on.onEvent({ type: 'clip', token: 'abc' } as never);
  await new Promise((next) => setTimeout(next, 50));
  expect([heard.mock.calls.length, field.isConnected, field.value]).toEqual([0, true, 'Met Ann at the fair']);
  expect(served.asked.some(({ path }) => path === '/api/capture-staged')).toBe(false);
  document.getElementById('captureModal')?.remove();
});

test('a clip or a link that the page was opened with is followed once', async () => {
  const before = location.href;
  const opened: unknown[] = [];
  Object.assign(window, { _edGoRecordFor: (...given: unknown[]) => opened.push(given) });
  const openWith = async (query: string): Promise<void> => {
    history.replaceState(null, '', `?${query}`);
    await on._captureCheckUrl();
    expect(location.search).toBe('');
  };
  await openWith('capture=abc');
  expect(served.asked.find(({ path }) => path === '/api/capture-staged')?.query.get('token')).toBe('abc');
  expect(text('captureSource')).toBe('from A page');
  await openWith('open=:x');
  await openWith('open=company:Comp-1:a');
  await vi.waitFor(() => expect(opened).toEqual([['company', 'Comp-1:a']]));
  history.replaceState(null, '', before);
});

test('the clips of a record end in the number of those not shown', () => {
  const { renderEntity } = SECTION_REGISTRY['clips']!;
  const draw = (context: object): HTMLElement =>
    Object.assign(document.createElement('div'), { innerHTML: String(renderEntity!({ type: 'company', ...context } as CardContext)) });
  const clips = Array.from({ length: 15 }, (_, at) => ({
    id: `${at}`,
    url: `https://a.example/${at}`,
    signals: [...'abcdef'],
    aiError: 'no model',
  }));
  const card = draw({ clips });
  expect([
    card.querySelectorAll('article').length,
    card.querySelectorAll('article:first-child .pill').length,
    card.lastElementChild?.textContent,
  ]).toEqual([12, 4, '+ 3 more in Clips']);
  expect(card.querySelector('article')?.textContent).toMatch(/https:\/\/a\.example\/0[^]*Saved, but AI extraction failed/);
  expect(draw({ type: 'contact', clips: [] }).textContent).toContain('Nothing clipped about this person yet.');
});
