import { once } from 'node:events';
import { type AddressInfo, connect, createServer } from 'node:net';
import { setTimeout } from 'node:timers/promises';
import { createServer as createTlsServer } from 'node:tls';
import type { ImapFlow } from 'imapflow';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { syncRoute, type SyncAnswer } from '../../shared/sync.ts';
import type { Email } from '../../shared/message.ts';
import { mailFiles, writeBack } from '../door.ts';
import { withConnection } from '../imap/connection.ts';
import { _imapOptsFromCfg } from '../imap/accounts.ts';
import { inboxFoldersFor } from '../imap/inbox-folders.ts';
import { watchMailboxes } from '../imap/watch.ts';
import { mailbox as mail } from '../index.ts';
import { endedCertificate } from '../testing/certificate.ts';
import { startMailbox, type TestMailbox } from '../testing/mailbox.ts';
import { openPlaces } from './place.ts';

let app: TestApp;
let mailbox: TestMailbox;
beforeEach(async () => {
  // Without its start, which listens to the mailbox and would sync between the steps of a test.
  [app, mailbox] = await Promise.all([startTestApp([{ ...mail, start() {} }]), startMailbox()]);
  await app.saveConfig(mailbox.settings);
});
afterEach(async () => {
  await app.close();
  mailbox.close();
});

const sync = async (): Promise<SyncAnswer> => (await app.api(syncRoute, {})) as SyncAnswer;
const letter = (name: string, from = 'Ann Lee <ann@harlow.example>', rest = '\r\nHello'): string =>
  `Message-ID: <${name}@harlow.example>\r\nFrom: ${from}\r\nTo: me@quill.example\r\nSubject: ${name}\r\n${rest}`;
const subjects = (): string[] =>
  app.store
    .getAll('email')
    .map(({ subject }) => subject ?? '')
    .sort();

test('mail comes in once, filed under its people, and a sync without news asks one question a folder', async () => {
  await app.store.put('company', { id: 'harlow', companyUrl: 'harlow.example' });
  await app.store.put('contact', { id: 'ann', email: 'Ann@Harlow.example', companyId: 'harlow' });
  mailbox.deliver(letter('one'));
  mailbox.deliver(letter('two', 'Shop <no-reply@shop.example>'));
  mailbox.deliver(letter('three', 'me@quill.example').replace('To: me@quill.example', 'To: bo@harlow.example'), 'Sent');
  expect(await sync()).toMatchObject({
    ok: true,
    added: 3,
    inbox: { count: 2, inIds: [{}, {}].map(() => expect.stringMatching(/^em_/)) },
    sent: { count: 1 },
  });

  const [one, three, two] = app.store.getAll('email').sort((a, b) => (a.subject! < b.subject! ? -1 : 1));
  expect(one).toMatchObject({
    dir: 'in',
    addr: 'ann@harlow.example',
    fromName: 'Ann Lee',
    body: 'Hello',
    snippet: 'Hello',
    inboxUnread: true,
    companyId: 'harlow',
    contactId: 'ann',
  });
  expect(two).toMatchObject({ mailClass: 'notification' });
  expect(two).not.toHaveProperty('companyId');
  expect(three).toMatchObject({ dir: 'out', addr: 'bo@harlow.example', inboxUnread: false, companyId: 'harlow', imapMailbox: 'Sent' });

  mailbox.commands.length = 0;
  expect(await sync()).toMatchObject({ ok: true, added: 0, filled: 0 });
  const questions = mailbox.commands.filter((command) => !/ (CAPABILITY|ID|NAMESPACE|ENABLE|LOGOUT)\b/.test(command));
  expect(questions).toEqual([expect.stringContaining('STATUS INBOX'), expect.stringContaining('STATUS Sent')]);
});

