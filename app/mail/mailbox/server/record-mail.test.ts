import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { emailDetail, mailTexts, recordMail } from '../shared/record-mail.ts';
import { accountMail, mailIndex } from './door.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp(features);
  const { store } = app;
  await store.put('contact', { id: 'Cont-1', name: 'Dana Castell', email: 'Dana@marsvik.example', companyId: 'Comp-1' });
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

  await app.saveConfig({ gmailEmail: 'me@quill.example' });
  await store.put('company', { id: 'Comp-1', companyName: 'Marsvik', url: 'marsvik.example' });
  await store.put('company', { id: 'Comp-3', companyName: 'Busy' });
  await store.put('contact', { id: 'me', email: 'me@quill.example', companyId: 'Comp-1' });
  await store.put('email', { id: 'by domain', date: '2026-02-02', from: 'new@marsvik.example', to: 'me@quill.example' });
  await store.put('email', { id: 'copied', date: '2026-02-01', from: 'x@else.example', cc: 'dana@marsvik.example', companyId: 'Comp-2' });
  await store.put('email', { id: 'alike', date: '2026-02-01', from: 'jordana@marsvik.example.org', to: 'me@quill.example' });

  const guest = 'guest@far.example';
  await store.put('email_send', {
    id: 'invite',
    eventId: 'fair',
    sentAt: '2026-01-01',
    to: guest,
    subject: 'The fair',
    messageId: '<i>',
    trackId: 't',
  });
  await store.put(tableName('email_track'), { id: 't', openCount: 1, clickCount: 2, clickSuspect: true });
  await store.put(tableName('email_track'), { id: 'u', contactId: 'Cont-1', subject: ' QUOTE', openCount: 1, clickCount: 1 });
  await store.put('email', { id: 'renamed', date: '2026-01-02', from: guest, subject: 'Parking', references: '<a> <i>' });
  await store.put('email', { id: 'same subject', date: '2026-01-03', from: guest, subject: 'RE: The fair' });
  await store.put('email', { id: 'another matter', date: '2026-01-04', from: guest, subject: 'Roof' });

  const renter = 'ola@brick.example';
  const rental = { recordId: 'Rent-1', to: renter, subject: 'Your rental' };
  await store.put('email_send', { ...rental, id: 'from the rental', status: 'sent', sentAt: '2026-02-10', messageId: '<r>' });
  await store.put('email_send', { ...rental, id: 'unsent', status: 'pending', sentAt: '2026-02-12' });
  await store.put('email', { id: 'its answer', date: '2026-02-11', from: renter, subject: 'RE: Your rental', references: '<r>' });
  await store.put('email', { id: 'of another', date: '2026-02-11', from: renter, subject: 'RE: Your rental', references: '<q>' });

  const colleagues = { companyId: 'Comp-4', status: 'sent', to: 'kim@quay.example', syncedFromInstall: 'inst_b' };
  await store.put('company', { id: 'Comp-4', companyName: 'Quay' });
  await store.put('email_send', { ...colleagues, id: 'theirs', sentAt: '2026-01-01', messageId: '<t>' });
  await store.put('email_send', { ...colleagues, id: 'theirs too', sentAt: '2026-01-02', messageId: '<c>' });
  const copy = { companyId: 'Comp-4', to: 'kim@quay.example', cc: 'me@quill.example', accountEmail: 'me@quill.example' };
  await store.put('email', { ...copy, id: 'my copy', dir: 'in', from: 'ben@quill.example', date: '2026-01-02', messageId: 'c' });
  for (let count = 0; count < 305; count += 1)
    await store.put('email', { id: `many ${count}`, companyId: 'Comp-3', date: `2025-${1000 + count}` });
});
afterAll(() => app.close());

