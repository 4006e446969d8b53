import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { App } from '#core/server/app.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import type { InboxBucket, IndexedMail } from '../../shared/inbox-lists.ts';
import { inboxLists, mailFiling, mailIndex } from '../door.ts';
import { makeMailFiling } from '../filing/filing.ts';
import { mailbox } from '../index.ts';
import { describeSafely } from './describe.ts';
import { indexKeeper } from './keeper.ts';
import { mailTables, makeMailIndex, newestFirst } from './mail-index.ts';
import { eachMail, makeIndexContexts } from './sources.ts';
import { ensure } from './tables.ts';

let app: TestApp;
let clock: number;
const minute = 60_000;
const marker = (name: string): string => join(app.store.folder, `mail-index.${name}`);
const logged = (start: string): string[] => app.lines.filter((line) => line.startsWith(`[mail-index] ${start}`));
const tick = (): Promise<void> => app.use(mailIndex)._mxTick();
const isCurrent = async (): Promise<boolean> => (await app.use(mailIndex)._mxInboxRead()) !== null;
const totals = (buckets: InboxBucket[]): object => Object.fromEntries(buckets.map(({ key, total }) => [key, total]));

async function open(dataDir = mkdtempSync(join(tmpdir(), 'zovira-index-'))): Promise<TestApp> {
  const opened = await startTestApp([mailbox], { dataDir });
  opened.now = () => clock;
  return opened;
}

beforeEach(async () => {
  clock = new Date(2026, 2, 3, 12).getTime();
  app = await open();
  const { store } = app;
  await app.saveConfig({ gmailEmail: 'me@quill.example', inboxFolders: [{ id: 'f1', name: 'Receipts' }] });
  await store.put('company', { id: 'harlow', companyName: 'Harlow', companyUrl: 'harlow.example', inboxGroup: 'g1' });
  await store.put('contact', { id: 'ann', firstName: 'Ann', lastName: 'Lee', email: 'ann@harlow.example', companyId: 'harlow' });
  await store.put('lead', { id: 'lia', name: 'Lia Moss', email: 'lia@moss.example' });
  const came = { dir: 'in', date: '2026-03-02T08:00:00Z', accountEmail: 'me@quill.example' } as const;
  await store.put('email', { ...came, id: 'ann', from: 'ann@harlow.example', inboxUnread: true, body: 'x'.repeat(4000), html: '<p>x' });
  await store.put('email', { ...came, id: 'lead', from: 'Lia <lia@moss.example>' });
  await store.put('email', { ...came, id: 'news', from: 'news@paper.example', mailClass: 'bulk', accountEmail: 'me@gmail.com' });
  await store.put('email', { ...came, id: 'kept', from: 'ann@harlow.example', inboxFolder: 'f1' });
  await store.put('email', { ...came, id: 'hidden', from: 'ann@harlow.example', inboxHidden: true, inboxUnread: true });
  await store.put('email', { id: 'old', dir: 'in', date: '2020-01-01', from: 'x@far.example', source: 'outlook-import' });
  await store.put('email', {
    id: 'copy',
    dir: 'out',
    date: new Date(2026, 2, 3).toISOString(),
    to: ['ann@harlow.example'],
    messageId: '<1@quill>',
  });
  const went = { status: 'sent', sentAt: new Date(clock).toISOString(), to: 'ann@harlow.example' };
  await store.put('email_send', { ...went, id: 'sent', messageId: '1@quill', accountEmail: 'me@quill.example' });
  await store.put('email_send', {
    ...went,
    id: 'relay',
    to: 'y@far.example',
    companyId: '__unmatched__',
    via: 'relay',
    accountEmail: 'events@zovira.app',
  });
  await store.put('email_send', { id: 'draft', status: 'draft', kind: 'reply', to: 'ann@harlow.example' });
});
afterEach(async () => {
  await app.close();
  rmSync(app.dataDir, { recursive: true });
});

