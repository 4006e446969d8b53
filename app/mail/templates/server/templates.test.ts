import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { companyList } from '#book/companies/shared/company-list.ts';
import { features } from '#features.server.ts';
import { autoDrafts } from '#mail/composer/shared/routes.ts';
import { messageFiles } from '#mail/mailbox/server/door.ts';
import { imitatePrograms, type ProgramsStandIn } from '../../../../services/stand-ins/system-programs.ts';
import { scheduleEmail } from '#outreach/sequences/shared/enrolment.ts';
import { checkContacts, generateEmls, generateOneoff, openInOutlook, searchOutlook } from '../shared/message-files.ts';
import { followupTemplates, renderPreview, saveFollowup, sendStats } from '../shared/template.ts';

let app: TestApp;
let programs: ProgramsStandIn;
const found = [{ folder: 'inbox', subject: 'Prices', address: 'ann@harlow.example', sentAt: '2026-03-01T10:00:00Z', body: 'Hello' }];
const body = '<p>Hello {{FirstName}} of {{Company}} {{Unknown}}</p><img src="x" onerror="steal()">{{signature}}';

beforeEach(async () => {
  programs = imitatePrograms({ osascript: ({ args }) => (args.length === 1 ? JSON.stringify(found) : '') });
  app = await startTestApp([...features, programs.feature]);
  await app.saveConfig({ signature: 'Elin\nQuill', userEmail: 'elin@quill.example' });
  await app.store.put('company', { id: 'c1', companyName: 'Harlow & <Sons>' });
  await app.store.put('contact', { id: 'p1', firstName: 'Ann', lastName: 'Lee', email: 'ann@harlow.example', companyId: 'c1' });
  await app.store.put('followup', {
    id: 'f1',
    name: 'Hello',
    subject: 'For {{FirstName}}',
    body,
    eventId: 'e1',
    eventName: 'Fair',
    attachInvite: true,
  });
});
afterEach(() => app.close());

test('a save changes the fields that it sends; a deleted template leaves the steps that named it', async () => {
  expect(await app.api(saveFollowup, { name: '  ' })).toEqual({ ok: false, error: 'Name required' });
  expect(await app.api(saveFollowup, { id: 'gone', name: 'A' })).toMatchObject({ ok: false });
  expect(await app.api(saveFollowup, { id: 'f1', name: ' Hi ' })).toMatchObject({
    followup: { name: 'Hi', body, eventId: 'e1', attachInvite: true },
  });
  expect(await app.api(saveFollowup, { id: 'f1', eventId: '' })).toMatchObject({ followup: { eventId: '', eventName: '' } });

  await app.store.put('followup', { id: 'f2', name: 'Old', archived: true });
  await app.store.put('sequence', { id: 's1', steps: [{ followupId: 'f1' }, { followupId: 'f2' }] } as never);
  await app.request('/api/followup-template?id=f1', { method: 'DELETE' });
  expect(app.store.get('sequence', 's1')?.steps).toMatchObject([{ followupId: '' }, { followupId: 'f2' }]);
  expect(await app.api(followupTemplates, {})).toMatchObject({ followups: [] });
  expect(await app.api(followupTemplates, { includeArchived: '1' })).toMatchObject({ followups: [{ id: 'f2' }] });
  for (const name of ['Step 10', 'Step 9']) await app.api(saveFollowup, { name });
  expect(await app.api(followupTemplates, {})).toMatchObject({ followups: [{ name: 'Step 9' }, { name: 'Step 10' }] });
});

