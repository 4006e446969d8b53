import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Config } from '#core/shared/config.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { startGoogle, type Google } from '../../../../../services/stand-ins/google.ts';
import { startMicrosoft, type Microsoft } from '../../../../../services/stand-ins/microsoft.ts';
import { sendEmail, sendReady } from '../../shared/sending.ts';
import { syncRoute } from '../../shared/sync.ts';
import { allMail, sending } from '../door.ts';
import { mailbox } from '../index.ts';
import { readMessageFile } from '../mime/message-file.ts';

let app: TestApp;
let google: Google;
let microsoft: Microsoft;
beforeEach(async () => {
  [app, google, microsoft] = await Promise.all([startTestApp([mailbox]), startGoogle('me@quill.example'), startMicrosoft()]);
  await app.saveConfig({ ...google.settings, ...microsoft.settings });
});
afterEach(async () => {
  vi.restoreAllMocks();
  await Promise.all([app.close(), google.close(), microsoft.close()]);
});

const signIn = { refreshToken: 'refresh', accessToken: 'access', expiresAt: Date.now() + 3_600_000 };
const letter = { purpose: 'personal' as const, to: 'Ann Lee <ann@harlow.example>', subject: 'Grüße', text: 'Hello' };

test('Outlook sends a mail with its files, and its copy in the mailbox is no second one', async () => {
  await app.saveConfig({ outlookOAuth: { ...signIn, account: 'me@quill.example' } });
  const files = [{ name: 'plan.pdf', data: 'AA==' }, { name: 'empty.txt' }];
  expect(await app.api(sendEmail, { ...letter, html: '<img src="data:image/png;base64,AAAA">', attachments: files })).toMatchObject({
    ok: true,
    via: 'graph',
  });
  expect(await app.api(sendEmail, { ...letter, subject: '' })).toMatchObject({ ok: true });
  const toRecipients = [{ emailAddress: { address: 'ann@harlow.example' } }];
  const type = '#microsoft.graph.fileAttachment';
  expect(microsoft.sent).toEqual([
    {
      subject: 'Grüße',
      body: { contentType: 'HTML', content: expect.stringMatching(/<img src="cid:zvimg1\.\w+@zovira">/) },
      toRecipients,
      attachments: [
        { '@odata.type': type, name: 'plan.pdf', contentType: 'application/octet-stream', contentBytes: 'AA==' },
        {
          '@odata.type': type,
          name: 'inline-1.png',
          contentType: 'image/png',
          contentBytes: 'AAAA',
          contentId: expect.stringMatching(/^zvimg1/),
          isInline: true,
        },
      ],
    },
    { subject: '(no subject)', body: { contentType: 'Text', content: 'Hello' }, toRecipients },
  ]);

  const receivedDateTime = new Date().toISOString();
  microsoft.put({
    id: 'copy',
    folder: 'sentitems',
    receivedDateTime,
    source: 'Message-ID: <named@outlook>\r\nTo: Ann@Harlow.example\r\nSubject: =?utf-8?q?Gr=C3=BC=C3=9Fe?=\r\n\r\nHello',
  });
  await app.api(syncRoute, {});
  const rows = await app.use(allMail)._allMailRows();
  expect(rows.filter(({ subject }) => subject === 'Grüße')).toMatchObject([
    { status: 'sent', messageId: '<named@outlook>', graphId: 'copy' },
  ]);
});

test('nor is the copy of one with blind copies alone, or without a subject', async () => {
  await app.saveConfig({ outlookOAuth: { ...signIn, account: 'me@quill.example' } });
  await app.api(sendEmail, { ...letter, to: '', bcc: 'ann@harlow.example, bo@harlow.example', subject: 'News' });
  await app.api(sendEmail, { ...letter, subject: '' });
  const copy = (id: string, head: string): void =>
    microsoft.put({
      id,
      folder: 'sentitems',
      receivedDateTime: new Date().toISOString(),
      source: `Message-ID: <${id}@x>\r\n${head}\r\n\r\nHello`,
    });
  copy('blind', 'Subject: News');
  copy('bare', 'To: ann@harlow.example\r\nSubject: (no subject)');
  await app.api(syncRoute, {});
  expect((await app.use(allMail)._allMailRows()).map(({ messageId }) => messageId).sort()).toEqual(['<bare@x>', '<blind@x>']);
});

test('whether and how mail would leave is told without sending any', async () => {
  expect(await app.api(sendEmail, { purpose: 'personal', dryRun: true })).toEqual({ ok: true, dryRun: true });
  expect(await app.api(sendReady, {})).toEqual({ ready: false, from: '' });
  await app.saveConfig({ outlookOAuth: { ...signIn, account: 'Me@quill.example' } });
  expect(await app.api(sendEmail, { ...letter, dryRun: true })).toEqual({ ok: true, dryRun: true, method: 'graph' });
  expect(await app.api(sendReady, {})).toEqual({ ready: true, from: 'me@quill.example' });
  expect(microsoft.sent).toEqual([]);
});