test.each(['without the index', 'from the index'])('the lists of the inbox, %s', async (way) => {
  if (way === 'from the index') await tick();
  else rmSync(marker('on'));
  const lists = app.use(inboxLists);
  const buckets = await lists.buckets();
  expect(await isCurrent()).toBe(way === 'from the index');
  expect(totals(buckets)).toEqual({ harlow: 2, 'lead:lia': 1, __bulk__: 1, 'folder:f1': 1, __unmatched__: 2 });
  expect(Object.fromEntries(buckets.map((bucket) => [bucket.key, bucket]))).toMatchObject({
    harlow: {
      name: 'Harlow',
      group: 'g1',
      inCount: 1,
      outCount: 1,
      unread: 1,
      lastAt: new Date(clock).toISOString(),
      lastInAt: '2026-03-02T08:00:00Z',
    },
    'lead:lia': { name: 'Lia Moss', etype: 'lead', leadId: 'lia', companyId: '' },
    'folder:f1': { name: 'Receipts' },
    __bulk__: { name: 'Newsletters & notifications' },
    __unmatched__: { name: 'Unmatched', companyId: '' },
  });
  expect((await lists.parties()).find(({ key }) => key === 'ann')).toMatchObject({ name: 'Ann Lee', total: 3 });
  for (const [query, ids] of Object.entries({
    __none__: [],
    __presync__: ['old'],
    'me@gmail.com': ['news'],
    'me@gmail.com,__presync__': ['news', 'old'],
    'me@quill.example,me@else.example': ['relay', 'sent', 'ann', 'kept', 'lead'],
  })) {
    expect((await lists.mails(query)).map(({ id }) => id)).toEqual(ids);
    expect((await lists.buckets(query)).reduce((sum, { total }) => sum + total, 0)).toBe(ids.length);
  }
  expect(await lists.today()).toEqual({ received: 0, sent: 2, unread: 1 });
  const [copy, ann] = await lists._thLiteRows('email', ['copy', 'gone', 'ann']);
  expect([copy?.to, ann?.inboxUnread, ann?.body?.length, ann?.attN, ann && 'html' in ann]).toEqual([
    ['ann@harlow.example'],
    true,
    3000,
    0,
    false,
  ]);
});

test('the mail of a company and a person who were deleted shows under its sender', async () => {
  const { store } = app;
  await store.patch('email', 'ann', { companyId: 'harlow', contactId: 'ann' });
  await store.put('email_rule', { id: 'r1', domain: 'harlow.example', companyId: 'harlow' });
  await Promise.all([store.remove('company', 'harlow'), store.remove('contact', 'ann')]);
  const lists = app.use(inboxLists);
  // The two removals may reach the lists one after the other.
  const shown = async (): Promise<string[]> =>
    [...(await lists.parties()), ...(await lists.buckets())].flatMap(({ key, name }) => [key, name]);
  await expect.poll(shown).not.toEqual(expect.arrayContaining(['ann']));
  await expect.poll(shown).not.toEqual(expect.arrayContaining(['harlow']));
  expect(await shown()).toContain('ann@harlow.example');
});

test('what is written is caught up on before the answer; a change of settings, or a write by no hook, takes a fill', async () => {
  await tick();
  const { store } = app;
  await store.patch('email', 'ann', { inboxUnread: false });
  await store.remove('email_send', 'sent');
  await store.patch('company', 'harlow', { companyPhone: '1' });
  await store.put('contact', { id: 'no address' });
  expect(await isCurrent()).toBe(true);
  expect((await app.use(inboxLists).mails()).filter(({ bk }) => bk === 'harlow')).toMatchObject([{ id: 'copy' }, { id: 'ann', bun: 0 }]);

  const before = logged('fill').length;
  await store.put('contact', { id: 'x', email: 'x@far.example' });
  expect(await isCurrent()).toBe(true);
  expect(store.rawAll(`SELECT pty, ord FROM _mx_mail WHERE id = 'old'`)).toEqual([{ pty: 'x', ord: 5 }]);
  await tick();
  expect(logged('fill').length).toBe(before);

  await app.saveConfig({ userEmail: 'me@moss.example' });
  expect(await isCurrent()).toBe(false);
  await tick();
  expect(logged('fill').at(-1)).toMatch(/9 messages, .* \(filing changed: all worked out again\)/);

  store.rawRun(`DELETE FROM email WHERE id = 'old'`);
  expect(await isCurrent()).toBe(false);
  await tick();
  expect(logged('fill').at(-1)).toMatch('0 written, 1 removed,');
  expect(store.rawAll(`SELECT * FROM _mx_addr WHERE id = 'old'`)).toEqual([]);
});

