import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { rememberTyped } from '#core/page/typed-lines.ts';

openFrame();
const providers = [
  { id: 'reso', label: 'RESO Web API', style: 'reso', auth: 'bearer', base: '' },
  { id: 'bridge', label: 'Bridge', style: 'reso', auth: 'query', base: 'https://x.example/{dataset}' },
  { id: 'simplyrets', label: 'SimplyRETS', style: 'simplyrets', auth: 'basic', base: 'https://y.example' },
];
const feed = {
  id: 'F',
  provider: 'reso',
  label: 'Coast',
  baseUrl: 'https://mls.example',
  dataset: '',
  clientId: '',
  originatingSystem: '',
};
const feeds = [{ ...feed, agentMlsId: 'ida1', secret: '••••', lastPullAt: '', lastError: '', auto: true, pullSold: false }];
const { answers, asked } = serve({
  '/api/mls/feeds': { ok: true, providers, feeds, job: null, patch: ['97103'] },
  '/api/mls/feed/save': { ok: true, id: 'F' },
  '/api/mls/feed/test': { ok: true, n: 1, sample: [{ address: '1 Elm St', city: 'Cedar Bend', status: 'Active' }] },
});
const { openFeeds } = await import('./feeds-card.ts');

const input = (name: string): HTMLInputElement => document.querySelector<HTMLInputElement>(`#mlsF_${name}`)!;

test('a feed keeps its credential and what was typed, whichever service is chosen, and tells what a test brought', async () => {
  const place = document.createElement('div');
  document.body.append(place);
  await openFeeds(place);
  on._mlsEdit('F');
  input('label').value = 'Coast MLS';
  input('secret').value = 'new';
  on._mlsFormProv('simplyrets');
  expect([input('label').value, input('agentMlsId').value, input('secret').value]).toEqual(['Coast MLS', 'ida1', '']);
  expect([input('clientId'), input('originatingSystem')]).toMatchObject([expect.anything(), null]);

  const toast = vi.spyOn(on, 'showToast').mockImplementation(() => undefined as never);
  const pressed = document.createElement('button');
  await on._mlsTest('F', pressed);
  expect(toast).toHaveBeenLastCalledWith(expect.objectContaining({ msg: '1 listing came back — first: 1 Elm St, Cedar Bend (Active)' }));
  expect(input('label').value).toBe('Coast MLS');

  answers['/api/mls/feed/save'] = { ok: false, error: 'Choose the service.' };
  await on._mlsSave(pressed);
  expect(place.textContent).toContain('Choose the service.');
  expect(input('label').value).toBe('Coast MLS');
  answers['/api/mls/feed/save'] = { ok: true, id: 'F' };
  await on._mlsSave(pressed);
  expect(asked.findLast(({ path }) => path === '/api/mls/feed/save')?.body).not.toHaveProperty('secret');
  expect(input('label')).toBeNull();

  answers['/api/mls/feeds'] = { ok: false, error: 'off' };
  await on._mlsLoad();
  expect([place.hidden, place.dataset['packOff']]).toEqual([true, '1']);
});

test('who leaves Settings to look up the credential finds the form again, with what was typed and ticked', async () => {
  answers['/api/mls/feeds'] = { ok: true, providers, feeds, job: null, patch: ['97103'] };
  const place = document.createElement('div');
  document.body.replaceChildren(place);
  await openFeeds(place);
  on._mlsEdit('');
  input('label').value = 'Coast';
  input('auto').click();
  // Settings does so with every card.
  const typeAgain = rememberTyped(place);
  await openFeeds(place);
  typeAgain();
  expect([input('label').value, input('auto').checked, input('pullSold').checked]).toEqual(['Coast', false, true]);
  // Who serves no ZIP code yet would wait for sales in vain.
  expect(place.textContent).not.toContain('You have named none yet');
  answers['/api/mls/feeds'] = { ok: true, providers, feeds, job: null, patch: [] };
  await openFeeds(place);
  expect(place.textContent).toContain('You have named none yet');
  on._mlsEdit(null);
});

test('a pull that runs already is followed to its end', async () => {
  const place = document.createElement('div');
  document.body.replaceChildren(place);
  const job = {
    running: true,
    feedId: 'F',
    label: 'Coast',
    auto: true,
    startedAt: '',
    listings: 3,
    created: 1,
    updated: 0,
    photosAdded: 0,
    sold: 0,
  };
  answers['/api/mls/feeds'] = { ok: true, providers, feeds, job, patch: [] };
  answers['/api/mls/pull/status'] = { ok: true, job: { ...job, running: false }, patch: [] };
  await openFeeds(place);
  expect(place.textContent).toContain('Pulling Coast');
  answers['/api/mls/feeds'] = { ok: true, providers, feeds, job: { ...job, running: false }, patch: [] };
  await expect.poll(() => place.textContent).toContain('The last pull read 3 listings');
});

test('a feed whose credential has run out is told of once, until it is read again', async () => {
  await import('./second-half.ts');
  const notice = (): string | undefined => document.querySelector('#feedRefused-F:not(.out)')?.textContent.replace(/\s+/g, ' ');
  const answered = (refused: string): void => on.onEvent({ type: 'feed_answered', id: 'F', label: 'Coast', refused });
  answered('RESO Web API said 401: expired');
  expect(notice()).toMatch(/No listings come from Coast .*said 401: expired MLS feeds/);
  on.dismissToast('feedRefused-F', 'user');
  answered('RESO Web API said 401: expired');
  expect(notice()).toBeUndefined();
  answered('');
  answered('RESO Web API said 401: expired');
  expect(notice()).toBeDefined();
  answered('');
  expect(notice()).toBeUndefined();
});
