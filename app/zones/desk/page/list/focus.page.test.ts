import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const at = '2026-03-04T10:00:00.000Z';
const zone = {
  id: 'Room-1',
  title: 'The pilot',
  entityName: 'Marsvik',
  entityType: 'company',
  published: true,
  newCount: 1,
  unanswered: 1,
};
const { answers, asked } = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  '/api/room/list': { ok: true, rooms: [zone, { ...zone, id: 'Room-2', entityType: 'work_zone', newCount: 0 }] },
  '/api/room/inbox': {
    ok: true,
    newCount: 1,
    items: [{ kind: 'question', at, roomId: 'Room-1', name: 'Ida', text: 'Before the 9th?', isNew: true }],
  },
  '/api/room/seen': { ok: true },
});
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

test('who presses a zone in the brief lands in it, whatever the page showed last, and has seen what is new there', async () => {
  answers['/api/zones-home'] = { ok: false, error: 'Not now.' };
  on._saZonePref('kind', 'work');
  await on._briefOpenRoomInbox('Room-1');
  await expect.poll(() => document.querySelector('.zone-open')?.textContent).toContain('Before the 9th?');
  expect(asked.filter(({ path }) => path === '/api/room/seen').map(({ body }) => body)).toEqual([{ id: 'Room-1' }]);
  expect(document.querySelector('[data-zone=Room-1]')?.textContent).not.toContain('NEW');
});

test('what a reader answered on the page is not taken for the owner’s answer, which alone can be changed and withdrawn', async () => {
  const asked = { kind: 'q', who: 'Ida', text: 'Before the 9th?', at };
  const theirs = { kind: 'a', who: 'Tom', text: 'I think so', at: '2026-03-04T11:00:00.000Z' };
  const own = { kind: 'a', who: 'Ann', text: 'On the 12th', at: '2026-03-04T12:00:00.000Z', to: at };
  const shown = async (thread: object[], answered: boolean): Promise<string[]> => {
    const item = { kind: 'question', at, roomId: 'Room-1', name: 'Ida', text: 'Before the 9th?', thread, answered };
    answers['/api/room/inbox'] = { ok: true, newCount: 0, items: [item] };
    on._saRoomSegment('Room-1', 'all');
    await on._saLoadProspectRooms(true);
    return [...document.querySelectorAll('.zone-open .zone-act .grow button')].map((button) => button.textContent.trim());
  };
  expect(await shown([asked, theirs], false)).toEqual(['✕', 'Answer']);
  expect(await shown([asked, theirs, own], true)).toEqual(['✕', 'Change the answer']);
  [...document.querySelectorAll<HTMLButtonElement>('.zone-open button')].find((one) => one.textContent.includes('Change'))!.click();
  expect(document.querySelector<HTMLTextAreaElement>('.zone-open textarea')?.value).toBe('On the 12th');
});

test('a step that was ticked and unticked again does not wait in the open zone', async () => {
  const step = { kind: 'task', roomId: 'Room-1', name: 'Ida', taskId: 't1', taskLabel: 'Walk the site', isNew: true };
  const tick = { ...step, at: '2026-03-05T10:00:00.000Z', done: true };
  const shown = async (items: object[]): Promise<string | null | undefined> => {
    answers['/api/room/inbox'] = { ok: true, newCount: 0, items };
    on._saRoomSegment('Room-1', 'todo');
    await on._saLoadProspectRooms(true);
    return document.querySelector('.zone-open')?.textContent;
  };
  expect(await shown([tick])).toContain('Walk the site');
  expect(await shown([{ ...step, at: '2026-03-05T10:01:00.000Z', done: false }, tick])).toContain('Nothing waits on you here.');
});

test('Control and Enter send what was typed as an answer, and not the withdrawal beside it', async () => {
  const thread = [
    { kind: 'q', who: 'Ida', text: 'Before the 9th?', at },
    { kind: 'a', who: 'Ann', text: 'On the 12th', at: '2026-03-04T12:00:00.000Z', to: at },
  ];
  const item = { kind: 'question', at, roomId: 'Room-1', name: 'Ida', text: 'Before the 9th?', thread, answered: true };
  Object.assign(answers, { '/api/room/inbox': { ok: true, newCount: 0, items: [item] }, '/api/room/answer': { ok: true } });
  on._saRoomSegment('Room-1', 'all');
  await on._saLoadProspectRooms(true);
  [...document.querySelectorAll<HTMLButtonElement>('.zone-open button')].find((one) => one.textContent.includes('Change'))!.click();
  const box = document.querySelector<HTMLTextAreaElement>('.zone-open textarea')!;
  box.value = 'On the 10th';
  box.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', ctrlKey: true, bubbles: true, cancelable: true }));
  await expect.poll(() => asked.find(({ path }) => path === '/api/room/answer')?.body).toMatchObject({ at, a: 'On the 10th' });
});
