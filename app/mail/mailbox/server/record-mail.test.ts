import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { mailTexts, recordMail } from '../shared/record-mail.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp(features);
  const { store } = app;
  await store.put('contact', { id: 'Cont-1', email: 'Dana@marsvik.example', companyId: 'Comp-1' });
  await store.put('opportunity', { id: 'Opp-1', contactId: 'Cont-1' });
  const row = { companyId: 'Comp-1', subject: 'Quote' };
  const files = [{ name: 'logo.png', inline: true }, { name: 'Old.pdf', cleared: true }, { name: 'Plan.pdf' }].map((file) => ({
    mime: 'application/pdf',
    size: 1,
    ...file,
  }));
  await store.put('email', {
    ...row,
    id: 'in',
    dir: 'in',
    date: '2026-03-01',
    from: 'Dana Castell <dana@marsvik.example>',
    addr: 'dana@marsvik.example',
    body: 'Please.',
    attachments: files,
  });
  await store.put('email', { ...row, id: 'copy', dir: 'out', date: '2026-03-02', messageId: '<1>', to: 'dana@marsvik.example' });
  await store.put('email', { ...row, id: 'other', dir: 'in', date: '2026-03-04', from: 'tomas@marsvik.example' });
  await store.put('email', { ...row, id: 'hidden', dir: 'in', date: '2026-03-05', inboxHidden: true });
  await store.put('email_send', {
    ...row,
    id: 'sent',
    status: 'sent',
    sentAt: '2026-03-02',
    messageId: '<1>',
    contactId: 'Cont-1',
    body: 'Here.',
  });
  await store.put('email_send', { ...row, id: 'draft', status: 'draft', sentAt: '2026-03-03' });
});
afterAll(() => app.close());

test.each([
  ['company', 'Comp-1', ['other', 'sent', 'in']],
  ['contact', 'Cont-1', ['sent', 'in']],
  ['opportunity', 'Opp-1', ['sent', 'in']],
  ['contact', 'Cont-9', []],
])('the mail of %s %s: each once, and only what went or came', async (type, id, ids) => {
  const answer = await app.api(recordMail, { type, id });
  expect('emails' in answer && answer.emails.map((mail) => mail.id)).toEqual(ids);
});

test('a mail names the person on the other side; its words are read when they are asked for', async () => {
  const answer = await app.api(recordMail, { type: 'contact', id: 'Cont-1' });
  expect(answer).toMatchObject({
    contactCount: 1,
    emails: [
      { direction: 'outbound' },
      { direction: 'inbound', contactName: 'Dana Castell', contactEmail: 'dana@marsvik.example', files: [{ idx: 2, name: 'Plan.pdf' }] },
    ],
  });
  expect(await app.api(mailTexts, { ids: 'in,sent,gone' })).toEqual({ texts: { in: 'Please.', sent: 'Here.' } });
});