test('a preview fills from the records, then from what the page knows, and leaves the rest in sight', async () => {
  const request = {
    body: '<p>{{FirstName}}|{{Company}}|{{JobTitle}}|{{Industry}}</p>',
    subject: '{{company}}',
    fallbackVars: { FirstName: 'X', JobTitle: 'Buyer' },
  };
  expect(await app.api(renderPreview, { ...request, contactEmail: 'ANN@harlow.example' })).toEqual({
    ok: true,
    rendered: '<p>Ann|Harlow &amp; &lt;Sons&gt;|Buyer|{{Industry}}</p>',
    subject: 'Harlow & <Sons>',
  });
  const lighthouse = { url: 'brunvoll.example', mobile: { performance: 71 } };
  await app.store.put('partner', { id: 'Partner-1', name: 'Brunvoll', companyIndustry: 'Fishing', lighthouse } as never);
  await app.store.put('note', { id: 'n1', entityType: 'partner', entityId: 'Partner-1', kind: 'ai_summary', text: 'They fish.' });
  await app.store.put('contact', { id: 'ofPartner', firstName: 'Liv', email: 'liv@brunvoll.example', partnerId: 'Partner-1' });
  expect(await app.api(renderPreview, { ...request, contactEmail: 'liv@brunvoll.example' })).toMatchObject({
    rendered: '<p>Liv|Brunvoll|Buyer|Fishing</p>',
  });
  await app.store.put('lead', { id: 'l1', firstName: 'Kai', company: 'Vesper Ice', email: 'kai@vesper.example' });
  expect(await app.api(renderPreview, { ...request, contactEmail: 'kai@vesper.example' })).toMatchObject({ subject: 'Vesper Ice' });
  const ofAccount = { body: '{{ai_insights}} {{psi_mobile_performance}}', contactEmail: 'liv@brunvoll.example' };
  expect(await app.api(renderPreview, ofAccount)).toMatchObject({ rendered: 'They fish. 71' });
});