test('wherever the connection is cut, the next sync completes the work', async () => {
  const names = Array.from({ length: 30 }, (_, at) => `mail ${at}`);
  for (const name of names) mailbox.deliver(letter(name, undefined, `\r\n${'text '.repeat(100)}`));
  let cuts = 0;
  for (mailbox.cutAfter = 300; !(await sync()).ok; mailbox.cutAfter += 900) cuts += 1;
  expect(cuts).toBeGreaterThan(5);
  expect(subjects()).toEqual(names.sort());
  mailbox.deliver(letter('another'));
  mailbox.cutAfter = Infinity;
  expect(await sync()).toMatchObject({ added: 1 });
});

test('a message at which the server hangs up does not hold up the others for long', async () => {
  for (const name of ['one', 'two', 'three']) mailbox.deliver(letter(name));
  mailbox.damage('two');
  for (let count = 0; count < 4; count += 1) expect(await sync()).toMatchObject({ ok: false });
  mailbox.deliver(letter('four'));
  expect(await sync()).toMatchObject({ ok: true, added: 2 });
  expect(subjects()).toEqual(['four', 'one', 'three']);
});

test('a mailbox that numbers its messages anew keeps one record of each', async () => {
  mailbox.deliver(letter('one'));
  await sync();
  const [before] = app.store.getAll('email');
  mailbox.renumber();
  mailbox.deliver(letter('zero'));
  expect(await sync()).toMatchObject({ added: 1 });
  const after = app.store.get('email', before!.id);
  expect(subjects()).toEqual(['one', 'zero']);
  expect(after!.imapValidity).not.toBe(before!.imapValidity);
});

test('more of the earlier mail comes once it is asked for', async () => {
  await app.saveConfig({ inboxSyncDepth: 25 });
  for (let count = 0; count < 30; count += 1) mailbox.deliver(letter(`mail ${count}`));
  expect(await sync()).toMatchObject({ added: 25 });
  await app.saveConfig({ inboxSyncDepth: 40 });
  expect(await sync()).toMatchObject({ added: 5 });
});

test('what is read or flagged in another program is so here', async () => {
  mailbox.deliver(letter('one'));
  await sync();
  const options = _imapOptsFromCfg(app.loadConfig())!;
  await withConnection(options, async (client) => {
    await client.mailboxOpen('INBOX');
    await client.messageFlagsAdd('1', ['\\Seen', '\\Flagged']);
  });
  await sync();
  expect(app.store.getAll('email')[0]).toMatchObject({ inboxUnread: false, flagColor: expect.stringMatching(/./) });
});

test('what another program deletes or moves out of the inbox is archived here, and is back once it is put back', async () => {
  await app.saveConfig({ inboxSyncFolders: true });
  for (const name of ['deleted', 'filed', 'left']) mailbox.deliver(letter(name));
  await sync();
  const options = _imapOptsFromCfg(app.loadConfig())!;
  const move = (from: string, subject: string, to: string): Promise<unknown> =>
    withConnection(options, async (client) => {
      await client.mailboxOpen(from);
      await client.messageMove({ subject }, to);
    });
  const archived = (): (string | undefined)[] =>
    app.store.getAll('email').flatMap(({ subject, inboxArchived }) => (inboxArchived ? [subject] : []));
  await withConnection(options, (client) => client.mailboxCreate('Clients'));
  await move('INBOX', 'deleted', 'Trash');
  await move('INBOX', 'filed', 'Clients');
  mailbox.deliver(letter('new'));
  await sync();
  const [clients] = app.loadConfig().inboxFolders ?? [];
  expect([archived(), app.store.getAll('email').find(({ subject }) => subject === 'filed')]).toMatchObject([
    ['deleted'],
    { inboxFolder: clients?.id },
  ]);
  await move('Trash', 'deleted', 'INBOX');
  await sync();
  expect(archived()).toEqual([]);
  // What the user put into a folder here stays there, whatever becomes of it on the phone.
  await app.store.patch('email', app.store.getAll('email').find(({ subject }) => subject === 'left')!.id, { inboxFolder: 'fld_own' });
  await move('INBOX', 'left', 'Trash');
  mailbox.deliver(letter('newer'));
  await sync();
  expect(archived()).toEqual([]);
});

