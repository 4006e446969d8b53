import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const clip = {
  id: 'c1',
  url: 'https://harlow.example/a',
  title: 'News',
  company: '',
  offers: [],
  people: [{ name: 'Bo Orr Jr.' }, { name: 'Dana', contactId: 'd' }],
};
const { answers, asked } = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  '/api/capture-clipper': { ok: true, key: 'k1' },
  '/api/clip/list': { ok: true, clips: [clip] },
});
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const wordsOf = (selector: string): string => document.querySelector(selector)?.textContent.replace(/\s+/g, ' ').trim() ?? '';
const toast = (): string =>
  [...document.querySelectorAll('.toast')].map(({ textContent }) => textContent.replace(/\s+/g, ' ').trim()).join(' | ');
const list = (): string => wordsOf('#clipsList');

test('a page that is clipped comes into view, but never over what the user is doing', async () => {
  const box = document.body.appendChild(document.createElement('textarea'));
  box.focus();
  await on._zvClipLanded({ title: 'N'.repeat(80), company: '' });
  expect([on._activePanel, toast()]).toEqual(['summary', expect.stringContaining('Saved to Clips — open Clips to see it.')]);
  expect(toast()).toContain(`Clipped: ${'N'.repeat(60)} S`);
  box.remove();
  await on._zvClipLanded({ title: '', company: 'Harlow' });
  await vi.waitFor(() => expect(list()).toContain('News'));
  expect([on._activePanel, toast()]).toEqual(['clips', expect.stringMatching(/Filed under Harlow(?! —)/)]);
  expect(list()).toContain('✓ In contacts');
});

test('of the windows that hear of a clip, one tells of it; another page of that title is told of too', async () => {
  const shown = vi.spyOn(on, 'showToast');
  const told = (): number => shown.mock.calls.filter(([notice]) => JSON.stringify(notice).includes('Cold rooms')).length;
  const land = (id: string): void => on.onEvent({ type: 'clip_landed', id, title: 'Cold rooms', company: '' });
  land('c1');
  land('c1');
  await vi.waitFor(() => expect(told()).toBe(1));
  await new Promise((done) => setTimeout(done, 50));
  expect(told()).toBe(1);
  land('c2');
  await vi.waitFor(() => expect(told()).toBe(2));
  shown.mockRestore();
});

test('a clip is filed with its account’s brief, and a refusal is told', async () => {
  answers['/api/clip/file'] = { ok: true, company: 'Harlow', isReadable: true };
  asked.length = 0;
  await on._clipFileTo('c1', 'harlow');
  // The rest of the page asks for its own things when it pleases.
  const paths = asked.map(({ path }) => path).filter((path) => /\/clip\/|\/brief\//.test(path));
  expect(paths).toEqual(['/api/clip/file', '/api/account/brief/refresh', '/api/clip/list']);
  expect(toast()).toContain('Folding it into the account brief…');
  answers['/api/clip/file'] = { ok: true, company: 'Nordhaul', isReadable: false };
  await on._clipFileTo('c1', 'nordhaul');
  expect(toast()).toMatch(/Filed under Nordhaul(?! Folding)/);
  answers['/api/clip/delete'] = { ok: false, error: 'That clip is not there any more.' };
  const deleting = on._clipDelete('c1');
  await vi.waitFor(() => document.getElementById('confirmOkBtn')!.click());
  await deleting;
  expect(toast()).toContain('That clip is not there any more.');
});
