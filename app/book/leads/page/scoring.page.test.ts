import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { headActions } from '#core/page/head-actions.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { _leadScoreDefaults } from '../shared/lead-scoring.ts';

openFrame();
const scoring = _leadScoreDefaults();
const { answers, asked } = serve({
  '/api/lead-scoring': { ok: true, scoring, kinds: { room: {}, meetingTypes: ['Site Demo'] }, configured: false },
  '/api/lead-scoring/signals': { ok: true, inventory: { activityTypes: [{ key: 'Site Demo', label: 'Site demo', count: 2 }] } },
  '/api/lead-scoring/preview': { ok: true, total: 1, moved: 0, rows: [] },
});
await import('./second-half.ts');

test('an action is added once by its id, with a warning where it counts twice, and a failed save keeps the edits', async () => {
  const place = document.body.appendChild(document.createElement('div'));
  await on._lsOpen(place);
  expect(place.textContent).toContain('Nothing moves. All 1 lead score the same');
  for (const points of ['5', '20']) {
    on._lsAdding(true);
    Object.assign(document.getElementById('lsAddKind')!, { value: 'activity' }).dispatchEvent(new Event('change'));
    expect(place.textContent).toContain('Site demo (2 so far) — already counts as a meeting');
    Object.assign(document.getElementById('lsAddPoints')!, { value: points });
    on._lsAddDo();
  }
  on._lsSet('weights.source', 'much');
  answers['/api/lead-scoring'] = { ok: false, error: 'No.' };
  await on._lsSave();
  expect(on._lsState).toMatchObject({
    dirty: true,
    scoring: { weights: { source: 0 }, actions: [{ id: 'activity_site_demo', points: 20 }] },
  });
  expect(document.getElementById('toasts')?.textContent).toContain('Could not save: No.');
});

test('a save sends what was changed, and keeps what is changed or begun while it runs', async () => {
  const saved = Promise.withResolvers<object>();
  answers['/api/lead-scoring'] = { ok: true, scoring, kinds: { room: {}, meetingTypes: [] }, configured: true };
  await on._lsLoad();
  on._lsSet('weights.source', '50');
  on._lsAdding(true);
  Object.assign(document.getElementById('lsAddLabel')!, { value: 'Came by' });
  answers['/api/lead-scoring'] = saved.promise;
  const saving = on._lsSave();
  on._lsSet('bands.A', '90');
  const weights = { ...scoring.weights, source: 50 };
  saved.resolve({ ok: true, scoring: { ...scoring, sourceDefault: 30, weights } });
  await saving;
  expect(asked.findLast(({ path, body }) => path === '/api/lead-scoring' && body)?.body).toEqual({ scoring: { weights }, origin: 'user' });
  expect(on._lsState).toMatchObject({ dirty: true, scoring: { weights, sourceDefault: 30, bands: { A: 90 } } });
  expect((document.getElementById('lsAddLabel') as HTMLInputElement).value).toBe('Came by');
});

test('a press on Reset beside Save loses no numbers of one’s own without a yes', async () => {
  answers['/api/lead-scoring'] = { ok: true, scoring, kinds: { room: {}, meetingTypes: [] }, configured: true };
  await on._lsLoad();
  const resets = () => asked.filter(({ body }) => Object(body).reset).length;
  const pressed = on._lsReset();
  document.querySelector<HTMLDialogElement>('#confirmModal')!.close();
  await pressed;
  expect(resets()).toBe(0);
  const again = on._lsReset();
  document.querySelector<HTMLElement>('#confirmModal [value=ok]')!.click();
  await again;
  expect(resets()).toBe(1);
});

test('a lead who was converted leads to their contact, and is not converted again', () => {
  const offered = (record: object): string =>
    headActions({ type: 'lead', id: 'l', record: { id: 'l', ...record } })
      .map(String)
      .join('');
  expect(offered({})).toContain('Make a contact');
  expect(offered({ converted: true, contactId: 'ann' })).toMatch(/ann.*Open contact/s);
});
