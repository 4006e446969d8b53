import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { importRoute, outlookImportRoute } from '../../shared/import.ts';
import { mailbox } from '../index.ts';
import { _impNameFor } from './name-for.ts';

let app: TestApp;
beforeEach(async () => {
  app = await startTestApp([mailbox]);
  await app.store.put('company', { id: 'harlow', companyUrl: 'harlow.example' });
  await app.store.put('contact', { id: 'ann', email: 'ann@harlow.example', companyId: 'harlow' });
});
afterEach(() => app.close());

const reply = {
  direction: 'outbound',
  from: 'Me <me@quill.example>',
  to: '"Lee, Ann" <ann@harlow.example>',
  subject: 'Hi',
  sentAt: '2026-01-05T09:30:00Z',
  source: 'eml-export',
};

test('a saved reply is logged once on its thread, and again after the user deleted it', async () => {
  const first = await app.api(importRoute, { ...reply, messageId: '<a@quill.example>' });
  expect(first).toMatchObject({ ok: true, duplicate: '' });
  if (!first.ok) return;
  expect(app.store.get('email', first.id)).toMatchObject({
    dir: 'out',
    kind: 'sent',
    addr: 'ann@harlow.example',
    fromName: 'Me',
    companyId: 'harlow',
    contactId: 'ann',
    date: '2026-01-05T09:30:00.000Z',
  });
  expect(await app.api(importRoute, { ...reply, messageId: 'a@quill.example ' })).toEqual({ ...first, duplicate: 'message-id' });
  await app.store.patch('email', first.id, { deletedAt: 'now', inboxHidden: true });
  expect(await app.api(importRoute, { ...reply, messageId: '<a@quill.example>' })).toMatchObject({ duplicate: '' });
  expect(app.store.get('email', first.id)).not.toHaveProperty('deletedAt');

  expect(await app.api(importRoute, reply)).toMatchObject({ duplicate: '' });
  expect(await app.api(importRoute, { ...reply, to: 'ann@harlow.example' })).toMatchObject({ duplicate: 'signature' });
  expect(app.store.count('email')).toBe(2);
});

test('of the messages found in Outlook, the contacts’ own come in once', async () => {
  const found = (address: string, subject: string, folder = 'Inbox'): object => ({
    address,
    subject,
    folder,
    sentAt: '2026-01-05T09:30:00Z',
  });
  const emails = [
    found('Ann@harlow.example', 'one'),
    found('ann@harlow.example', 'two', 'Sent Items'),
    found('ann@harlow.example', 'one'),
    found('bo@harlow.example', 'three'),
  ];
  const fetched = {
    dir: 'in',
    addr: 'ann@harlow.example',
    subject: 'four',
    messageId: '<4@harlow.example>',
    date: '2026-01-05T09:29:40Z',
  } as const;
  await app.store.put('email', { id: 'em_4', ...fetched });
  const again = [found('ann@harlow.example', 'four')] as { address: string }[];
  expect(await app.api(outlookImportRoute, { emails: again })).toMatchObject({ created: 0, skipped: 1 });
  await app.store.remove('email', 'em_4');
  // What the app sent lies in Outlook's sent mail, too.
  const sent = { to: 'Ann <ann@harlow.example>', subject: 'Five', sentAt: '2026-01-05T09:30:20Z', messageId: '<5@quill.example>' };
  await app.store.put('email_send', { id: 'snd_5', status: 'sent', ...sent });
  const own = [found('ann@harlow.example', 'Five', 'sent')] as { address: string }[];
  expect(await app.api(outlookImportRoute, { emails: own })).toMatchObject({ created: 0, skipped: 1 });
  expect(await app.api(outlookImportRoute, { emails: emails as { address: string }[] })).toEqual({
    ok: true,
    created: 2,
    skipped: 1,
    unknown: 1,
  });
  expect(
    app.store
      .getAll('email')
      .map(({ dir, addr }) => [dir, addr])
      .sort(),
  ).toEqual([
    ['in', 'ann@harlow.example'],
    ['out', 'ann@harlow.example'],
  ]);
});

test.each([
  ['ann@harlow.example', 'Lee, Ann'],
  ['me@quill.example', 'Me'],
  ['nobody@harlow.example', ''],
])('%s is called %j in the request', (address, name) => expect(_impNameFor(reply, address)).toBe(name));

test('an address that ends like another is not taken for it', () => {
  expect(_impNameFor({ to: 'joann@harlow.example', from: 'Ann <Ann@harlow.example>' }, 'ann@harlow.example')).toBe('Ann');
});