test('a mail with a label leaves the inbox here when it does there; what the user wrote lies in folders, too, and stays sent', async () => {
  await app.saveConfig({ inboxSyncFolders: true });
  for (const folder of ['INBOX', 'Clients']) mailbox.deliver(letter('labelled'), folder);
  mailbox.deliver(letter('own', 'me@quill.example').replace('To: me@quill.example', 'To: ann@harlow.example'), 'Clients');
  await sync();
  const [{ id } = { id: '' }] = app.loadConfig().inboxFolders ?? [];
  const stored = (name: string): Email | undefined => app.store.getAll('email').find(({ subject }) => subject === name);
  expect(stored('own')).toMatchObject({ dir: 'out', addr: 'ann@harlow.example', inboxFolder: id });
  expect(stored('labelled')).toMatchObject({ imapMailbox: 'INBOX' });
  await withConnection(_imapOptsFromCfg(app.loadConfig())!, async (client) => {
    await client.mailboxOpen('INBOX');
    await client.messageDelete('1:*');
  });
  await sync();
  expect(stored('labelled')).toMatchObject({ inboxArchived: true });
});

test('what left the inbox is archived here also where the server numbers no changes', async () => {
  mailbox.lacks = /CONDSTORE|QRESYNC|HIGHESTMODSEQ/g;
  for (const name of ['read', 'stays']) mailbox.deliver(letter(name));
  await sync();
  await withConnection(_imapOptsFromCfg(app.loadConfig())!, async (client) => {
    await client.mailboxOpen('INBOX');
    await client.messageFlagsAdd('1:*', ['\\Seen']);
  });
  await sync();
  await withConnection(_imapOptsFromCfg(app.loadConfig())!, async (client) => {
    await client.mailboxOpen('INBOX');
    await client.messageMove({ subject: 'read' }, 'Trash');
  });
  await sync();
  expect(app.store.getAll('email').flatMap(({ subject, inboxArchived }) => (inboxArchived ? [subject] : []))).toEqual(['read']);
});

test('why a mailbox can’t be read is kept until it can, for the settings and every window', async () => {
  const { gmailEmail = '', gmailAppPassword = '' } = mailbox.settings;
  await app.saveConfig({ gmailAppPassword: 'another' });
  expect(await sync()).toMatchObject({ ok: false });
  expect(app.loadConfig().mailTrouble).toEqual({ [gmailEmail]: expect.stringMatching(/./) });
  await app.saveConfig({ gmailAppPassword });
  await sync();
  expect(app.loadConfig().mailTrouble).toEqual({});
});

test('what was archived here and taken back stays in the inbox, where it has another number since', async () => {
  for (const name of ['one', 'two']) mailbox.deliver(letter(name));
  await sync();
  const one = (): Email => app.store.getAll('email').find(({ subject }) => subject === 'one')!;
  for (const [action, folder] of [
    ['archive', 'Archive'],
    ['unarchive', 'INBOX'],
  ] as const) {
    app.use(writeBack).queue(one(), action);
    await expect.poll(() => one().imapMailbox).toBe(folder);
  }
  await sync();
  expect(one()).not.toHaveProperty('inboxArchived');
});