test('while a large import runs, the lists file only the mail that the new companies and people are on', async () => {
  const { store } = app;
  await store.put('email', {
    id: 'named',
    dir: 'in',
    date: '2026-03-02',
    from: 'jo@else.example',
    subject: 'For Moss-Firm 450: the quote',
  });
  await tick();
  const before = logged('fill').length;
  for (let at = 0; at < 600; at += 1) {
    await store.put('company', {
      id: `new-${at}`,
      companyName: `Moss-Firm ${at}`,
      companyUrl: at === 7 ? 'far.example' : `firm${at}.example`,
    });
    await store.put('contact', { id: `p-${at}`, email: at === 9 ? 'lia@moss.example' : `p@firm${at}.example`, companyId: `new-${at}` });
  }
  expect(await isCurrent()).toBe(true);
  const mails = await app.use(mailIndex).mails();
  expect(mails.find(({ id }) => id === 'named')?.bk).toBe('new-450');
  expect(mails.find(({ id }) => id === 'lead')?.bk).toBe('new-9');
  expect(mails).toMatchObject((await filedAnew()).mails);
  await tick();
  expect(logged('fill').slice(before).join()).not.toMatch('all worked out again');
});

/** All mail as a context files it that was made from the book as it stands. */
async function filedAnew(): Promise<{ sig: string; mails: IndexedMail[] }> {
  const filing = makeMailFiling(app);
  const use: App['use'] = (key) => (key === mailFiling ? filing : app.use(key)) as never;
  const context = await makeIndexContexts({ ...app, use }).now();
  const mails: IndexedMail[] = [];
  for (const table of mailTables) await eachMail(app.store, table, (mail) => mails.push(describeSafely(mail, table, context)));
  return { sig: context.sig, mails: mails.sort(newestFirst) };
}

