import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { freePort } from '#desktop/free-port.ts';
import { startGoogle, type Google } from '../../../../../services/stand-ins/google.ts';
import { gmailAuthUrl } from '../../shared/sign-ins.ts';
import { sendEmail } from '../../shared/sending.ts';
import { syncRoute } from '../../shared/sync.ts';
import { allMail, googleCalendar, tokens, writeBack } from '../door.ts';
import { mailbox } from '../index.ts';
import { gmailRefusal } from './api.ts';

let app: TestApp;
let google: Google;
beforeEach(async () => {
  [app, google] = await Promise.all([startTestApp([mailbox]), startGoogle()]);
  await app.saveConfig({
    ...google.settings,
    gmail: { clientId: 'client', clientSecret: 'secret', redirectUri: 'http://localhost/api/gmail/callback' },
  });
});
afterEach(async () => {
  await app.close();
  await google.close();
});

const base64url = (text: string): string => Buffer.from(text).toString('base64url');
const header = (name: string, value: string): object => ({ name, value });
const letter = (id: string, labelIds: string[], payload: object = {}): Parameters<Google['put']>[0] => ({
  id,
  threadId: 'thread',
  labelIds,
  internalDate: '1760000000000',
  payload: {
    mimeType: 'text/plain',
    headers: [
      header('Message-Id', `<${id}@harlow.example>`),
      header('From', '"Ann Lee" <Ann@Harlow.example>'),
      header('Date', 'no date'),
      header('Subject', id),
    ],
    body: { data: base64url('Hello') },
    ...payload,
  },
});
const comeBack = (query: object): Promise<Response> =>
  fetch(`http://127.0.0.1:${app.port}/api/gmail/callback?${new URLSearchParams({ ...query })}`);

async function signIn(): Promise<void> {
  const answer = await app.api(gmailAuthUrl, {});
  if (!answer.ok) throw new Error(answer.error);
  const asked = new URL(answer.url).searchParams;
  expect(Object.fromEntries(asked)).toMatchObject({
    client_id: 'client',
    response_type: 'code',
    access_type: 'offline',
    prompt: 'consent',
  });
  expect((await comeBack({ code: 'code', state: asked.get('state') })).status).toBe(200);
}

test('a mailbox is connected only by the sign-in that the app began, and is then read', async () => {
  expect((await comeBack({ code: 'code', state: 'made up' })).status).toBe(403);
  expect(app.loadConfig().gmail?.refreshToken).toBeUndefined();
  await signIn();
  expect(app.loadConfig().gmail).toMatchObject({ refreshToken: 'google-refresh', accessToken: 'google-access' });

  const headers = [header('Message-ID', '<picture@harlow.example>'), header('From', 'ann@harlow.example'), header('Subject', 'picture')];
  const picture = { mimeType: 'image/png', headers: [header('Content-ID', '<logo>')], body: { attachmentId: 'a1', size: 4 } };
  const html = { mimeType: 'text/html', body: { data: base64url('<b>Grüße</b> <img src="cid:logo">') } };
  google.files.set('a1', Buffer.from([0xfb, 0xff, 0xfe, 0]));
  google.put(letter('draft', ['DRAFT']));
  google.put(letter('sent', ['SENT']));
  google.put(letter('picture', ['INBOX', 'UNREAD'], { mimeType: 'multipart/related', headers, body: {}, parts: [html, picture] }));
  google.put(letter('one', ['INBOX']));
  expect(await app.api(syncRoute, {})).toMatchObject({ ok: true, added: 3, inbox: { count: 2 }, sent: { count: 1 } });

  const mails = Object.fromEntries(app.store.getAll('email').map((each) => [each.subject, each]));
  expect(mails['one']).toMatchObject({
    accountEmail: 'me@gmail.com',
    gmailId: 'one',
    gmailThreadId: 'thread',
    addr: 'ann@harlow.example',
    fromName: 'Ann Lee',
    body: 'Hello',
    date: '2025-10-09T08:53:20.000Z',
  });
  expect(mails['picture']).toMatchObject({
    body: 'Grüße',
    inboxUnread: true,
    attachments: [{ cid: 'logo', inline: true, b64: '+//+AA==' }],
  });

  google.received.length = 0;
  expect(await app.api(syncRoute, {})).toMatchObject({ added: 0 });
  expect(google.received).toHaveLength(1);
  // When Gmail no longer tells what has changed, only what is not on file is read.
  app.store.rawExec('DELETE FROM _mail_places');
  google.received.length = 0;
  expect(await app.api(syncRoute, {})).toMatchObject({ added: 0 });
  expect(google.received.map(({ path }) => path)).toEqual(['/gmail/users/me/profile', ...Array(2).fill('/gmail/users/me/messages')]);
  google.put(letter('picture', ['INBOX', 'STARRED']));
  google.put(letter('two', ['INBOX']));
  expect(await app.api(syncRoute, {})).toMatchObject({ added: 1 });
  expect(app.store.get('email', mails['picture']!.id)).toMatchObject({ inboxUnread: false, flagColor: expect.stringMatching(/./) });
  for (const labels of [['STARRED'], ['INBOX', 'STARRED']]) {
    google.put(letter('picture', labels));
    await app.api(syncRoute, {});
    expect(Boolean(app.store.get('email', mails['picture']!.id)?.inboxArchived)).toBe(!labels.includes('INBOX'));
  }
  await app.store.patch('email', mails['picture']!.id, { inboxFolder: 'fld_own' });
  google.put(letter('picture', ['STARRED']));
  await app.api(syncRoute, {});
  expect(app.store.get('email', mails['picture']!.id)?.inboxArchived).toBeFalsy();
  // Taken for spam at first, and put into the inbox by the user.
  google.put(letter('quote', ['SPAM', 'UNREAD']));
  expect(await app.api(syncRoute, {})).toMatchObject({ added: 0 });
  google.put(letter('quote', ['INBOX', 'UNREAD']));
  expect(await app.api(syncRoute, {})).toMatchObject({ added: 1 });
});

