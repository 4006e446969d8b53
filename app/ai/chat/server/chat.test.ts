import { afterAll, expect, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { assistant } from '#ai/models/server/door.ts';
import { askAssistant } from '../shared/ask-routes.ts';
import { chatInbox, chatThread, closeChat, type Inbox, readChat } from '../shared/conversations.ts';
import { chat } from './index.ts';

const parrot = { services: [provide(assistant, () => ({ answer: ({ text }) => ({ ok: true, text: `${text}!` }) }))] };
const app = await startTestApp([chat, parrot]);
afterAll(() => app.close());

const say = (id: string, roomId: string, minute: number, author: object): Promise<unknown> =>
  app.store.put('room_chat', { id, roomId, text: id, createdAt: `2026-01-01T10:${String(minute).padStart(2, '0')}:00.000Z`, ...author });
const ben = { authorEmail: 'ben@example.com', authorName: 'Ben' };
const inbox = async (): Promise<Inbox> => (await app.api(chatInbox, {})) as Inbox;

test('conversations are what people wrote, unread until opened, closed until the other side writes', async () => {
  await app.saveConfig({ userEmail: 'Elin@example.com' });
  await say('one', 'r1', 1, ben);
  await say('two', 'r1', 2, { authorEmail: 'elin@EXAMPLE.com' });
  await say('three', 'r1', 3, ben);
  await say('four', 'r2', 4, { authorEmail: 'cara@example.com' });
  expect(await inbox()).toMatchObject({
    unread: 3,
    threads: [
      { roomId: 'r2', title: 'cara@example.com', lastText: 'four', unread: 1 },
      { roomId: 'r1', title: 'Ben', lastText: 'three', unread: 2 },
    ],
  });
  const thread = await app.api(chatThread, { roomId: 'r1' });
  expect(thread).toMatchObject({ title: 'Ben', messages: [{ id: 'one' }, { id: 'two' }, { id: 'three' }] });

  await app.api(readChat, { roomId: 'r1' });
  expect((await inbox()).unread).toBe(1);
  await app.api(closeChat, { roomId: 'r1' });
  await say('five', 'r1', 5, { authorEmail: 'elin@example.com' });
  expect((await inbox()).threads.map(({ roomId }) => roomId)).toEqual(['r2']);
  await say('six', 'r1', 6, ben);
  expect((await inbox()).threads[0]).toMatchObject({ roomId: 'r1', unread: 1 });
});

test('a question goes to whoever provides the assistant', async () => {
  expect(await app.api(askAssistant, { text: 'Hello', history: [], context: '' })).toEqual({ ok: true, text: 'Hello!' });
});