test('after a day of random work the index says what the mail says, and an idle app fills nothing', async () => {
  const { store } = app;
  let seed = 7;
  const upTo = (count: number): number => (seed = (seed * 48_271) % 2_147_483_647) % count;
  const address = (): string => `p${upTo(6)}@firm${upTo(6)}.example`;
  const mail = (): string => `m${upTo(40)}`;
  const name = (): string => `Moss ${['East', 'West', 'Hill'][upTo(3)]} ${['East', 'West', ''][upTo(3)]}`;
  const date = (): string => new Date(clock - upTo(100) * minute).toISOString();
  const deeds = [
    () =>
      store.put('email', {
        id: mail(),
        dir: upTo(3) ? 'in' : 'out',
        from: address(),
        to: address(),
        date: date(),
        messageId: `<${upTo(30)}>`,
        subject: `${'Re: '.repeat(upTo(2) * 30)}${name()}`,
        accountEmail: 'me@quill.example',
      }),
    () =>
      store.put('email_send', {
        id: mail(),
        status: upTo(3) ? 'sent' : 'draft',
        to: address(),
        sentAt: date(),
        messageId: `<${upTo(30)}>`,
      }),
    () => store.patch('email', mail(), { inboxUnread: upTo(2) > 0, accountEmail: upTo(2) ? 'me@gmail.com' : '' }),
    () => store.patch('email', mail(), { companyId: `c${upTo(6)}`, inboxHidden: upTo(4) === 0 }),
    () => store.remove(upTo(2) ? 'email' : 'email_send', mail()),
    () => store.put('contact', { id: `p${upTo(8)}`, email: address(), altEmail: address(), companyId: `c${upTo(6)}` }),
    () => store.put('contact', { id: `p${upTo(8)}`, email: upTo(2) ? address() : '', partnerId: `a${upTo(3)}` }),
    () =>
      store.put('company', {
        id: `c${upTo(6)}`,
        companyName: name(),
        url: `${upTo(2) ? '' : 'shop.'}firm${upTo(6)}.example`,
        space: upTo(2) ? 'work' : 'life',
        isPartner: upTo(5) === 0,
      }),
    () => store.put('partner', { id: `a${upTo(3)}`, name: name(), url: `firm${upTo(6)}.example` }),
    () => store.remove(upTo(2) ? 'company' : 'partner', `${upTo(2) ? 'c' : 'a'}${upTo(3)}`),
    () => store.remove(upTo(2) ? 'contact' : 'email_rule', `${upTo(2) ? 'p' : 'r'}${upTo(4)}`),
    () => store.put('email_rule', { id: `r${upTo(2)}`, domain: `firm${upTo(6)}.example`, companyId: `c${upTo(6)}` }),
    () => store.put('lead', { id: `l${upTo(4)}`, email: address(), converted: upTo(3) === 0 }),
  ];
  for (let round = 0; round < 144; round += 1) {
    for (let deed = 0; deed < 4; deed += 1) await deeds[upTo(upTo(3) ? 5 : deeds.length)]!();
    clock += 10 * minute + 1;
    if (!(await isCurrent())) await tick();
    expect(await isCurrent()).toBe(true);
    const anew = await filedAnew();
    expect(await app.use(mailIndex).mails()).toMatchObject(anew.mails);
    expect((await app.use(indexKeeper).context()).sig).toBe(anew.sig);
    await tick();
  }
  const lines = app.lines.length;
  clock += 60 * minute;
  await tick();
  await tick();
  expect(app.lines.slice(lines).join()).not.toMatch('fill');
  expect(logged('check').length).toBeGreaterThan(100);
  expect(readFileSync(marker('log'), 'utf8')).not.toMatch('MISSED');

  // A log that has grown for years loses its older half with the next line.
  writeFileSync(marker('log'), 'an old line\n'.repeat(100_000));
  const fromIndex = [await app.use(inboxLists).buckets(), await app.use(inboxLists).parties('me@gmail.com')];
  rmSync(marker('read'));
  clock += minute;
  expect([await app.use(inboxLists).buckets(), await app.use(inboxLists).parties('me@gmail.com')]).toEqual(fromIndex);
  await vi.waitFor(() => expect(logged('shadow buckets').at(-1)).toMatch(/differ 0$/));
  const log = readFileSync(marker('log'), 'utf8');
  expect([log.length < 700_000, log.startsWith('an old line'), log.includes('shadow buckets')]).toEqual([true, true, true]);
});

test('after a restart the stored rows serve at once, with what was written since they were current', async () => {
  await tick();
  await app.close();
  const reopened = async (work: (again: Awaited<ReturnType<typeof open>>) => Promise<unknown>): Promise<void> => {
    const again = await open(app.dataDir);
    await work(again);
    await again.close();
  };
  await reopened(async ({ use, lines, store }) => {
    expect((await use(inboxLists).mails()).map(({ id }) => id)).toContain('ann');
    expect(await use(mailIndex)._mxInboxRead()).not.toBeNull();
    expect(lines.filter((line) => /fill|check/.test(line))).toEqual([]);
    await store.patch('email', 'ann', { inboxHidden: true });
  });
  await reopened(async ({ use, lines, store }) => {
    expect((await use(inboxLists).mails()).map(({ id }) => id)).not.toContain('ann');
    expect(lines.filter((line) => /fill|check/.test(line))).toEqual([]);
    await store.put('contact', { id: 'late', email: 'x@far.example' });
    await store.patch('contact', 'late', { email: 'y@far.example' });
  });
  await reopened(async ({ use, lines, store }) => {
    expect((await use(mailIndex).mails()).filter(({ pty }) => pty === 'late').map(({ id }) => id)).toEqual(['relay']);
    expect(lines.filter((line) => /fill|check/.test(line))).toEqual([]);
    store.rawRun(`UPDATE contact SET data = json_set(data, '$.email', 'x@far.example') WHERE id = 'late'`);
  });
  await reopened(async ({ use }) =>
    expect((await use(mailIndex).mails()).filter(({ pty }) => pty === 'late').map(({ id }) => id)).toEqual(['old']),
  );
});

