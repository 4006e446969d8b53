import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { zoneWord } from '#day/calendar/shared/event-time.ts';
import type { EvView } from './state.ts';

openFrame();
const { answers, asked } = serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} } });
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const { openEv } = await import('./index.ts');
const { evHappens, usualDay } = await import('./event.ts');
const { evFields } = await import('./state.ts');

const state = (): EvView => on._zvsWizCtx().ST.cur as EvView;
const stage = (): string => document.querySelector('#zvStartStage')?.textContent ?? '';

test('an event is checked step by step, shows its page, and a list that can’t be read adds nobody', async () => {
  await on.goPanel('summary');
  on._zvsStartOn();
  const me = { kind: 'contact', id: 'me', name: 'Ada', email: 'ada@us.example', sub: 'Founder · Us', role: 'host' };
  answers['/api/start/ev-setup'] = { ok: true, type: 'marketing_event', fromName: 'Us Events', me, canSummarize: false };
  await openEv();
  on._zvsEvStep(2);
  expect(stage()).toContain('Give it a name.');
  on._zvsEv('name', 'Supper');
  on._zvsEv('location', 'The cannery');
  on._zvsEv('capacity', '40 people');
  const frame = document.querySelector<HTMLIFrameElement>('#zvsEvPrev');
  await expect.poll(() => frame?.contentDocument?.body?.textContent).toContain('● 40 spots left');
  expect(frame?.contentDocument?.body?.textContent).toContain(`6:00 PM – 8:00 PM ${zoneWord()}`.trim());
  on._zvsEvStep(3);
  expect(state().step).toBe(3);
  on._zvsEv('replyTo', 'me@us.x');
  on._zvsEvStep(4);
  expect(stage()).toContain('Replies go to: that is not an email address.');

  answers['/api/lists/members'] = { ok: false, error: 'Busy.' };
  await on._zvsEvListAdd('L');
  expect([state().o.invite, document.querySelector('#toasts')?.textContent]).toEqual([
    [],
    expect.stringContaining('The list could not be read'),
  ]);
  answers['/api/lists/members'] = { ok: true, members: [], wanted: [], events: [], others: 1, othersByView: 7 };
  await on._zvsEvListAdd('L');
  expect(document.querySelector('#toasts')?.textContent).toContain('No people are on it, only 8 other records.');
  const member = { id: 'A', name: 'Ann', email: 'ann@b.example', jobTitle: 'Chef', company: '' };
  answers['/api/lists/members'] = { ok: true, members: [member, member], wanted: [], events: [] };
  await on._zvsEvListAdd('L');
  on._zvsEv('replyTo', '');
  on._zvsEvStep(4);
  expect(evHappens(state())).toEqual([
    expect.stringMatching(/^“Supper” goes on your calendar: .+, 6:00 PM – 8:00 PM, The cannery\.$/),
    'Hosted by Ada — they show on the page as the hosts.',
    expect.stringContaining('also “Job title”. 40 seats, then a waiting list.'),
    expect.stringContaining('“Us Events”'),
    expect.stringContaining('1 person goes on the invite list. The invite waits'),
    expect.stringContaining('“It’s live”'),
  ]);
  answers['/api/start/event'] = { ok: true, id: 'E', type: 'marketing_event', url: '', parts: [{ ok: true, text: 'It stands.' }] };
  await on._zvsEvGo();
  expect(asked.findLast(({ path }) => path === '/api/start/event')?.body).toMatchObject({ capacity: 40, invite: ['A'], inviteNow: false });
  expect(stage()).toContain('It stands.');
});

test('the page beside an event without a host names the user', async () => {
  answers['/api/start/ev-setup'] = { ok: true, type: 'marketing_event', fromName: '', user: 'Elin Hale', canSummarize: false };
  await openEv();
  const frame = document.querySelector<HTMLIFrameElement>('#zvsEvPrev');
  await expect.poll(() => frame?.contentDocument?.body?.textContent).toContain('Elin Hale');
});

test('people who are found while the user types in another field leave the caret there', async () => {
  const results = [{ kind: 'contact', id: 'A', name: 'Ann Moe', email: 'ann@b.example', sub: '' }];
  answers['/api/events/linkable-search'] = { ok: true, results };
  state().step = 2;
  on._zvsWizCtx().render();
  const focusOn = (selector: string): void => document.querySelector<HTMLElement>(`#zvStartStage ${selector}`)?.focus();
  focusOn('#zvsEvQ_team');
  on._zvsEvFind('team', 'an');
  focusOn('textarea');
  await expect.poll(stage).toContain('Ann Moe');
  expect(document.activeElement?.tagName).toBe('TEXTAREA');
});

test('six questions at most, each of a length that fits; a Thursday that leaves two weeks', () => {
  const fields = evFields({ ask: { company: true, title: false, phone: true }, custom: `${'x'.repeat(100)}\n${'a\n'.repeat(8)}` });
  expect([fields.length, fields[0]?.type, fields[1]?.label.length]).toEqual([7, 'tel', 80]);
  expect(usualDay(new Date(2026, 11, 27))).toBe('2027-01-14');
});

test('what was typed into the steps outlives Back, and is dropped by Start only after a question', async () => {
  await openEv();
  const name = document.querySelector<HTMLInputElement>('#zvStartStage input')!;
  name.value = 'Supper';
  name.dispatchEvent(new InputEvent('input', { bubbles: true }));
  on._zvsEvStep(2);
  on._zvsBack();
  expect([state().step, state().o.name]).toEqual([1, 'Supper']);
  for (const leave of [on._zvsBack, on._zvsHome]) {
    leave();
    document.querySelector<HTMLElement>('#confirmModal .btn:not(.primary)')!.click();
    await expect.poll(() => document.querySelector('#confirmModal')).toBeNull();
    expect(state().o.name).toBe('Supper');
  }
  on._zvsHome();
  document.querySelector<HTMLElement>('#confirmOkBtn')!.click();
  await expect.poll(() => state().view).toBe('home');
});
