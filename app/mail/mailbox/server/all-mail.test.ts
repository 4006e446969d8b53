import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { otherAddress } from '../shared/message.ts';
import { allMail } from './door.ts';
import { mailbox } from './index.ts';

test('all mail is what went out or came in, each once', async () => {
  const app = await startTestApp([mailbox]);
  const { store } = app;
  for (const [id, status] of Object.entries({ snd_1: 'sent', snd_2: 'Draft', snd_3: 'received', snd_4: 'failed' })) {
    await store.put('email_send', { id, status, messageId: `<${id}>` });
  }
  await store.put('email', { id: 'em_copy', messageId: '<snd_1>', body: 'the copy in the Sent folder' });
  await store.put('email', { id: 'em_1', messageId: '<snd_2>', body: 'Hello' });
  await store.put('email', { id: 'em_2' });
  const read = async (): Promise<string[]> => (await app.use(allMail)._allMailRows()).map(({ id }) => id);
  expect(await read()).toEqual(['snd_1', 'snd_3', 'em_1', 'em_2']);
  (await app.use(allMail)._allMailRows()).pop();
  expect(await read()).toHaveLength(4);
  await store.remove('email', 'em_1');
  expect(await read()).toEqual(['snd_1', 'snd_3', 'em_2']);
  await app.close();
});

test('a mail’s other party is the first address that the row names', () => {
  const cases: [object, string][] = [
    [{ from: '"Lee, Ann" <Ann.Lee+x@Harlow.Example>' }, 'ann.lee+x@harlow.example'],
    [{ contactEmail: 'ben@harlow.example', from: 'ann@harlow.example' }, 'ben@harlow.example'],
    [{ from: 'Ann Lee', addr: 'ann@harlow.example' }, ''],
    [{}, ''],
  ];
  for (const [row, address] of cases) expect(otherAddress({ id: 'm', ...row })).toBe(address);
});
