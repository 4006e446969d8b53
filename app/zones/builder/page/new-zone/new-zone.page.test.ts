import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const { answers, asked } = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  '/api/entity-search': { ok: true, results: [] },
});
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
await import('../builder.ts');
const { openZn } = await import('./index.ts');

test('who a page is made for is looked for in work, also while the app shows the user’s own life', async () => {
  await on.goPanel('summary');
  on._zvsStartOn();
  on._zvsHome();
  localStorage.setItem('zovira_mode', 'life');
  openZn('Harlow');
  const modes = (): unknown[] => asked.flatMap(({ path, query }) => (path === '/api/entity-search' ? query.get('mode') : []));
  await expect.poll(modes).toEqual(['work', 'work']);
  localStorage.removeItem('zovira_mode');
});

const none = { contacts: [], partnerRoster: [], roster: [], orgRoster: [], start: [], components: [], calls: [], threads: [] };

test('the result of a publish says how many have their invite, also once some went out from there', async () => {
  const room = {
    id: 'R1',
    title: 'Our plan',
    roomToken: 't',
    publishedAt: '2026-03-02T10:00:00Z',
    inviteLog: { a: { at: '2026-03-02T11:00:00Z' } },
  };
  Object.assign(answers, {
    '/api/room/prefill': { ok: true, ...none, autoSteps: [], openTasks: [], productProfile: '', room },
    '/api/room/draft': { ok: true },
    '/api/room/preview': { ok: true, payload: { viewers: {} }, previewUrl: '/r/' },
    '/api/room/publish': { ok: true, id: 'R1', url: 'https://z.example/r/t' },
  });
  openZn();
  await on._zvsZnPick('company', 'harlow', 'Harlow');
  on._zvsZnAdd('text');
  await on._zvsZnGo();
  const told = (): string | null | undefined => document.querySelector('#zvStartStage')?.textContent;
  expect(told()).toContain('1 person has their invite.');
  answers['/api/room/usage'] = { ok: true, title: 'Our plan', live: true, readers: [] };
  await on._zvsZnInvite();
  Object.assign(room.inviteLog, { b: { at: '2026-03-02T12:00:00Z' } });
  document.querySelector<HTMLDialogElement>('#roomInvitesModal')?.close();
  await expect.poll(told).toContain('2 people have their invite.');
  on._zvsHome();
});

test('a block for somebody who left the zone says so, and can be given back to everyone', async () => {
  const contacts = [{ id: 'ann', name: 'Ann Lee' }];
  Object.assign(answers, {
    '/api/room/prefill': { ok: true, ...none, contacts, autoSteps: [], openTasks: [], productProfile: '' },
    '/api/room/draft': { ok: true },
    '/api/room/preview': { ok: true, payload: { viewers: {} }, previewUrl: '/r/' },
  });
  openZn();
  await on._zvsZnPick('company', 'harlow', 'Harlow');
  on._zvsZn('title', 'Our plan');
  on._zvsZnTick('cons', 'ann', true);
  on._zvsZnStep(3);
  on._zvsZnAdd('section');
  const stage = document.querySelector('#zvStartStage')!;
  const place = (): HTMLDetailsElement => stage.querySelector('.zvs-editor details')!;
  const ann = (): HTMLInputElement => place().querySelector('label:last-of-type input')!;
  place().open = true;
  ann().click();
  expect(place().open).toBe(true);
  on._zvsZnTick('cons', 'ann', false);
  on._zvsZnStep(6);
  expect(stage.textContent).toContain('only for people who are not in the zone');
  on._zvsZnStep(3);
  expect(place().textContent).toContain('Ann Lee · not in the zone');
  ann().click();
  expect(stage.textContent).not.toContain('only for');
  on._zvsHome();
});

test('where there is no zones service, the preview says so', async () => {
  Object.assign(answers, {
    '/api/room/prefill': { ok: true, ...none, autoSteps: [], openTasks: [], productProfile: '' },
    '/api/room/draft': { ok: true },
    '/api/room/preview': { ok: true, payload: { viewers: {} }, previewUrl: '/r/' },
  });
  openZn();
  await on._zvsZnPick('company', 'harlow', 'Harlow');
  const note = (): string | null | undefined => document.getElementById('zvsZnNote')?.textContent;
  await expect.poll(note).toBe('The preview shows here once the address of the zones service is in the settings.');
  expect(document.querySelector('#zvsZnPrev')?.checkVisibility()).toBe(false);
  on._zvsHome();
});