test('a letter that is so long that Gmail keeps it like a file is read as one', async () => {
  await signIn();
  const text = `Hello ${'and so on '.repeat(20_000)}`;
  google.files.set('long', Buffer.from(text));
  google.put(letter('long', ['INBOX'], { mimeType: 'text/plain', body: { attachmentId: 'long', size: text.length } }));
  await app.api(syncRoute, {});
  expect(app.store.getAll('email')).toMatchObject([{ body: expect.stringMatching(/^Hello and so on/) }]);
});

test('who was away for longer than Gmail remembers gets all that came meanwhile', async () => {
  await app.saveConfig({ inboxSyncDepth: 25 });
  await signIn();
  google.put(letter('before', ['INBOX']));
  await app.api(syncRoute, {});
  for (let count = 0; count < 60; count += 1) google.put(letter(`away ${count}`, ['INBOX']));
  google.forgotten = 60;
  expect(await app.api(syncRoute, {})).toMatchObject({ ok: true, added: 60 });
});

test('an old mail that was never read in stays out when it is opened at Gmail', async () => {
  await app.saveConfig({ inboxSyncDepth: 25 });
  for (let count = 0; count < 26; count += 1) google.put(letter(`old ${count}`, ['INBOX', 'UNREAD']));
  await signIn();
  expect(await app.api(syncRoute, {})).toMatchObject({ added: 25 });
  google.put(letter('old 0', ['INBOX']));
  expect(await app.api(syncRoute, {})).toMatchObject({ added: 0 });
});

test('what is done here is done in the mailbox, with a token that lasts', async () => {
  await signIn();
  google.put(letter('one', ['INBOX', 'UNREAD']));
  google.put(letter('two', ['INBOX']));
  await app.api(syncRoute, {});
  await app.saveConfig(({ gmail }) => ({ gmail: { ...gmail, tokenExpiry: new Date(Date.now() + 60_000).toISOString() } }));
  const byId = new Map(app.store.getAll('email').map((each) => [each.gmailId, each]));
  const act = app.use(writeBack).queue;
  act(byId.get('one')!, 'read');
  act(byId.get('one')!, 'archive');
  act(byId.get('two')!, 'delete');
  await expect.poll(() => [google.labels('one'), google.labels('two')]).toEqual([[], ['TRASH']]);
  act(byId.get('two')!, 'undelete');
  await expect.poll(() => google.labels('two')).toEqual(['INBOX']);
  expect(Date.parse(app.loadConfig().gmail!.tokenExpiry!)).toBeGreaterThan(Date.now() + 3_000_000);
});

