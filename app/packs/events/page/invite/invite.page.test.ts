import { beforeAll, beforeEach, expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';

let served: Served;
const event = { id: 'e1', name: 'Open day', date: '', time: '', location: '', published: false, inviteSeqId: '' };
const toast = (): string => document.getElementById('toasts')?.lastElementChild?.textContent?.replace(/\s+/g, ' ').trim() ?? '';

beforeAll(async () => {
  openFrame();
  served = serve({});
  Object.assign(window, { _zvSuggestRefreshAll: () => {}, _zvsAction: () => {} });
  await import('../second-half.ts');
});
beforeEach(() => {
  openFrame();
  served.asked.length = 0;
  served.answers = {
    '/api/events/invitable': { ok: true, events: [event] },
    '/api/events/prospects': { ok: true },
    '/api/sequence/enroll': { enrolled: 0, blocked: 3 },
  };
});

test('nobody is invited to nothing', async () => {
  await on._zvInviteToEvent(['', '']);
  expect([toast(), served.asked.length]).toEqual(['No contacts selected', 0]);
  served.answers['/api/events/invitable'] = { ok: true, events: [] };
  await on._zvInviteToEvent(['a']);
  expect(toast()).toContain('past events cannot take invites');
});

test('an event that was never published takes the people without a question', async () => {
  await on._zvInviteToEvent(['a', '', 'b']);
  const dialog = document.getElementById('inviteToEvent');
  expect([dialog?.querySelector('h2')?.textContent, dialog?.querySelector('.two > :last-child')?.textContent]).toEqual([
    'Invite 2 contacts to…',
    'date TBD',
  ]);
  await on._zvInviteToEventPick(0);
  expect(served.asked.at(-1)?.body).toEqual({ recordId: 'e1', add: ['a', 'b'] });
  expect(toast()).toContain('2 on the prospect list for Open day — publish the event');
});

test.each([
  ['ok', true, /^Invited 0 enrolled in Open day invites · 3 blocked/],
  ['', true, /^Added to event 1 on the prospect list for Open day$/],
  ['ok', false, /^Invited 0 enrolled in Open day invites · 3 blocked/],
])('invitations go out only when the user says so: %s, with a page: %s', async (answer, published, told) => {
  served.answers['/api/events/invitable'] = { ok: true, events: [{ ...event, published, inviteSeqId: 's1' }] };
  await on._zvInviteToEvent(['a']);
  const picked = on._zvInviteToEventPick(0);
  await expect.poll(() => document.getElementById('confirmModal')).not.toBeNull();
  document.querySelector<HTMLDialogElement>('#confirmModal')?.close(answer);
  await picked;
  expect(toast()).toMatch(told);
});

test('to an event that a colleague has published go invitations of one’s own', async () => {
  served.answers['/api/events/invitable'] = { ok: true, events: [{ ...event, published: true }] };
  served.answers['/api/events/ensure-sequences'] = { ok: true, inviteSeqId: 's2' };
  await on._zvInviteToEvent(['a']);
  const picked = on._zvInviteToEventPick(0);
  await expect.poll(() => document.getElementById('confirmModal')).not.toBeNull();
  document.querySelector<HTMLDialogElement>('#confirmModal')?.close('ok');
  await picked;
  expect(served.asked.find(({ path }) => path === '/api/sequence/enroll')?.body).toMatchObject({ contactIds: ['a'], sequenceId: 's2' });
});