describe.each([false, true])('with the index: %s', (hasIndex) => {
  beforeAll(async () => {
    const marker = join(app.store.folder, 'mail-index.on');
    if (hasIndex) writeFileSync(marker, '');
    else rmSync(marker);
    await app.use(mailIndex)._mxTick();
  });

  test.each([
    ['company', 'Comp-1', ['other', 'sent', 'in', 'by domain', 'copied']],
    ['contact', 'Cont-1', ['sent', 'in', 'copied']],
    ['opportunity', 'Opp-1', ['sent', 'in', 'copied']],
    ['marketing_event', 'fair', ['same subject', 'renamed', 'invite']],
    ['rental', 'Rent-1', ['its answer', 'from the rental']],
    ['contact', 'Cont-9', []],
  ])('the mail of %s %s: each once, and only what went or came', async (type, id, ids) => {
    const answer = await app.api(recordMail, { type, id });
    expect('emails' in answer && answer.emails.map((mail) => mail.id)).toEqual(ids);
  });

  test('a colleague’s mail stands on its account, and in the inbox of whoever got a copy', async () => {
    const answer = await app.api(recordMail, { id: 'Comp-4' });
    expect('emails' in answer && answer.emails.map(({ id }) => id)).toEqual(['my copy', 'theirs']);
    const listed = (await app.use(mailIndex).mails()).filter(({ acct, bok }) => acct === 'Comp-4' && bok);
    expect(listed.map(({ id }) => id)).toEqual(['my copy']);
  });

  test('of much mail the latest is listed, and all is counted', async () => {
    const answer = await app.api(recordMail, { id: 'Comp-3' });
    expect('emails' in answer && [answer.total, answer.emails.length, answer.emails[0]]).toMatchObject([
      305,
      300,
      { id: 'many 304', subject: '(no subject)' },
    ]);
  });
});

test('a send carries what its tracking saw, and a scanner’s click is none', async () => {
  const answer = await app.api(recordMail, { type: 'marketing_event', id: 'fair' });
  expect('emails' in answer && answer.emails.at(-1)).toMatchObject({ opened: true, clicked: false, clickScanned: true });
});

test('the reader finds a mail in either table, a synced one in the shape of the app’s own', async () => {
  expect(await app.api(emailDetail, { id: 'sent' })).toEqual({ ok: true, email: app.store.get('email_send', 'sent') });
  expect(await app.api(emailDetail, { id: 'in' })).toMatchObject({
    email: {
      fromInbox: true,
      direction: 'inbound',
      sentAt: '2026-03-01',
      contactEmail: 'dana@marsvik.example',
      segments: [{ text: 'Please.' }],
    },
  });
  expect(await app.api(emailDetail, { id: 'gone' })).toMatchObject({ ok: false });
});

test('a mail names and shows the person on the other side; its words are read when they are asked for', async () => {
  const photo = 'data:image/png;base64,AA==';
  await app.store.put('contact_photo', { id: 'Cont-1', photo });
  const answer = await app.api(recordMail, { type: 'contact', id: 'Cont-1' });
  expect(answer).toMatchObject({
    contactCount: 2,
    photos: { 'dana@marsvik.example': photo },
    emails: [
      { direction: 'outbound', opened: true, clicked: true },
      { direction: 'inbound', contactName: 'Dana Castell', contactEmail: 'dana@marsvik.example', files: [{ idx: 2, name: 'Plan.pdf' }] },
      { id: 'copied', kind: 'synced', status: 'received' },
    ],
  });
  expect(await app.api(mailTexts, { ids: 'in,sent,gone' })).toEqual({ texts: { in: 'Please.', sent: 'Here.' } });
});

test('what somebody wrote while they were at another account is that one’s', async () => {
  await app.store.put('company', { id: 'Comp-quay', companyName: 'North Quay' });
  const contact = { id: 'Cont-quay', name: 'Ida', email: 'ida@quay.example', altEmail: 'ida@marsvik.example', companyId: 'Comp-quay' };
  const person = await app.store.put('contact', contact);
  const mail = { dir: 'in' as const, contactId: 'Cont-quay', date: '2026-01-19' };
  await app.store.put('email', { ...mail, id: 'prices', companyId: 'Comp-1', addr: 'ida@marsvik.example' });
  await app.store.put('email', { ...mail, id: 'hello', companyId: 'Comp-quay', addr: 'ida@quay.example' });
  const idsOf = async (companyId: string): Promise<string[]> =>
    (await app.use(accountMail)(companyId, [person])).email.flatMap(({ id }) => (['prices', 'hello'].includes(id) ? id : []));
  expect([await idsOf('Comp-quay'), (await idsOf('')).toSorted()]).toEqual([['hello'], ['hello', 'prices']]);
});

test('a mail to a lead names them, as one from them does', async () => {
  await app.store.put('lead', { id: 'Lead-1', name: 'Cleo Ann', email: 'cleo@new.example' });
  await app.store.put('email', { id: 'to lead', dir: 'out', date: '2026-03-01', from: 'me@quill.example', to: 'cleo@new.example' });
  const emails = [{ id: 'to lead', contactName: 'Cleo Ann', contactEmail: 'cleo@new.example' }];
  expect(await app.api(recordMail, { id: 'Lead-1', type: 'lead' })).toMatchObject({ emails });
});