test('a mail that Google gives a name of its own counts once, and by that name its answer is known', async () => {
  const signIn = { refreshToken: 'refresh', accessToken: 'access', expiresAt: Date.now() + 3_600_000, email: 'me@gmail.com', mail: true };
  await app.saveConfig({ googleOAuth: signIn });
  expect(await app.api(sendEmail, { purpose: 'personal', to: 'ann@harlow.example', subject: 'Offer', text: 'Hello' })).toMatchObject({
    via: 'gmailapi',
  });
  const headers = { 'Message-ID': '<CA@mail.gmail.com>', From: 'me@gmail.com', To: 'ann@harlow.example', Subject: 'Offer' };
  const payload = { headers: Object.entries(headers).map(([name, value]) => header(name, value)) };
  google.put({ ...letter('copy', ['SENT'], payload), internalDate: String(Date.now()) });
  await app.api(syncRoute, {});
  expect(app.store.getAll('email_send')).toMatchObject([{ messageId: '<CA@mail.gmail.com>', gmailId: 'copy' }]);
  expect(await app.use(allMail)._allMailRows()).toHaveLength(1);
});

test('without a connection a mail stays here, and the user reads why', async () => {
  const signIn = { refreshToken: 'refresh', accessToken: 'access', expiresAt: Date.now() + 3_600_000, email: 'me@gmail.com', mail: true };
  await app.saveConfig({ googleOAuth: signIn, gmailUrl: `http://127.0.0.1:${await freePort()}` });
  const answer = await app.api(sendEmail, { purpose: 'personal', to: 'ann@harlow.example', subject: 'Offer', text: 'Hello' });
  expect(answer).toMatchObject({ ok: false, error: 'Gmail could not be reached' });
});

test('a connection that Google has ended is left alone until the next sign-in', async () => {
  await signIn();
  await app.saveConfig(({ gmail }) => ({ gmail: { ...gmail, tokenExpiry: '' } }));
  google.refusal = 'User-rate limit exceeded (403)';
  expect(await app.api(syncRoute, {})).toMatchObject({ ok: false });
  google.refusal = 'invalid_grant';
  const told = { ok: false, error: 'Google no longer lets the app read this mailbox. Connect it again in the settings.' };
  expect(await app.api(syncRoute, {})).toMatchObject(told);
  google.received.length = 0;
  expect(await app.api(syncRoute, {})).toMatchObject(told);
  expect(google.received).toHaveLength(0);
  expect(app.lines).toContain('[gmail] auth error — stopping poller. Disconnect and reconnect in Settings.');
});

test('a switched-off API is said in a sentence, and the mailbox is read once it is on', async () => {
  await signIn();
  google.put(letter('one', ['INBOX']));
  google.isOff = true;
  expect(await app.api(syncRoute, {})).toMatchObject({ ok: false, error: expect.stringMatching(/^The Gmail API is not switched on/) });
  google.isOff = false;
  expect(await app.api(syncRoute, {})).toMatchObject({ ok: true, added: 1 });
  expect([401, 403].map((status) => gmailRefusal(status, {}))).toEqual(Array(2).fill(expect.stringMatching(/Connect it again/)));
  expect(gmailRefusal(403, { error: { message: 'Quota exceeded' } })).toBe('Quota exceeded');
});

test('a refresh that was under way leaves alone the mailbox that the user connected meanwhile', async () => {
  const connect = (signIn: object): Promise<unknown> => app.saveConfig(({ gmail }) => ({ gmail: { ...gmail, ...signIn } }));
  await connect({ refreshToken: 'first' });
  const token = app.use(tokens).gmailToken();
  const second = { refreshToken: 'second', accessToken: 'of second' };
  await connect(second);
  await token;
  expect(app.loadConfig().gmail).toMatchObject(second);
});

test('the calendar tells busy times and events', async () => {
  const { freeBusy, listEvents } = app.use(googleCalendar);
  google.busy = [{ start: 'a', end: 'b', other: 1 }];
  google.events = [
    { start: { date: '2026-12-24' }, end: { date: '2026-12-25' }, transparency: 'transparent', summary: 'x'.repeat(200) },
    { status: 'cancelled' },
    { start: { dateTime: '2026-12-24T10:00:00Z' } },
  ];
  expect(await freeBusy('token', 'from', 'to')).toEqual([{ start: 'a', end: 'b' }]);
  expect(await freeBusy('', 'from', 'to')).toEqual([]);
  google.isThrottled = true;
  await expect(freeBusy('token', 'from', 'to')).rejects.toThrow('Rate Limit Exceeded (403)');
  google.isThrottled = false;
  expect(await listEvents('token', 'from', 'to')).toEqual([
    { start: '2026-12-24T00:00:00', end: '2026-12-25T00:00:00', summary: 'x'.repeat(120), allDay: true, free: true },
    { start: '2026-12-24T10:00:00Z', end: '', summary: '(busy)', allDay: false, free: false },
  ]);
  await expect(listEvents('', 'from', 'to')).rejects.toThrow('Invalid authentication credentials (401)');
});