test('rows outlast a restart, as does a removed marker; the check finds an answer that went stale', async () => {
  await tick();
  app.store.rawRun(`UPDATE _mx_mail SET box = 'stale' WHERE id = 'ann'`);
  await app.store.put('contact', { id: 'no address' });
  rmSync(marker('read'));
  await app.close();
  await using again = Object.assign(await open(app.dataDir), { [Symbol.asyncDispose]: (): Promise<void> => again.close() });
  await again.use(mailIndex)._mxTick();
  clock += 11 * minute;
  await again.store.put('contact', { id: 'no address either' });
  await again.use(mailIndex)._mxTick();
  expect(again.lines.filter((line) => line.startsWith('[mail-index]'))).toEqual([
    expect.stringMatching(/started: .* 10 rows kept from before/),
    expect.stringMatching(/check: 10 messages, 9 same, 1 differ, .*\*\* MISSED CHANGE \*\*.*"fields":\["box"\]/),
  ]);
  expect(await again.use(mailIndex)._mxInboxRead()).toBeNull();
});

test('without its marker no table is made', async () => {
  rmSync(marker('on'));
  await tick();
  expect(app.store.rawAll(`SELECT name FROM sqlite_master WHERE name LIKE '_mx%'`)).toEqual([]);
});

test('the readers of a record’s page and of Reply Triage', async () => {
  await app.store.put('email_send', { id: 'reply', kind: 'inbound', from: 'Ann <ANN@harlow.example>', sentAt: '2026-01-01' });
  await tick();
  const readers = app.use(mailIndex);
  const many = Array.from({ length: 900 }, (_, at) => `p${at}@else.example`);
  const set = await readers._mxReadSet('harlow', [...many, 'LIA@moss.example', 'ann@harlow.example'], []);
  expect([set?.sync.toSorted(), set?.acct.has('email\u0001ann'), set?.acct.has('email\u0001lead')]).toEqual([
    ['ann', 'copy', 'hidden', 'kept', 'lead'],
    true,
    false,
  ]);
  expect(await readers._mxTriageRead()).toBeNull();
  writeFileSync(marker('triage'), '');
  expect(await readers._mxTriageRead()).toMatchObject({
    inbox: [{ id: 'ann' }, { id: 'lead' }, { id: 'kept' }],
    impSends: [{ id: '', to: 'ann@harlow.example', sentAt: new Date(clock).toISOString() }, { id: 'reply' }],
    drfRows: [{ id: 'draft' }],
    ownRows: [{ accountEmail: 'me@quill.example' }, { accountEmail: 'me@gmail.com' }],
  });
});

test('one fill at a time; a write that fails is done again; no table’s version moves', async () => {
  const { store } = app;
  const sql = ensure(store);
  let isFull = true;
  const index = makeMailIndex({
    sql: { ...sql, write: (batch, dead) => sql.write(isFull ? [...batch, null as never] : batch, dead) },
    eachMail: (table, work, ids) => eachMail(store, table, work, ids),
    context: makeIndexContexts(app).now,
    describe: describeSafely,
  });
  const versions = (): number[] => [store.tableVersion('email'), store.tableVersion('contact')];
  const before = versions();
  await expect(index.fill()).rejects.toThrow();
  expect(index.size()).toBe(0);
  isFull = false;
  expect(await Promise.all([index.fill(), index.fill()])).toMatchObject([{ changed: 10, all: true }, { busy: true }]);
  expect([index.sendMsgIds([' 1@quill', '<1@quill>']), [...index.lastOut(['lia@moss.example'])], versions()]).toEqual([
    ['1@quill'],
    [],
    before,
  ]);
});
