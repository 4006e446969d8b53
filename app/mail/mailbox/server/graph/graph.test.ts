import { afterEach, beforeEach, expect, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { startMicrosoft, type Microsoft } from '../../../../../services/stand-ins/microsoft.ts';
import { sendEmail } from '../../shared/sending.ts';
import { syncRoute } from '../../shared/sync.ts';
import { tokens, writeBack } from '../door.ts';
import { mailbox } from '../index.ts';

let app: TestApp;
let microsoft: Microsoft;
beforeEach(async () => {
  const signIns = {
    _graphToken: async () => 'graph-access',
    _googleToken: async () => '',
    gmailToken: async () => '',
    _gmApiMailReady: () => false,
  };
  [app, microsoft] = await Promise.all([startTestApp([mailbox, { services: [provide(tokens, () => signIns)] }]), startMicrosoft()]);
  await app.saveConfig({
    ...microsoft.settings,
    inboxSyncDepth: 120,
    outlookOAuth: { refreshToken: 'refresh', account: 'Me@Quill.example' },
  });
});
afterEach(async () => {
  await app.close();
  await microsoft.close();
});

const letter = (name: string): { id: string; source: string } => ({
  id: name,
  source: `Message-ID: <${name}@x>\r\nFrom: ann@harlow.example\r\nSubject: ${name}\r\n\r\nHello`,
});

test('a connected Outlook is read page by page, then only for what changed', async () => {
  for (let count = 0; count < 130; count += 1) microsoft.put(letter(`mail ${count}`));
  microsoft.put({ ...letter('sent'), folder: 'sentitems' });
  expect(await app.api(syncRoute, {})).toMatchObject({ ok: true, added: 121, inbox: { count: 120 }, sent: { count: 1 } });
  expect(new Set(microsoft.received.map(({ token }) => token))).toEqual(new Set(['graph-access']));

  microsoft.received.length = 0;
  expect(await app.api(syncRoute, {})).toMatchObject({ added: 0 });
  expect(microsoft.received).toHaveLength(3);
  const last = microsoft.messages.get('mail 129')!;
  microsoft.put({ ...last, isRead: true, lastModifiedDateTime: '2026-01-02T00:00:00Z' });
  await app.api(syncRoute, {});
  expect(app.store.getAll('email').find(({ graphId }) => graphId === 'mail 129')).toMatchObject({
    accountEmail: 'me@quill.example',
    inboxUnread: false,
  });
});

test('what is deleted in Outlook or moved out of its inbox is archived here, and is back once it is put back', async () => {
  for (const name of ['deleted', 'moved', 'left']) microsoft.put(letter(name));
  await app.api(syncRoute, {});
  microsoft.messages.delete('deleted');
  microsoft.messages.delete('moved');
  microsoft.put({ ...letter('moved'), id: "moved'", folder: 'clients' });
  microsoft.put(letter('new'));
  await app.api(syncRoute, {});
  const archived = (): (string | undefined)[] =>
    app.store.getAll('email').flatMap(({ subject, inboxArchived }) => (inboxArchived ? [subject] : []));
  expect(archived().sort()).toEqual(['deleted', 'moved']);
  microsoft.messages.delete("moved'");
  microsoft.put({ ...letter('moved'), id: "moved''" });
  await app.api(syncRoute, {});
  expect(archived()).toEqual(['deleted']);
});

test('what a stranger wrote is read once everybody’s mail is taken', async () => {
  await app.saveConfig({ inboxContactsOnly: true });
  microsoft.put(letter('one'));
  expect(await app.api(syncRoute, {})).toMatchObject({ skipped: 1 });
  await app.saveConfig({ inboxContactsOnly: false });
  for (const added of [1, 0]) expect(await app.api(syncRoute, {})).toMatchObject({ added });
});

test('it is read beside all that came since, however much that is', async () => {
  await app.saveConfig({ inboxContactsOnly: true, inboxSyncDepth: 25 });
  microsoft.put(letter('one'));
  await app.api(syncRoute, {});
  await app.saveConfig({ inboxContactsOnly: false });
  for (let count = 0; count < 30; count += 1) microsoft.put(letter(`later ${count}`));
  expect(await app.api(syncRoute, {})).toMatchObject({ added: 31 });
});

test('a message that Outlook can’t give out does not hold up the others for long', async () => {
  microsoft.put(letter('one'));
  microsoft.put({ id: 'broken', source: '' });
  for (const ok of [false, false, true]) expect(await app.api(syncRoute, {})).toMatchObject({ ok });
  expect(app.store.getAll('email').map(({ subject }) => subject)).toEqual(['one']);
});

test('a move gives a message a new id, by which the next action finds it', async () => {
  microsoft.put(letter('one'));
  await app.api(syncRoute, {});
  const [one] = app.store.getAll('email');
  app.use(writeBack).queue(one!, 'archive');
  app.use(writeBack).queue(one!, 'flag');
  await expect
    .poll(() => [...microsoft.messages.values()])
    .toMatchObject([{ id: "one'", folder: 'archive', flag: { flagStatus: 'flagged' } }]);
  expect(app.store.get('email', one!.id)?.graphId).toBe("one'");
});

test('a message that another program has moved is found again', async () => {
  microsoft.put(letter('one'));
  await app.api(syncRoute, {});
  const [one] = app.store.getAll('email');
  const message = microsoft.messages.get('one')!;
  microsoft.messages.clear();
  microsoft.put({ ...message, id: 'elsewhere', folder: 'clients' });
  app.use(writeBack).queue(one!, 'delete');
  await expect.poll(() => [...microsoft.messages.values()]).toMatchObject([{ id: "elsewhere'", folder: 'deleteditems' }]);
});

test('an answer keeps to its conversation, and its blind copies arrive', async () => {
  const answered = { to: 'ann@harlow.example', bcc: 'bo@quill.example', subject: 'Re: Ice', html: '<p>Yes</p>', inReplyTo: '<ice@x>' };
  expect(await app.api(sendEmail, { purpose: 'personal', ...answered })).toMatchObject({ ok: true, via: 'graph' });
  const [{ source }] = microsoft.sent as [{ source: string }];
  expect(source).toMatch(/^In-Reply-To: <ice@x>\r$/m);
  expect(source).toMatch(/^Bcc: bo@quill\.example\r$/m);
});

test('files that one request can’t hold go along, and a mail whose files are refused leaves no draft behind', async () => {
  const [plans, list] = [Buffer.alloc(4_800_000, 'plans'), Buffer.alloc(900_000, 'list')];
  const attachments = Object.entries({ 'plans.pdf': plans, 'list.csv': list }).map(([name, bytes]) => ({
    name,
    mime: '',
    size: bytes.length,
    data: bytes.toString('base64'),
  }));
  const letter = { purpose: 'personal' as const, to: 'ann@harlow.example', subject: 'The plans', html: '<p>Here</p>', attachments };
  expect(await app.api(sendEmail, letter)).toMatchObject({ ok: true, via: 'graph' });
  const [{ subject, files }] = microsoft.sent as [{ subject: string; files: { name: string; bytes: Buffer }[] }];
  expect(subject).toBe('The plans');
  expect(files.map(({ name, bytes }) => [name, bytes.equals(name === 'plans.pdf' ? plans : list)])).toEqual([
    ['plans.pdf', true],
    ['list.csv', true],
  ]);

  expect(await app.api(sendEmail, { ...letter, inReplyTo: '<ice@x>' })).toMatchObject({ ok: true });
  expect(microsoft.sent).toMatchObject([{}, { source: expect.stringContaining('In-Reply-To: <ice@x>'), files: [{}, {}] }]);

  microsoft.refusal = { status: 400 };
  expect(await app.api(sendEmail, letter)).toMatchObject({ ok: false, error: expect.stringContaining('plans.pdf') });
  expect([...microsoft.messages.values()].filter(({ folder }) => folder === 'drafts')).toEqual([]);
});