test('a mailbox that was out of reach is listened to again at the next check; one that refused the sign-in is left alone', async () => {
  let [isUp, calls, check] = [false, 0, (): unknown => undefined];
  const line = createServer((socket) => {
    calls++;
    socket.on('error', () => {});
    if (!isUp) return void socket.destroy();
    const rest = connect(Number(mailbox.settings.imapPort), '127.0.0.1').on('error', () => {});
    socket.pipe(rest).pipe(socket);
  }).listen(0, '127.0.0.1');
  await once(line, 'listening');
  const failures = (): number => app.lines.filter((one) => one.includes("can't be watched")).length;

  await app.saveConfig({ imapPort: (line.address() as AddressInfo).port });
  watchMailboxes({ ...app, every: (_name, _ms, work) => void (check = work) });
  await expect.poll(failures).toBe(1);
  isUp = true;
  mailbox.deliver(letter('late'));
  check();
  await expect.poll(subjects).toEqual(['late']);

  await app.saveConfig({ gmailAppPassword: 'another' });
  await expect.poll(failures).toBe(2);
  const before = calls;
  check();
  await setTimeout(300);
  expect(calls).toBe(before);
  line.close();
});

test('a long mail is read without its large files, which are kept beside it', async () => {
  const photo = Buffer.alloc(900_000, 'photo');
  const part = (head: string, body: string): string => `--b\r\n${head}\r\n\r\n${body}\r\n`;
  const parts = [
    part('Content-Type: text/plain; charset=iso-8859-1\r\nContent-Transfer-Encoding: quoted-printable', 'Sch=F6ne Gr=FC=DFe'),
    part(
      'Content-Type: image/jpeg; name="photo.jpg"\r\nContent-Transfer-Encoding: base64',
      photo.toString('base64').replace(/.{76}/g, '$&\r\n'),
    ),
  ];
  mailbox.deliver(letter('long', undefined, `Content-Type: multipart/mixed; boundary=b\r\n\r\n${parts.join('')}--b--\r\n`));
  expect(await sync()).toMatchObject({ added: 1 });
  const [mail] = app.store.getAll('email');
  expect(mail).toMatchObject({
    body: 'Schöne Grüße',
    attachments: [{ name: 'photo.jpg', mime: 'image/jpeg', size: photo.toString('base64').length, hasFile: true }],
  });
  expect(Buffer.concat([...app.use(mailFiles).read(mail!, 0)!]).equals(photo)).toBe(true);
  await app.store.remove('email', mail!.id);
  await expect.poll(() => [...app.use(mailFiles).read(mail!, 0)!]).toHaveLength(0);
});

test('the small files of a long mail come in one piece with its text, however many a stranger attached', async () => {
  const bytes = Buffer.from(Array.from({ length: 700 }, (_, at) => at % 256));
  const file = `--b\r\nContent-Type: text/plain; charset=iso-8859-1; name="f.txt"\r\nContent-Transfer-Encoding: base64\r\n\r\n${bytes.toString('base64')}\r\n`;
  mailbox.deliver(
    letter('many', undefined, `Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nHello\r\n${file.repeat(3000)}--b--\r\n`),
  );
  const asked = mailbox.commands.length;
  expect(await sync()).toMatchObject({ added: 1 });
  expect(mailbox.commands.length - asked).toBeLessThan(40);
  const [mail] = app.store.getAll('email');
  expect([mail?.body, mail?.attachments?.length]).toEqual(['Hello', 499]);
  expect(Buffer.concat([...app.use(mailFiles).read(mail!, 498)!]).equals(bytes)).toBe(true);
});