test('Outlook says itself what it refuses', async () => {
  const { _graphTeamsMeeting } = app.use(sending);
  expect(await _graphTeamsMeeting({})).toEqual({ ok: false, error: 'Outlook is not connected' });
  expect(await app.api(sendEmail, { ...letter, method: 'outlook' })).toEqual({ ok: false, error: 'Outlook is not connected' });
  await app.saveConfig({ outlookOAuth: { ...signIn, account: 'me@quill.example' } });
  expect(await _graphTeamsMeeting({ subject: 'Demo' })).toEqual({ ok: true, joinUrl: 'https://teams.example/join', meetingId: 'meeting' });

  microsoft.refusal = { status: 403, json: { error: { code: 'Forbidden', message: 'No' } } };
  expect(await _graphTeamsMeeting({})).toEqual({ ok: false, error: expect.stringMatching(/^Teams access not granted yet/) });
  microsoft.refusal = { status: 400, json: { error: { message: 'Bad time' } } };
  expect(await _graphTeamsMeeting({})).toEqual({ ok: false, error: 'Bad time' });
  microsoft.refusal = { status: 503 };
  expect(await app.api(sendEmail, letter)).toEqual({ ok: false, error: 'Graph send HTTP 503' });
  expect(app.store.getAll('email_send')).toEqual([]);
});

test('Gmail keeps a reply in its conversation, where the mailbox has it', async () => {
  await app.saveConfig({ googleOAuth: { ...signIn, email: 'me@quill.example', mail: true } });
  const answered = { messageId: '<question@x>', gmailThreadId: 'thread' };
  await app.store.put('email', { id: 'e0', ...answered, gmailThreadId: 'elsewhere', accountEmail: 'other@quill.example' });
  await app.store.put('email', { id: 'e1', ...answered, accountEmail: 'me@quill.example' });
  const reply = { ...letter, bcc: 'boss@quill.example', inReplyTo: 'question@x' };
  // Gmail no longer knows the conversation: the reply goes out on its headers.
  expect(await app.api(sendEmail, reply)).toEqual({ ok: true, via: 'gmailapi' });
  google.put({ id: 'm1', threadId: 'thread', labelIds: ['INBOX'], payload: {} });
  expect(await app.api(sendEmail, reply)).toEqual({ ok: true, via: 'gmailapi' });
  expect(google.sent).toMatchObject([{ source: expect.stringMatching(/^Bcc: boss@quill\.example\r$/m) }, { threadId: 'thread' }]);
  expect(google.sent[0]).not.toHaveProperty('threadId');
});

test('whose Google sign-in has ended is told so as they send', async () => {
  await app.saveConfig({ googleOAuth: { refreshToken: 'ended', clientId: 'a', clientSecret: 'b', email: 'me@quill.example', mail: true } });
  google.refusal = 'invalid_grant';
  expect(await app.api(sendEmail, letter)).toMatchObject({ ok: false, error: expect.stringContaining('Connect it again in the settings') });
});

const signInPage = new Response('<!DOCTYPE html><title>Hotel</title>', { headers: { 'content-type': 'text/html' } });
test.each([
  ['shows its sign-in page in the place of Gmail', async () => signInPage],
  [
    'answers with a certificate of its own',
    () => Promise.reject(new TypeError('fetch failed', { cause: { code: 'DEPTH_ZERO_SELF_SIGNED_CERT' } })),
  ],
])('nothing has left where the network %s', async (_, answer) => {
  await app.saveConfig({ googleOAuth: { ...signIn, email: 'me@quill.example', mail: true } });
  vi.spyOn(globalThis, 'fetch').mockImplementation(answer);
  const sent = await app.use(sending)._sendEmailDirect(app.loadConfig(), { ...letter, to: [letter.to] });
  expect(sent).toMatchObject({ ok: false, outcome: 'later' });
});

test('Gmail takes as much as a mail may carry', async () => {
  await app.saveConfig({ googleOAuth: { ...signIn, email: 'me@quill.example', mail: true } });
  await app.store.put('email', { id: 'e1', messageId: '<question@x>', gmailThreadId: 'thread' });
  google.put({ id: 'm1', threadId: 'thread', labelIds: ['INBOX'], payload: {} });
  const plan = Buffer.alloc(4_900_000, 'plan').toString('base64');
  const attachments = ['a.pdf', 'b.pdf'].map((name) => ({ name, mime: 'application/pdf', data: plan }));
  expect(await app.api(sendEmail, { ...letter, attachments, inReplyTo: 'question@x' })).toEqual({ ok: true, via: 'gmailapi' });
  const [{ source, threadId }] = google.sent as [Google['sent'][0]];
  expect([threadId, readMessageFile(Buffer.from(source)).files.map(({ name, data }) => [name, data === plan])]).toEqual([
    'thread',
    [
      ['a.pdf', true],
      ['b.pdf', true],
    ],
  ]);
});

test.each<[string, Config, string, string]>([
  ['from the mailbox that it answers', {}, 'me@quill.example', 'me@quill.example'],
  ['also from a private one', {}, 'elin@gmail.com', 'elin@gmail.com'],
  ['from Outlook, where all mail is to', { sendMethod: 'outlook' }, 'elin@gmail.com', 'me@quill.example'],
  ['from the usual one, where the other was removed', {}, 'gone@quill.example', 'elin@gmail.com'],
])('an answer leaves %s, and says so', async (_, more, cameTo, leaves) => {
  const googleOAuth = { ...signIn, email: 'elin@gmail.com', mail: true };
  await app.saveConfig({ googleOAuth, outlookOAuth: { ...signIn, account: 'me@quill.example' }, ...more });
  await app.store.put('email', { id: 'e1', messageId: '<question@x>', accountEmail: cameTo });
  expect(await app.api(sendEmail, { ...letter, inReplyTo: '<question@x>' })).toMatchObject({ ok: true });
  const [row] = app.store.getAll('email_send');
  expect([row?.accountEmail, row?.from, google.sent.length, microsoft.sent.length]).toEqual([
    leaves,
    leaves,
    ...(leaves === 'elin@gmail.com' ? [1, 0] : [0, 1]),
  ]);
});
