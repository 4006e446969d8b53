import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { sentDiagnosis, stampedFor, traceMail } from '../../shared/diagnosis.ts';
import type { Email } from '../../shared/message.ts';
import { mailbox } from '../index.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp([mailbox]);
  await app.saveConfig({ gmailEmail: 'me@quill.example' });
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow', url: 'harlow.example' });
  await app.store.put('contact', { id: 'ann', email: 'ann@home.example', companyId: 'harlow' });
  await app.store.put('contact', { id: 'boss', email: 'boss@quill.example', companyId: 'harlow' });
  await app.store.put('email_rule', { id: 'rule', domain: 'sons.example', companyId: 'harlow' });
});
afterAll(() => app.close());

test.each<[Partial<Email>, object]>([
  [
    { companyId: 'stale', from: 'ann@home.example' },
    { companyId: 'stale', via: 'companyId stamp on row' },
  ],
  [
    { dir: 'out', to: 'boss@quill.example, ann@home.example' },
    { via: 'contact stamp', field: 'to', contactId: 'ann' },
  ],
  [{ from: 'x@sons.example' }, { via: 'learned rule', domain: 'sons.example' }],
  [{ from: 'x@mail.harlow.example' }, { via: 'company URL domain', domain: 'harlow.example' }],
  [
    { from: 'x@else.example', subject: 'About Harlow' },
    { companyId: 'harlow', via: 'name/subject match' },
  ],
  [
    { from: 'x@else.example', cc: 'y@harlow.example', contactId: 'ann' },
    { via: 'unmatched', filedUnder: 'harlow', contactCompanyId: 'harlow' },
  ],
])('the way of %o to its account', async (mail, trace) => {
  await app.store.put('email', { id: 'traced', ...mail });
  expect(await app.api(traceMail, { id: 'traced' })).toMatchObject(trace);
});

test('the Sent tab leaves each row out for its first reason; stamped rows are found by an address', async () => {
  const rows = [
    { status: 'sent', bcc: 'Ann@home.example', companyId: 'harlow', sentAt: '2026-01-02' },
    { status: 'generated' },
    { status: 'sent', accountEmail: 'me@gmail.com', inboxDone: true },
    { inboxFolder: 'f', inboxHidden: true },
    { inboxHidden: true, deletedAt: '2026-01-01', isBounce: true },
    { status: 'sent', syncedFromInstall: 'colleague' },
  ];
  for (const [at, row] of rows.entries()) await app.store.put('email_send', { id: `s${at}`, ...row });
  expect(await app.api(sentDiagnosis, { acct: 'me@quill.example' })).toMatchObject({
    byAccount: { '': 5, 'me@gmail.com': 1 },
    excluded: { account: 1, foldered: 1, hidden: 2, archived: 0, done: 0 },
    hiddenBreakdown: { deleted: 1, bounce: 0, other: 1 },
    samplesExcluded: [{ id: 's2' }, { reason: 'foldered' }, { hiddenCause: 'deleted' }, { hiddenCause: 'other' }],
    shown: 1,
    draftsFiltered: 1,
    sampleNotSent: [{ id: 's1', sendClass: 'unsent' }],
  });
  await app.store.remove('email', 'traced');
  expect(await app.api(stampedFor, { address: 'ANN@home.example' })).toMatchObject({
    rows: [{ table: 'email_send', id: 's0', company: 'Harlow' }],
    accounts: { harlow: { received: 0, sent: 1, lastAt: '2026-01-02' } },
  });
});
