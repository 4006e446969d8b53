import { expect, test, vi } from 'vitest';
import { serve } from '#core/page/testing.ts';
import type { UpdateEntry } from '#zones/hub/shared/work-zone.ts';
import type { OpenZone } from '../../shared/routes.ts';

const text = {
  ok: true,
  companyId: 'c',
  account: 'Marsvik',
  text: 'They freeze fish.',
  source: 'edited',
  at: '',
  by: '',
  aiReady: true,
  site: '',
};
const status = { ok: true, on: true, published: true, needsPublish: true, docs: [], docsUnread: [], docsOver: [], cut: [] };
const { asked, answers } = serve({
  '/api/company-overview': text,
  '/api/work-zone/ask/set': { ...status, on: false },
  '/api/work-zone/ask/status': status,
  '/api/work-zone/publish': { ok: true, building: true, accounts: 900 },
});
await import('../second-half.ts');
await import('../screens.ts');
const { on } = await import('#core/page/handlers.ts');
const { state } = await import('./state.ts');
Object.assign(on, { zvProgress: { open: () => ({ done: () => {}, fail: () => {} }), stages: () => {} } });
const published = (): number => asked.filter(({ path }) => path.endsWith('/publish')).length;

test('what is typed about a company is on the page at once, but brings back none that was taken down', async () => {
  document.body.innerHTML = '<div id="wzPage"></div>';
  for (const live of [false, true]) {
    state.open = { live, zone: { id: 'Work-1' } } as OpenZone;
    await on._zvCompanyAbout('c');
    on._zvCoDirty();
    await on._zvCoSave();
    expect(published()).toBe(Number(live));
    document.querySelector<HTMLDialogElement>('#zvCoAbout')!.close();
  }
});

test('a zone that is gone leaves the recent visits when it is opened, one that could not be read stays', async () => {
  const forgotten = vi.fn();
  Object.assign(on, { _navTrack: () => {}, _pruneRecentlyViewed: forgotten });
  for (const error of ['The server does not answer.', 'not found']) {
    answers['/api/work-zone/get'] = { ok: false, error };
    await on._wzOpen('Work-1');
  }
  expect(forgotten.mock.calls).toEqual([['work_zone', ['Work-1']]]);
});

test('each update that a reader has read is told with its account', () => {
  const at = '2026-02-03T09:00:00Z';
  const update = (id: string, account: string): UpdateEntry => ({ id, at, account, cid: id, kind: 'note', text: '1 new note' });
  const acks = Object.fromEntries(['a', 'b', 'old'].map((id) => [id, { at, text: '1 new note' }]));
  const shown = on._zvWorkAcksHtml({ name: 'Mia Berg', email: '', acks, updates: [update('a', 'Marsvik'), update('b', 'Isfjord')] });
  document.body.innerHTML = `${shown && shown.text}`;
  expect(document.body.textContent).toMatch(/read by Mia \(3\)\s+1 new note.*Marsvik\s*1 new note.*Isfjord\s*1 new note/s);
});

test('what a reader wrote into a plan since it was opened is replaced only after a yes', async () => {
  const plan = { ...text, text: 'Show the alarms.', at: '2026-02-03T09:00:00Z', source: 'calls' };
  answers['GET /api/demo-plan'] = plan;
  answers['POST /api/demo-plan'] = plan;
  const saved = (): number => asked.filter(({ path, body }) => path.endsWith('/demo-plan') && body).length;
  await on._zvDemoPlan('c');
  const box = document.querySelector<HTMLTextAreaElement>('#zvDpText')!;
  box.value = 'Show the doors.';
  on._zvDpTyped();
  answers['GET /api/demo-plan'] = { ...plan, text: 'Begin at the quay.', at: '2026-02-03T10:00:00Z', source: 'edited', by: 'Elin' };
  for (const how of ['', 'ok']) {
    const saving = on._zvDpSave();
    await vi.waitFor(() => expect(document.querySelector('#confirmModal')?.textContent).toContain('Elin changed this text meanwhile.'));
    expect([saved(), box.value]).toEqual([0, 'Show the doors.']);
    document.querySelector<HTMLDialogElement>('#confirmModal')!.close(how);
    await saving;
  }
  expect(saved()).toBe(1);
  document.querySelector<HTMLDialogElement>('#zvDemoPlan')!.close();
});

test('the chat is not said to be off while a big page is still being put together', async () => {
  document.body.innerHTML = '';
  await on._zvWorkAskSet('Work-1', false);
  expect(document.getElementById('toasts')?.textContent).toContain('It leaves the page with the next publish.');
});

test('the chat’s row counts the documents that it answers from, and not those that found no room', async () => {
  answers['/api/work-zone/ask/status'] = { ...status, docs: [{}, {}, {}], docsUnread: ['Scan'], docsOver: ['Atlas'], chars: 900 };
  const holder = document.createElement('div');
  await on._zvWorkAskRow(holder, 'Work-9');
  expect(holder.textContent).toMatch(/answers from 1 document \(.*No room left for: Atlas/s);
});
