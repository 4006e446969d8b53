import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { recordFiles, removeMailFile } from '../shared/files.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp(features);
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik' });
  const file = { name: 'Quote <2>.html', mime: 'text/html', size: 5, inline: false };
  const picture = { name: 'logo.png', mime: 'image/png', size: 1, inline: true };
  const mail = { id: 'm1', companyId: 'Comp-1', dir: 'in' as const, date: '2026-03-02', from: 'Dana <dana@x.example>', subject: 'Prices' };
  await app.store.put('company', { id: 'Comp-1', companyName: 'Comp One' });
  await app.store.put('email', { ...mail, attMeta: [picture, file], attachments: [{ ...picture }, { ...file, b64: btoa('<b>1</b>') }] });
  await app.store.put(tableName('document'), { id: 'd1', entityId: 'Comp-1', filename: 'NDA.pdf', uploadedAt: '2026-03-03' });
});
afterAll(() => app.close());

test('a record’s files are its documents and what came by mail, but for the pictures in a text', async () => {
  const files = [
    { docId: 'd1', name: 'NDA.pdf', docCategory: 'Contract', src: 'filed' },
    { emailId: 'm1', idx: 1, name: 'Quote <2>.html', dir: 'in', subject: 'Prices' },
  ];
  expect(await app.api(recordFiles, { type: 'company', id: 'Comp-1' })).toMatchObject({ ok: true, files });
});

test('a deal lists what is linked with it, and no account lists what another filed of the same mail', async () => {
  await app.store.put('opportunity', { id: 'Opp-1', name: 'Loggers', companyId: 'Comp-1' });
  await app.store.link('d1', 'Opp-1');
  expect(await app.api(recordFiles, { type: 'opportunity', id: 'Opp-1' })).toMatchObject({
    files: [{ docId: 'd1', borrowedFrom: 'Comp One' }],
  });
  await app.store.unlink('d1', 'Opp-1');

  await app.store.put('company', { id: 'Comp-2', companyName: 'Harlow' });
  const theirs = { entityType: 'company', entityId: 'Comp-2', emailId: 'm1', emailIdx: 1, filename: 'Quote.html' };
  await app.store.put('document', { id: 'd2', ...theirs });
  const { files } = (await app.api(recordFiles, { type: 'company', id: 'Comp-1' })) as { files: { docId?: string }[] };
  expect(files.map(({ docId }) => docId)).toEqual(['d1', undefined]);
  // Who belongs to no account has no copy beside that one.
  await app.store.put('contact', { id: 'Cont-1', firstName: 'Dana', email: 'dana@x.example' });
  await app.store.patch('email', 'm1', { contactId: 'Cont-1' });
  expect(await app.api(recordFiles, { type: 'contact', id: 'Cont-1' })).toMatchObject({ files: [{ docId: 'd2' }] });
  await app.store.remove('document', 'd2');
});

test('a file from a mail is saved, and never runs as a page of the app', async () => {
  const sent = await app.request('/api/mail-file/m1/1');
  expect([sent.headers.get('content-type'), sent.headers.get('content-disposition'), await sent.text()]).toEqual([
    'application/octet-stream',
    "attachment; filename*=UTF-8''Quote%20%3C2%3E.html",
    '<b>1</b>',
  ]);
  const shown = await app.request('/api/mail-file/m1/1?inline=1');
  expect([shown.headers.get('content-security-policy'), await shown.text()]).toEqual([
    expect.stringMatching(/default-src 'none'.*sandbox/),
    '<b>1</b>',
  ]);
  expect((await app.request('/api/mail-file/m1/9')).status).toBe(404);
});

test('a deleted file leaves the record and its bytes leave the mail, whose other files stay', async () => {
  const remove = (idx: number) => app.api(removeMailFile, { emailId: 'm1', idx });
  expect([await remove(1), await remove(7)]).toMatchObject([{ ok: true }, { ok: false }]);
  const mail = app.store.get('email', 'm1');
  expect(JSON.stringify(mail)).not.toContain(btoa('<b>1</b>'));
  expect(mail?.attachments).toMatchObject([{ name: 'logo.png' }, { name: 'Quote <2>.html', removed: true }]);
  expect(await app.api(recordFiles, { type: 'company', id: 'Comp-1' })).toMatchObject({ files: [{ docId: 'd1' }] });
  expect((await app.request('/api/mail-file/m1/1')).status).toBe(404);
});

test('a list of holidays that came by mail is a document, an invitation is none', async () => {
  await app.store.put('company', { id: 'co', companyName: 'Harbor' });
  const files = { 'invite.ics': 'METHOD:REQUEST', 'holidays.ics': 'METHOD:PUBLISH' };
  const attMeta = Object.keys(files).map((name) => ({ name, mime: 'text/calendar', size: 40, inline: false }));
  const attachments = Object.entries(files).map(([name, method], at) => ({
    ...attMeta[at]!,
    name,
    b64: btoa(`BEGIN:VCALENDAR\r\n${method}\r\n`),
  }));
  await app.store.put('email', { id: 'm', from: 'bo@harbor.example', companyId: 'co', date: '2026-03-02', attMeta, attachments });
  expect(await app.api(recordFiles, { type: 'company', id: 'co' })).toMatchObject({ files: [{ name: 'holidays.ics' }] });
});

test('a file that a colleague sent is told as theirs', async () => {
  const attMeta = [{ name: 'Quote.pdf', mime: 'application/pdf', size: 40, inline: false }];
  const mail = { companyId: 'Comp-3', status: 'sent', sentAt: '2026-03-02', from: 'Ben <ben@quill.example>', attMeta };
  await app.store.put('company', { id: 'Comp-3', companyName: 'Quay' });
  await app.store.put('email_send', { ...mail, id: 'theirs', syncedFromInstall: 'inst_b' });
  expect(await app.api(recordFiles, { type: 'company', id: 'Comp-3' })).toMatchObject({ files: [{ name: 'Quote.pdf', from: mail.from }] });
});
