import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';

let served: Served;
const draft = (): HTMLTextAreaElement => document.querySelector<HTMLTextAreaElement>('#liDraft')!;

beforeAll(async () => {
  openFrame();
  served = serve({});
  await import('../second-half.ts');
  Object.assign(window, { _entityDetailState: null });
});
beforeEach(async () => {
  openFrame();
  localStorage.clear();
  served.answers = { '/api/entity/contact/ann': { ok: true, record: { id: 'ann', firstName: 'Ann', company: 'Sea' } } };
  await on._zvLiOpen('contact', 'ann');
});

test('a note that asks for a connection has 300 characters', () => {
  const told = (length: number): string => {
    draft().value = 'x'.repeat(length);
    on._zvLiCount();
    return document.getElementById('liCount')?.textContent ?? '';
  };
  expect([told(300), told(301)]).toEqual([
    '300 characters · connect notes cap at 300',
    '301 characters — over LinkedIn’s 300-character connect-note limit (fine for a direct message)',
  ]);
});

test('Escape asks before it throws away a message that was worked on', async () => {
  draft().value += ' See you on Monday.';
  draft().dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }));
  await vi.waitFor(() => expect(document.body.textContent).toContain('Discard what you typed?'));
  expect(draft().value).toContain('Monday');
});

test('each kind of message keeps its own template', () => {
  localStorage.setItem('zvLiTemplates', 'not json');
  const template = document.querySelector<HTMLTextAreaElement>('#liTemplate')!;
  template.value = 'Dear {first}';
  on._zvLiSaveTpl();
  expect(draft().value).toBe('Dear Ann');
  on._zvLiBranch('met');
  expect(draft().value).toContain('about Sea');
  on._zvLiBranch('new');
  expect(draft().value).toBe('Dear Ann');
});

test('a message that was worked on is there again after a look at another kind', () => {
  draft().value = 'My own words';
  on._zvLiBranch('met');
  expect(draft().value).toContain('about Sea');
  on._zvLiBranch('new');
  expect(draft().value).toBe('My own words');
});

test('a rewrite starts from what is on screen; one that fails leaves it', async () => {
  const button = Object.assign(document.createElement('button'), { textContent: 'Warmer' });
  draft().value = 'My own words';
  served.answers['/api/linkedin-draft'] = { ok: false, error: '' };
  await on._zvLiTone('Warmer', button);
  expect([draft().value, button.textContent, button.disabled]).toEqual(['My own words', 'Warmer', false]);
  expect(document.getElementById('toasts')?.textContent).toContain('No AI provider configured.');
  served.answers['/api/linkedin-draft'] = { ok: true, text: 'Warm words' };
  await on._zvLiTone('Warmer', button);
  expect(served.asked.at(-1)?.body).toEqual({
    entityType: 'contact',
    entityId: 'ann',
    tone: 'Warmer',
    current: 'My own words',
    branch: 'new',
  });
  expect(draft().value).toBe('Warm words');
});

test('what is typed while a rewrite is made stays', async () => {
  const answer = Promise.withResolvers();
  served.answers['/api/linkedin-draft'] = answer.promise;
  const done = on._zvLiTone('Warmer', document.createElement('button'));
  draft().value += ' See you on Monday.';
  answer.resolve({ ok: true, text: 'Warm words' });
  await done;
  expect(draft().value).toMatch(/^Hi Ann.*Monday\.$/s);
});

test('the profile opens, too, where the record holds its last part alone', async () => {
  served.answers['/api/entity/contact/ann'] = { ok: true, record: { id: 'ann', firstName: 'Ann', linkedinProfile: 'ann-lee' } };
  await on._zvLiOpen('contact', 'ann');
  const opened = vi.spyOn(window, 'open').mockReturnValue(null);
  await on._zvLiCopy(true);
  expect(opened.mock.calls.map(([url]) => url)).toEqual(['https://www.linkedin.com/in/ann-lee']);
  opened.mockRestore();
});

test('a message that a double click opens twice still knows whom it is for', async () => {
  await Promise.all([on._zvLiOpen('contact', 'ann'), on._zvLiOpen('contact', 'ann')]);
  await vi.waitFor(() => expect(document.querySelectorAll('dialog')).toHaveLength(1));
  expect(on._zvLiCtx?.id).toBe('ann');
});