test('mail goes where the rules and the mailbox’s own folders say, and strangers are treated as the user chose', async () => {
  await app.saveConfig({ inboxSyncFolders: true, inboxAutoProvision: true, inboxFolders: [{ id: 'fld_1', name: 'harbor' }] });
  await app.store.put('company', { id: 'orr', companyName: 'Orr & Sons' });
  await app.store.put('contact', { id: 'ann', email: 'ann@post.orr.example', companyId: 'orr' });
  await app.store.put('email_rule', { id: 'r1', kind: 'folderRoute', match: 'domain', key: 'news.example', folderId: 'fld_news' });
  await app.store.put('email_rule', { id: 'r2', kind: 'route', match: 'address', key: 'Bo@routed.example', groupId: 'group' });
  mailbox.deliver(letter('a'), 'Projects/Harbor');
  mailbox.deliver(letter('b', 'x@news.example'), 'Projects/Harbor');
  mailbox.deliver(letter('c', 'x@sub.news.example'), 'Clients');
  mailbox.deliver(letter('d', 'bo@routed.example'));
  for (const folder of ['Trash', 'Trash/Orr', 'Papierkorb', 'Sent Items', 'Kalender'])
    mailbox.deliver(letter('e', 'x@private.example'), folder);
  mailbox.deliver(letter('z', 'bo@orr.example'));
  expect(await sync()).toMatchObject({ added: 5 });

  const clients = app.loadConfig().inboxFolders?.find(({ name }) => name === 'Clients');
  expect(app.loadConfig().inboxFolders).toEqual([
    { id: 'fld_1', name: 'harbor', synced: true },
    { id: expect.stringMatching(/^fld_/), name: 'Clients', synced: true },
  ]);
  const mails = app.store.getAll('email').sort((a, b) => (a.subject! < b.subject! ? -1 : 1));
  expect(mails.map(({ inboxFolder, inboxGroup }) => inboxFolder ?? inboxGroup)).toEqual([
    'fld_1',
    'fld_news',
    clients!.id,
    'group',
    undefined,
  ]);
  expect(mails.at(-1)).toMatchObject({ companyId: 'orr' });
  expect(
    app.store
      .getAll('company')
      .map(({ companyName }) => companyName)
      .sort(),
  ).toEqual(['Harlow', 'News', 'Orr & Sons']);
  mailbox.deliver(letter('Your receipt from Shop', 'receipts@shop.example'));
  await sync();
  expect(app.store.getAll('company')).toHaveLength(3);

  await app.saveConfig({ inboxContactsOnly: true });
  mailbox.deliver(letter('f'));
  expect(await sync()).toMatchObject({ added: 0, skipped: 1 });
});

test('a new person at a firm whose people are on file writes to their account, though it has no website', async () => {
  await app.store.put('company', { id: 'orr', companyName: 'Orr & Sons' });
  await app.store.put('contact', { id: 'ann', email: 'ann@post.orr.example', companyId: 'orr' });
  mailbox.deliver(letter('a', 'bo@orr.example'));
  mailbox.deliver(letter('b', 'cy@elsewhere.example'));
  await sync();
  expect(
    app.store
      .getAll('email')
      .map(({ companyId }) => companyId)
      .toSorted(),
  ).toEqual(['orr', undefined]);
  expect(app.store.getAll('company')).toHaveLength(1);
});

test('what a stranger wrote is read once they are a contact, or once everybody’s mail is taken', async () => {
  await app.saveConfig({ inboxContactsOnly: true });
  for (const [name, from] of Object.entries({ one: 'ann@harlow.example', two: 'bo@harlow.example', three: 'bo@harlow.example' }))
    mailbox.deliver(letter(name, from));
  expect(await sync()).toMatchObject({ added: 0, skipped: 3 });
  expect(await sync()).toMatchObject({ added: 0, skipped: 0 });
  await app.store.put('contact', { id: 'ann', email: 'Ann@Harlow.example' });
  expect(await sync()).toMatchObject({ added: 1, skipped: 0 });
  expect(subjects()).toEqual(['one']);
  await app.saveConfig({ inboxContactsOnly: false });
  expect(await sync()).toMatchObject({ added: 2 });
  expect(subjects()).toEqual(['one', 'three', 'two']);
});

test('where only contacts’ mail is taken, what users write to themselves comes in too', async () => {
  await app.saveConfig({ inboxContactsOnly: true });
  mailbox.deliver(letter('reminder', 'Me <Me@quill.example>'));
  expect(await sync()).toMatchObject({ added: 1, skipped: 0 });
});