test('message files are written for everybody or for nobody', async () => {
  await app.store.put('contact', { id: 'p2', firstName: 'Bo', email: 'bo@harlow.example' });
  await app.store.put('contact', { id: 'p3', firstName: 'Bo', email: 'Bo@Harlow.example', status: 'REMOVE' });
  const both = { followupId: 'f1', contacts: [{ id: 'p1' }, { id: 'p2' }] };
  expect(await app.api(checkContacts, both)).toMatchObject({
    blocked: [{ email: 'bo@harlow.example', reason: 'opted out of email' }],
    warnings: [],
  });
  expect(await app.api(generateOneoff, both)).toMatchObject({ ok: false });
  expect(readdirSync(join(app.dataDir, 'out')).join()).not.toContain('.eml');

  // A guest who is no contact can have unsubscribed, too; and who left one place may be met at another.
  await app.store.put('lead', { id: 'guest', email: 'kai@vesper.example', unsubscribed: true } as never);
  await app.store.put('contact', { id: 'there', email: 'eva@home.example', status: 'inactive' });
  await app.store.put('contact', { id: 'here', email: 'eva@home.example' });
  const contacts = [{ email: 'kai@vesper.example' }, { id: 'here' }];
  expect(await app.api(checkContacts, { contacts })).toMatchObject({ blocked: [{ email: 'kai@vesper.example' }] });

  const ann = { followupId: 'f1', contacts: [{ id: 'p1' }, { email: 'Ann@harlow.example' }] };
  expect(await app.api(generateOneoff, ann)).toMatchObject({ generated: [{ file: 'Ann Lee - For Ann.eml', contactId: 'p1' }] });
  const file = readFileSync(join(app.dataDir, 'out/Ann Lee - For Ann.eml'), 'utf8').replaceAll('=\r\n', '');
  for (const part of ['X-Unsent: 1', 'To: ann@harlow.example', 'Hello Ann of Harlow &amp; &lt;Sons&gt; </p>', 'Elin<br'])
    expect(file).toContain(part);
  expect(file).not.toMatch(/steal|\{\{/);
  expect(await app.api(checkContacts, ann)).toMatchObject({ blocked: [], warnings: [{ email: 'ann@harlow.example' }] });
  expect(await app.api(autoDrafts, {})).toMatchObject({ drafts: [] });
});

test('a lead’s message file is filled from their record, and a follow-up can be planned', async () => {
  await app.store.put('lead', { id: 'l1', firstName: 'Kai', jobTitle: 'Buyer', email: 'kai@vesper.example' });
  const mail = { contacts: [{ id: 'l1', email: 'kai@vesper.example' }], subject: 'For {{FirstName}}, {{JobTitle}}', htmlBody: '<p>Hi</p>' };
  expect(await app.api(generateOneoff, mail)).toMatchObject({ generated: [{ file: 'Kai - For Kai, Buyer.eml', contactId: 'l1' }] });
  expect(await app.api(scheduleEmail, { contactId: 'l1', dueAt: '2999-01-01T00:00:00Z', inlineBody: 'Hello' })).toEqual({ ok: true });
});

test('what is attached to a template file, and the logo in it, go to everybody', async () => {
  const file = { name: 'Prices.pdf', mime: 'application/pdf', data: 'JVBERi0xLjQK' };
  const logo = { name: 'logo.png', mime: 'image/png', data: 'iVBORw0KGgo=', cid: 'logo@quill', inline: true };
  const html = '<p>Hello {{FirstName}}</p><img src="cid:logo@quill">';
  const template = { from: '', to: [], subject: 'Prices', html, attachments: [file, logo] };
  mkdirSync(join(app.dataDir, 'Emails'), { recursive: true });
  writeFileSync(join(app.dataDir, 'Emails/prices.eml'), await app.use(messageFiles).write(template));
  const answer = await app.api(generateEmls, { contacts: [{ id: 'p1' }], templateRel: 'prices.eml' });
  const [written] = 'generated' in answer ? answer.generated : [];
  const { files } = app.use(messageFiles).read(readFileSync(join(app.dataDir, 'out', written!.file)));
  expect(files.map(({ name, data, cid }) => [name, data, cid])).toEqual(
    expect.arrayContaining([
      [file.name, file.data, undefined],
      [logo.name, logo.data, logo.cid],
    ]),
  );
  expect(await app.api(generateEmls, { contacts: [{ id: 'p1' }], templateRel: 'gone.eml' })).toMatchObject({ ok: false });
});

test('a template’s figures count what went out, what people opened and what they answered', async () => {
  const sentAt = '2026-03-01T10:00:00Z';
  const opens = { a: '2026-03-01T12:00:00Z', b: '2026-03-01T10:00:02Z' };
  for (const [id, lastOpenAt] of Object.entries(opens)) {
    await app.store.put('email_send', { id, status: 'sent', followupId: 'f1', sentAt, trackId: id, messageId: `<${id}@quill.example>` });
    await app.store.put('email_track' as never, { id, toKey: `${id}@harlow.example`, sentAt, openCount: 1, lastOpenAt } as never);
  }
  await app.store.put('email_send', { id: 'c', status: 'pending', followupId: 'f1' });
  await app.store.put('email', {
    id: 'r',
    dir: 'in',
    addr: 'a@harlow.example',
    date: '2026-03-02T09:00:00Z',
    inReplyTo: '<a@quill.example>',
  });
  expect(await app.api(sendStats, {})).toMatchObject({
    templates: { f1: { sent: 2, opened: 1, clicked: 0, replied: 1, lastSentAt: sentAt } },
  });

  // Of a mail that was not tracked only an answer tells, and an absence note is none.
  const subjects = ['Re: Hello', 'Automatic reply: Hello'];
  for (const [at, subject] of subjects.entries()) {
    await app.store.put('email_send', { id: `u${at}`, status: 'sent', followupId: 'f2', sentAt, messageId: `<u${at}@quill.example>` });
    const mail = { addr: `u${at}@harlow.example`, date: '2026-03-02T09:00:00Z', inReplyTo: `<u${at}@quill.example>` };
    await app.store.put('email', { id: `ru${at}`, dir: 'in', subject, ...mail });
  }
  expect(await app.api(sendStats, {})).toMatchObject({ templates: { f2: { sent: 2, replied: 1 } } });
});

test('Outlook is given an address as an argument, and a subject without what could end its string', async () => {
  const subject = '"); Application("Finder").quit(); ("';
  expect(await app.api(searchOutlook, { domain: 'Harlow.example' })).toEqual({ ok: true, emails: found });
  expect(await app.api(openInOutlook, { folder: 'Sent Items', address: 'ann@harlow.example', subject })).toMatchObject({ ok: false });
  // An empty subject would open any mail.
  expect(await app.api(openInOutlook, { folder: 'inbox', subject: ' ' })).toMatchObject({ error: expect.stringContaining('no subject') });
  expect(programs.calls.map(({ args }) => args)).toEqual([['@harlow.example'], []]);
  expect(programs.calls.map(({ script }) => script).join()).not.toMatch(/"Finder|harlow/);
});

test('the preview’s companies are the first by name', async () => {
  for (const companyName of ['zeta', 'Älv', 'beta']) await app.store.put('company', { id: companyName, companyName });
  expect(await app.api(companyList, { first: 2 })).toMatchObject({ companies: [{ name: 'Älv' }, { name: 'beta' }] });
});