test('a folder that is renamed in the mailbox stays one folder, under the name that it has here', async () => {
  await app.saveConfig({ inboxSyncFolders: true });
  const options = _imapOptsFromCfg(app.loadConfig())!;
  mailbox.deliver(letter('zero'));
  mailbox.deliver(letter('one'), 'Clients');
  await sync();
  const [folder] = app.loadConfig().inboxFolders!;
  await withConnection(options, (client) => client.mailboxRename('Clients', 'Customers'));
  mailbox.deliver(letter('two'), 'Customers');
  await sync();
  expect(app.loadConfig().inboxFolders).toEqual([{ ...folder, name: 'Customers' }]);

  await app.saveConfig({ inboxFolders: [{ ...folder!, name: 'Kunden', mirrors: 'Customers' }] });
  await withConnection(options, (client) => client.mailboxRename('Customers', 'Buyers'));
  mailbox.deliver(letter('three'), 'Buyers');
  await sync();
  expect(app.loadConfig().inboxFolders).toEqual([{ ...folder, name: 'Kunden', mirrors: 'Buyers' }]);
  expect(await app.store.find('email', { inboxFolder: folder!.id })).toHaveLength(3);
});

test('a folder is called as in the mailbox, with the full stops of its name', async () => {
  const listed = ['Clients/Hale & Co. Ltd', 'Clients/Orr & Co. Ltd'].map((path) => ({ path, delimiter: '/', flags: new Set() }));
  const client = { list: async () => listed } as unknown as ImapFlow;
  const folders = await inboxFoldersFor(app, client, openPlaces(app.store), mailbox.email);
  expect(new Set(folders.map(({ inboxFolder }) => inboxFolder)).size).toBe(2);
  expect(app.loadConfig().inboxFolders?.map(({ name }) => name)).toEqual(['Hale & Co. Ltd', 'Orr & Co. Ltd']);
});

test('a mailbox whose sent mail can’t be read gives what came in', async () => {
  await app.saveConfig({ imapSentFolder: 'Nowhere', inboxSyncFolders: true });
  mailbox.deliver(letter('one'));
  mailbox.deliver(letter('two'), 'Projects');
  expect(await sync()).toMatchObject({
    ok: true,
    added: 2,
    inbox: { ok: true },
    sent: { ok: false },
    error: expect.stringMatching(/“Nowhere” .* doesn't exist/),
  });
});

test('one sync runs at a time, and a refused sign-in says what helps', async () => {
  mailbox.deliver(letter('one'));
  const [first, second] = await Promise.all([sync(), sync()]);
  expect([first, second].find(({ busy }) => busy)).toEqual({
    ok: true,
    busy: true,
    added: 0,
    filled: 0,
    skipped: 0,
    bounces: 0,
    inbox: { ok: true, count: 0, inIds: [] },
    sent: { ok: true, count: 0 },
  });
  await app.saveConfig({ gmailAppPassword: 'wrong', extraInboxes: [{ email: 'second@quill.example', appPassword: 'right' }] });
  mailbox.deliver(letter('two'));
  const answer = await sync();
  expect(answer).toMatchObject({
    ok: true,
    added: 1,
    error: expect.stringMatching(/^me@quill.example: localhost refused the IMAP login: .*Invalid credentials — .*app password/),
    refused: ['me@quill.example'],
  });
  expect(app.store.getAll('email').map(({ accountEmail }) => accountEmail)).toEqual(['me@quill.example', 'second@quill.example']);
});

test('a mailbox whose certificate has ended is the user’s to mend, as one that refuses the sign-in is', async () => {
  const server = createTlsServer(endedCertificate()).listen(0, '127.0.0.1');
  await once(server, 'listening');
  await app.saveConfig({ imapPort: (server.address() as AddressInfo).port });
  expect(await sync()).toMatchObject({ ok: false, error: expect.stringContaining('not valid today'), refused: ['me@quill.example'] });
  server.close();
});
