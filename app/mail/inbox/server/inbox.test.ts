import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import type { Refused } from '#core/shared/route.ts';
import { features } from '#features.server.ts';
import { writeBack } from '#mail/mailbox/server/door.ts';
import type { Email } from '#mail/mailbox/shared/message.ts';
import { allMailKey, flaggedFolder, unmatchedKey } from '../shared/bucket.ts';
import * as routes from '../shared/routes.ts';
import * as senders from '../shared/senders.ts';

let app: TestApp;
/** What was handed on to the mailboxes. */
let written: string[];
beforeEach(async () => {
  written = [];
  const mailboxes = provide(writeBack, () => ({ queue: ({ id }, action) => void written.push(`${action} ${id}`), retry() {} }));
  app = await startTestApp([...features, { services: [mailboxes] }]);
  await app.saveConfig({ gmailEmail: 'me@quill.example' });
  await app.store.put('company', { id: 'marsvik', companyName: 'Marsvik Seafood', companyUrl: 'marsvik.example' });
});
afterEach(() => app.close());

function granted<Answer extends { ok: true }>(answer: Answer | Refused): Answer {
  if (!answer.ok) throw new Error(answer.error);
  return answer;
}

let minute = 0;
/** Each is newer than the one before. */
function receive(id: string, from: string, more: Partial<Email> = {}): Promise<Email> {
  const date = new Date(Date.UTC(2024, 2, 5, 12, minute++)).toISOString();
  const mail = { id, dir: 'in' as const, from, to: 'me@quill.example', accountEmail: 'me@quill.example', subject: id, date, body: 'Hello' };
  return app.store.put('email', { ...mail, messageId: `<${id}@mail.example>`, inboxUnread: true, ...more });
}
const dana = 'Dana Castell <dana@marsvik.example>';
const rows = async (query: Partial<routes.ListQuery> = {}): Promise<string[]> =>
  granted(await app.api(routes.listMessages, { companyId: allMailKey, lite: 1, ...query })).rows.map((ids) => ids.join('+'));
const buckets = async (): Promise<string[]> =>
  granted(await app.api(routes.listBuckets, {})).buckets.map(({ name, unread, total }) => `${name} ${unread}/${total}`);

test('a letter of which the record holds the beginning is delivered whole, for a reply to quote', async () => {
  const lines = Array.from({ length: 400 }, (_, at) => `Clause ${at} of it.`);
  const html = lines.map((line) => `<p>${line}</p>`).join('');
  await receive('letter', dana, { html, body: lines.join('\n\n').slice(0, 4000) });
  const { message } = granted(await app.api(routes.readMessage, { id: 'letter' }));
  expect([message.body, message.segments?.[0]?.text].map((text) => text?.match(/Clause \d+ of it/g)?.length)).toEqual([400, 400]);
});

test('an address in angle brackets is no tag: p.vogel’s mail keeps its lines, and what it quotes', async () => {
  const quoted = 'From: P. Vogel <p.vogel@vogel.example>\nSent: Monday, March 4, 2024 9:12 AM\nTo: me@quill.example\nSubject: Visit';
  await receive('visit', dana, { body: `Good morning,\n\nhalf past two?\n\n${quoted}\n\nWhen does it suit?` });
  const { message } = granted(await app.api(routes.readMessage, { id: 'visit' }));
  expect(message.segments).toMatchObject([
    { text: 'Good morning,\n\nhalf past two?' },
    { email: 'p.vogel@vogel.example', text: 'When does it suit?' },
  ]);
});

describe('lists', () => {
  test('the domain of an account that was deleted is named as one that belongs to none', async () => {
    await receive('a', dana);
    const accounts = async () => granted(await app.api(routes.listMessages, { companyId: allMailKey, lite: 1 })).domainCompanyId;
    expect(await accounts()).toMatchObject({ 'marsvik.example': 'marsvik' });
    await app.store.remove('company', 'marsvik');
    expect(await accounts()).toMatchObject({ 'marsvik.example': '' });
  });

  test('a row is a conversation by its headers, never by its subject alone, and pages follow one another', async () => {
    await receive('a', dana, { subject: 'Quote' });
    await receive('other', 'ann@harlow.example', { subject: 'Quote' });
    await receive('b', dana, { subject: 'Changed', inReplyTo: '<a@mail.example>' });
    await receive('c', 'tom@marsvik.example', { inReplyTo: '<b@mail.example>' });
    await receive('last', dana, { noreply: true });
    expect(await rows({ threads: 1 })).toEqual(['last', 'c+b+a', 'other']);
    expect(await rows({ threads: 1, offset: 1, limit: 1 })).toEqual(['c+b+a']);
    expect(await rows({ companyId: 'marsvik' })).toEqual(['last', 'c', 'b', 'a']);
    expect(await rows({ companyId: 'em:ann@harlow.example', by: 'people' })).toEqual(['other']);
    expect(granted(await app.api(routes.readConversation, { id: 'b' })).messages.map(({ id }) => id)).toEqual(['a', 'b', 'c']);
    expect(await app.api(routes.listMessages, { companyId: unmatchedKey, lite: 1 })).toMatchObject({ domainCompany: {}, companies: [] });
    expect(await app.api(routes.listMessages, { companyId: 'marsvik', lite: 1 })).toMatchObject({
      domainCompanyId: { 'marsvik.example': 'marsvik' },
      meEmails: ['me@quill.example'],
      messages: expect.arrayContaining([expect.objectContaining({ id: 'last', noreply: true })]),
    });
  });

  test('tabs, folders, flags, mailboxes, orders and searches each keep their own mail', async () => {
    await app.saveConfig({ inboxFolders: [{ id: 'f', name: 'Later' }] });
    await receive('plain', '"Zorn, Abe" <abe@zorn.example>', { subject: 'Re: Fwd: RE: apples', body: 'The glycol loop is long.' });
    await receive('flagged', dana, { flagColor: '#3b82f6', subject: '' });
    await receive('archived', dana, { inboxArchived: true });
    await receive('done', dana, { inboxDone: true });
    await receive('foldered', dana, { inboxFolder: 'f', flagColor: '#3b82f6' });
    await receive('private', 'bob@yahoo.com', { accountEmail: 'me@gmail.com', date: new Date(app.now()).toISOString() });
    await receive('sent', 'me@quill.example', { dir: 'out', to: dana });
    await app.store.put('email_send', { id: 'draft', status: 'pending', to: dana });
    const cases: [Partial<routes.ListQuery>, string][] = [
      [{ tab: 'received' }, 'private flagged plain'],
      [{ tab: 'sent' }, 'sent'],
      [{ tab: 'archived' }, 'archived'],
      [{ tab: 'all', acct: 'me@quill.example,__presync__' }, 'sent done archived flagged plain'],
      [{ acct: '__none__' }, ''],
      [{ folder: 'f' }, 'foldered'],
      [{ folder: flaggedFolder }, 'foldered flagged'],
      [{ tab: 'received', sort: 'subject' }, 'plain private flagged'],
      [{ tab: 'received', sort: 'sender', reverse: 1 }, 'plain flagged private'],
      [{ q: 'glyc loop' }, 'plain'],
      [{ q: 'seafood foldered' }, 'foldered'],
      [{ q: 'this week' }, 'private'],
      [{ q: 'glycol today' }, ''],
      [{ q: '" OR *' }, ''],
    ];
    // A search does not wait long for the index to take in what was just written.
    await expect.poll(() => rows({ q: 'glycol' })).toEqual(['plain']);
    for (const [query, ids] of cases) expect((await rows(query)).join(' '), JSON.stringify(query)).toBe(ids);
    await receive('named', 'June Hale <june@hale.example>', { subject: 'The May invoice' });
    for (const q of ['June Hale', 'june', 'may invoice']) expect(await rows({ q }), q).toEqual(['named']);
  });

  test('among people, who is no contact has the name on their own mail, or else the one that the user wrote', async () => {
    await receive('a', 'Ann Lee <ann@harlow.example>');
    for (const [id, to] of [
      ['b', 'Annie <ann@harlow.example>'],
      ['c', 'Bo Kim <bo@harlow.example>'],
    ] as const)
      await receive(id, 'me@quill.example', { dir: 'out', to, addr: to.slice(to.indexOf('<') + 1, -1) });
    const { buckets: people } = granted(await app.api(routes.listBuckets, { by: 'people' }));
    expect(people.map(({ name }) => name)).toEqual(['Bo Kim', 'Ann Lee']);
  });

  test('Élodie and Özdemir stand among the others with their letter, not behind Zorn', async () => {
    for (const name of ['Zorn', 'Özdemir', 'Pia', 'Élodie', 'Frank']) await receive(name, `${name} <x@${name.length}.example>`);
    expect(await rows({ sort: 'sender' })).toEqual(['Élodie', 'Frank', 'Özdemir', 'Pia', 'Zorn']);
  });

  test('an account is found as keyboards without its letters write it, in its mail and among those to file under', async () => {
    await app.store.put('company', { id: 'mueller', companyName: 'Hans Müller & Co. KG', companyUrl: 'hm.example' });
    await receive('a', 'Ann <ann@hm.example>');
    for (const q of ['muller', 'Mueller & Co', 'MÜLLER'])
      expect([await rows({ q }), granted(await app.api(routes.findAccounts, { q })).companies.length], q).toEqual([['a'], 1]);
  });

  test('the lookup offers ten accounts, those that begin with the text first', async () => {
    for (const name of ['Walden', 'Alpine', 'Alder', ...Array.from({ length: 12 }, (_, at) => `Zal ${at + 10}`)]) {
      await app.store.put('company', { id: name, companyName: name });
    }
    const names = granted(await app.api(routes.findAccounts, { q: ' AL' })).companies.map(({ name }) => name);
    expect([names.length, ...names.slice(0, 4)]).toEqual([10, 'Alder', 'Alpine', 'Walden', 'Zal 10']);
  });

  test('a message’s own words end before its marked signature, also where it says no goodbye', async () => {
    const html = '<div>Tuesday.</div><div data-zv-sig="1"><b>Elin</b> Hale<br>Quill, +47 22</div><div>P.S. By truck.</div>';
    await receive('a', dana, { html, body: 'Tuesday.\n\n*Elin* Hale\nQuill, +47\n22\n\nP.S. By truck.' });
    await receive('b', dana, { html: '<div class="gmail_signature">Elin</div>', body: 'Elin' });
    const words = async (id: string): Promise<unknown> => granted(await app.api(routes.readMessage, { id })).message.segments?.[0]?.text;
    expect([await words('a'), await words('b')]).toEqual(['Tuesday.\n\nP.S. By truck.', 'Elin']);

    // The other side's program has dropped the mark, and written the link's address and the logo's name.
    await app.saveConfig({ signature: '<b>Elin</b><br><a href="https://quill.example">Quill</a>' });
    const quoted =
      'On Mon, 4 Mar 2024 at 09:00, Me <me@quill.example> wrote:\n> Talk?\n>\n> [image: Logo]\n> *Elin*\n> Quill <https://quill.example>';
    await receive('c', dana, { body: `Yes.\n\n${quoted}` });
    await receive('d', dana, { body: 'Elin – Quill,\n\nthe truck has come.' });
    const { message } = granted(await app.api(routes.readMessage, { id: 'c' }));
    expect(message.segments?.map(({ text }) => text)).toEqual(['Yes.', 'Talk?']);
    expect(await words('d')).toBe('Elin – Quill,\n\nthe truck has come.');

    await receive('outlook', dana, { body: '[cid:a@b]\n\nSee our offer<https://a.example/b> or ask bo@a.example<mailto:bo@a.example>.' });
    expect(await words('outlook')).toBe('See our offer https://a.example/b or ask bo@a.example.');

    await receive('picture', dana, { body: '[cid:image001.png@01DB]', html: '<img src="cid:image001.png@01DB">' });
    await receive('iphone', dana, { body: '\ufffc\n\nThe dock.' });
    expect(granted(await app.api(routes.readMessage, { id: 'picture' })).message.body).toBe('');
    expect(await words('iphone')).toBe('The dock.');
  });

  test('a whole message has its own words, its history, its people, and HTML in which nothing runs', async () => {
    await app.store.put('contact', { id: 'dana', name: 'Dana Castell', email: 'dana@marsvik.example', jobTitle: 'Purchasing' });
    const body = 'Two trucks is right.\n\nOn Mon, 4 Mar 2024 at 09:00, Me <me@quill.example> wrote:\n> How many trucks?';
    const attachments = [{ name: 'a.png', mime: 'image/png', size: 4, cid: 'a', inline: true, b64: 'AAAA' }];
    await receive('a', dana, { body, attachments, html: '<p onclick="x()">Two</p><img src="cid:a"><script>x()</script>' });
    const { message } = granted(await app.api(routes.readMessage, { id: 'a' }));
    expect(message).toMatchObject({
      body: 'Two trucks is right.',
      companyId: 'marsvik',
      segments: [{ text: 'Two trucks is right.' }, { email: 'me@quill.example', text: 'How many trucks?' }],
      attachments: [{ idx: 0, hasFile: true, filed: false }],
      inlineImgs: [{ cid: 'a', b64: 'AAAA' }],
    });
    expect(message.people).toContainEqual({ email: 'dana@marsvik.example', name: 'Dana Castell', jobTitle: 'Purchasing', inDb: true });
    expect(message.bodyHtml).toContain('data:image/png');
    expect(message.bodyHtml).not.toMatch(/script|onclick/);
    expect(await app.api(routes.readMessage, { id: 'nobody' })).toMatchObject({ ok: false });
  });
});

describe('states', () => {
  test('each change shows in the lists and reaches the mailbox once', async () => {
    const messageIds = [(await receive('a', dana, { gmailId: 'g' })).id];
    expect(await buckets()).toEqual(['Marsvik Seafood 1/1']);
    for (const updated of [1, 0]) expect(await app.api(routes.markRead, { messageIds, unread: false })).toEqual({ ok: true, updated });
    expect(await buckets()).toEqual(['Marsvik Seafood 0/1']);
    for (const color of ['#3b82f6', 'var(--red)', '']) await app.api(routes.flagMessages, { messageId: 'a', color });
    await app.api(routes.archiveMessages, { messageId: 'a', archived: true });
    await app.api(routes.markDone, { messageIds, done: true });
    expect(await app.api(routes.deleteMessages, { messageIds, spam: true })).toMatchObject({ told: 'Gmail' });
    expect(await buckets()).toEqual([]);
    await app.api(routes.deleteMessages, { messageIds, undo: true });
    expect(app.store.get('email', 'a')).toMatchObject({ inboxArchived: true, inboxDone: true });
    expect(await rows()).toEqual(['a']);
    expect(written).toEqual(['read a', 'flag a', 'unflag a', 'archive a', 'spam a', 'unspam a']);
  });

  test('what the user answered is never reported as spam, and comes back with the rest', async () => {
    await receive('asked', dana);
    await receive('answer', 'me@quill.example', { dir: 'out', to: dana, inReplyTo: '<asked@mail.example>' });
    const messageIds = ['answer', 'asked'];
    for (const sent of [{ spam: true }, { undo: true }]) await app.api(routes.deleteMessages, { messageIds, ...sent });
    expect(written).toEqual(['delete answer', 'spam asked', 'undelete answer', 'unspam asked']);
  });

  test('unread mail that was filed away counts no more, and is unread still', async () => {
    for (const id of ['a', 'b', 'c']) await receive(id, dana);
    await app.api(routes.archiveMessages, { messageId: 'a', archived: true });
    expect(await app.api(routes.archiveMessages, { messageIds: ['a'], archived: true })).toEqual({ ok: true, updated: 0, changed: [] });
    await app.api(routes.markDone, { messageIds: ['b'], done: true });
    expect(await buckets()).toEqual(['Marsvik Seafood 1/3']);
    expect(granted(await app.api(routes.readMessage, { id: 'a' })).message).toMatchObject({ archived: true, unread: true });
  });

  test('deleting a send of the app’s own deletes its copy in the mailbox', async () => {
    await app.store.put('email_send', {
      id: 'snd_1',
      status: 'sent',
      to: dana,
      messageId: '<copy@mail.example>',
      sentAt: '2024-03-01T10:00:00Z',
    });
    await receive('copy', 'me@quill.example', { dir: 'out', to: dana });
    expect(await app.api(routes.deleteMessages, { messageIds: ['snd_1'] })).toEqual({ ok: true, updated: 1 });
    expect([await rows(), written]).toEqual([[], ['delete snd_1', 'delete copy']]);
    await app.api(routes.deleteMessages, { messageIds: ['snd_1'], undo: true });
    expect(await rows()).toEqual(['snd_1']);
  });

  test('a mail to oneself stands among what was received and what was sent', async () => {
    const own = 'me@quill.example';
    for (const [id, to] of [
      ['note', own],
      ['copy', `${dana}, ${own}`],
    ] as const) {
      await app.store.put('email_send', { id: `snd_${id}`, status: 'sent', to, messageId: `<${id}@mail.example>`, sentAt: '2024-03-01' });
      await receive(id, own, { to });
    }
    expect([await rows({ tab: 'received' }), (await rows({ tab: 'sent' })).toSorted()]).toEqual([['note'], ['snd_copy', 'snd_note']]);
  });

  test('a muted sender’s mail is hidden, and comes back without what was deleted', async () => {
    for (const id of ['a', 'gone']) await receive(id, dana);
    await receive('tom', 'tom@marsvik.example');
    await app.api(routes.deleteMessages, { messageIds: ['gone'] });
    expect(await app.api(senders.muteSender, { email: 'Dana <DANA@marsvik.example>' })).toEqual({ ok: true, hidden: 1 });
    expect(await rows()).toEqual(['tom']);
    expect(await app.api(senders.mutedSenders, {})).toMatchObject({ muted: [{ email: 'dana@marsvik.example' }] });
    expect(await app.api(senders.unmuteSender, { email: 'dana@marsvik.example' })).toEqual({ ok: true, shown: 1 });
    expect(await rows()).toEqual(['tom', 'a']);
    expect(await app.api(senders.muteSender, { email: 'me@quill.example' })).toMatchObject({ ok: false });
  });

  test('a folder learns a sender or a firm from received mail alone, and never a free provider', async () => {
    await app.saveConfig({ inboxFolders: [{ id: 'f', name: 'Later' }] });
    for (const id of ['a', 'b']) await receive(id, dana);
    await receive('tom', 'tom@marsvik.example');
    await receive('free', 'bo@gmail.com');
    await receive('free2', 'ann@gmail.com');
    await receive('own', 'me@quill.example', { dir: 'out', to: dana });
    const assign = (emailId: string, learn: senders.Learn): Promise<unknown> =>
      app.api(senders.assignFolder, { emailId, folderId: 'f', learn });
    expect(await assign('own', 'sender')).toEqual({ ok: true });
    expect(await assign('free', 'domain')).toEqual({ ok: true });
    expect(await assign('a', 'sender')).toEqual({ ok: true, routed: 1 });
    expect(await assign('a', 'domain')).toEqual({ ok: true, routed: 1 });
    expect(app.store.getAll('email_rule').map(({ key, match }) => `${match} ${key}`)).toEqual([
      'address dana@marsvik.example',
      'domain marsvik.example',
    ]);
    expect(await app.api(senders.assignFolder, { emailId: 'a', folderId: 'nowhere' })).toMatchObject({ ok: false });
    // Dana has a rule of her own, and her mail stays where that sends it.
    await app.saveConfig({ inboxFolders: [...(app.loadConfig().inboxFolders ?? []), { id: 'g', name: 'Marsvik' }] });
    await app.api(senders.assignFolder, { emailId: 'tom', folderId: 'g', learn: 'domain' });
    expect(['a', 'b', 'tom'].map((id) => app.store.get('email', id)?.inboxFolder)).toEqual(['f', 'f', 'g']);
  });

  test('a corrected direction holds in every list, with the other party of that side', async () => {
    await receive('copy', 'me@quill.example', { dir: 'in', kind: 'received', to: dana });
    await app.store.put('email_send', {
      id: 'reply',
      status: 'sent',
      kind: 'sent',
      from: dana,
      to: 'me@quill.example',
      sentAt: '2024-03-01',
    });
    expect(await app.api(routes.setDirection, { id: 'copy', direction: 'outbound' })).toEqual({ ok: true });
    expect(await app.api(routes.setDirection, { id: 'reply', direction: 'inbound' })).toEqual({ ok: true });
    expect([await rows({ tab: 'sent' }), await rows({ tab: 'received' })]).toEqual([['copy'], ['reply']]);
    expect(granted(await app.api(routes.readMessage, { id: 'copy' })).message).toMatchObject({ dir: 'out', addr: 'dana@marsvik.example' });
    expect(await app.api(routes.setDirection, { id: 'nobody', direction: 'inbound' })).toMatchObject({ ok: false });
  });

  test('what can’t be done is refused, and changes nothing', async () => {
    await receive('hidden', dana, { inboxHidden: true });
    await app.store.put('email_send', { id: 'went', status: 'sent', to: dana });
    const refused = [
      app.api(routes.markDone, { messageIds: ['nobody'], done: true }),
      app.api(routes.flagMessages, { messageId: 'hidden', color: 'red;background:url(//x)' }),
      app.api(routes.fileMessages, { messageIds: ['hidden'], companyId: 'nobody' }),
      app.api(routes.discardDraft, { id: 'went' }),
      app.api(routes.assignGroup, { companyId: 'marsvik', groupId: 'nobody' }),
    ];
    for (const answer of await Promise.all(refused)) expect(answer).toMatchObject({ ok: false, error: expect.any(String) });
    await app.api(routes.deleteMessages, { messageIds: ['hidden'], undo: true });
    expect(await rows()).toEqual(['went']);
  });
});

describe('filing', () => {
  test('a remembered sender’s waiting mail goes along and the next files itself; no free, own or partner’s domain is learned', async () => {
    await app.store.put('partner', { id: 'fitter', name: 'Fitter', url: 'fitter.example' });
    const senders = { one: 'ann@holding.example', free: 'bob@gmail.com', own: 'joe@quill.example', partner: 'pat@fitter.example' };
    for (const [id, from] of Object.entries({ ...senders, two: 'cy@holding.example', stranger: 'eve@gmail.com' })) await receive(id, from);
    const filed = await app.api(routes.fileMessages, { messageIds: Object.keys(senders), companyId: 'marsvik', learnDomain: true });
    expect(filed).toEqual({ ok: true, updated: 4, learned: 1, partnerDomains: ['fitter.example'], alsoFiled: 1 });
    await receive('next', 'dee@holding.example');
    expect(await rows({ companyId: 'marsvik' })).toEqual(['next', 'two', 'partner', 'own', 'free', 'one']);
    expect(await rows({ companyId: unmatchedKey })).toEqual(['stranger']);
    // It was a mistake.
    await app.store.put('company', { id: 'holding', companyName: 'Holding' });
    const corrected = { messageIds: ['next'], companyId: 'holding', learnDomain: true };
    expect(await app.api(routes.fileMessages, corrected)).toMatchObject({ ok: true, updated: 1, alsoFiled: 2 });
    expect(await rows({ companyId: 'holding' })).toEqual(['next', 'two', 'one']);
  });

  test('what the user answered goes where the conversation is filed, and follows when that is corrected', async () => {
    await app.store.put('company', { id: 'harlow', companyName: 'Harlow' });
    await receive('asked', 'eve@gmail.com');
    const answer = { from: 'me@quill.example', to: 'eve@gmail.com', sentAt: new Date(app.now()).toISOString() };
    await app.store.put('email_send', { id: 'answer', status: 'sent', subject: 'Re: asked', inReplyTo: '<asked@mail.example>', ...answer });
    await app.store.put('email_send', { id: 'other', status: 'sent', subject: 'Something else', ...answer });
    for (const companyId of ['marsvik', 'harlow']) {
      expect(await app.api(routes.fileMessages, { messageIds: ['asked'], companyId })).toMatchObject({ updated: 1 });
      expect([await rows({ companyId }), await rows({ companyId: unmatchedKey })]).toEqual([['answer', 'asked'], ['other']]);
    }
    await receive('more', 'eve@gmail.com', { inReplyTo: '<asked@mail.example>', companyId: 'harlow' });
    await app.api(routes.fileMessages, { messageIds: ['more'], companyId: 'marsvik' });
    expect(await rows({ companyId: 'harlow' })).toEqual(['answer', 'asked']);
  });

  test('a label renames its account, and a blank one only resets the label', async () => {
    const sent = { domain: 'marsvik.example', renameCompany: true, companyId: 'marsvik' };
    expect(await app.api(routes.renameLabel, { ...sent, label: 'Marsvik AS' })).toEqual({
      ok: true,
      domainLabels: { 'marsvik.example': 'Marsvik AS' },
      company: { name: 'Marsvik AS', unchanged: false },
    });
    expect(await app.api(routes.renameLabel, { ...sent, label: ' ' })).toEqual({ ok: true, domainLabels: {} });
    expect(app.store.get('company', 'marsvik')?.companyName).toBe('Marsvik AS');
  });

  test('a label that is its account’s name follows when the account is renamed elsewhere', async () => {
    const domainLabels = { 'marsvik.example': 'Marsvik Seafood', 'other.example': 'Marsvik Seafood' };
    await app.saveConfig({ domainLabels });
    await app.store.patch('company', 'marsvik', { companyName: 'Marsvik AS', name: 'Marsvik AS' });
    await vi.waitFor(() => expect(app.loadConfig().domainLabels).toEqual({ ...domainLabels, 'marsvik.example': 'Marsvik AS' }));
  });

  test('a folder of the mailbox goes on to be mirrored under another name', async () => {
    await app.saveConfig({ inboxFolders: [{ id: 'fld', name: 'Clients', synced: true }] });
    for (const name of ['Buyers', 'Kunden']) await app.api(routes.changeFolders, { action: 'rename', id: 'fld', name });
    expect(app.loadConfig().inboxFolders).toEqual([{ id: 'fld', name: 'Kunden', synced: true, mirrors: 'Clients' }]);
  });

  test('a deleted folder lets its mail and its rules go, a deleted group its companies', async () => {
    const { id } = granted(await app.api(routes.changeFolders, { action: 'create', name: 'Later' })).folder!;
    expect(await app.api(routes.changeFolders, { action: 'create', name: 'later' })).toMatchObject({ ok: false });
    await receive('a', dana, { inboxFolder: id });
    await app.store.put('email_rule', { id: 'rule', kind: 'folderRoute', key: 'dana@marsvik.example', folderId: id });
    expect(await app.api(routes.listBuckets, {})).toMatchObject({ buckets: [], folderBuckets: [{ name: 'Later', total: 1 }] });
    expect(await app.api(routes.changeFolders, { action: 'delete', id })).toEqual({ ok: true, folders: [], released: 1 });
    expect([await buckets(), app.store.count('email_rule')]).toEqual([['Marsvik Seafood 1/1'], 0]);

    const groupId = granted(await app.api(routes.changeGroups, { action: 'create', name: 'Harbor' })).group!.id;
    await app.api(routes.assignGroup, { companyId: 'marsvik', groupId });
    expect(await app.api(routes.listBuckets, {})).toMatchObject({ buckets: [{ group: groupId }] });
    // Newsletters are nobody's, and count in the inbox all the same.
    await receive('news', 'news@shop.example', { mailClass: 'newsletter', listUnsub: '<https://shop.example>' });
    expect(await app.api(routes.listBuckets, { by: 'people' })).toMatchObject({
      buckets: [{ unread: 1 }],
      unreadBuckets: [
        { key: '__bulk__', group: '', unread: 1 },
        { key: 'marsvik', group: groupId, unread: 1 },
      ],
    });
    await app.store.remove('email', 'news');
    expect(await app.api(routes.changeGroups, { action: 'delete', id: groupId })).toMatchObject({ groups: [], released: 1 });
    expect(await app.api(routes.listBuckets, {})).toMatchObject({ buckets: [{ group: '' }] });
  });

  test('an attachment becomes one document, however often it is filed', async () => {
    const file = (name: string) => ({ name, mime: 'text/plain', size: 8, b64: btoa(name) });
    await receive('a', dana, { attachments: [file('plan.txt'), file('quote.txt')] });
    const first = { emailId: 'a', idx: 0, companyId: 'marsvik' };
    const twice = await Promise.all([app.api(routes.fileDocument, first), app.api(routes.fileDocument, first)]);
    expect(twice.map((answer) => granted(answer).already).sort()).toEqual([false, true]);
    const items = [0, 1].map((idx) => ({ emailId: 'a', idx }));
    expect(await app.api(routes.fileDocuments, { companyId: 'marsvik', items })).toEqual({ ok: true, filed: 1, already: 1 });
    // One that is gone keeps none of the others from it.
    const gone = { emailId: 'a', idx: 7 };
    expect(await app.api(routes.fileDocuments, { companyId: 'marsvik', items: [gone, ...items] })).toEqual({
      ok: true,
      filed: 0,
      already: 2,
      left: [gone],
    });
    expect(await app.api(routes.fileDocuments, { companyId: 'marsvik', items: [gone] })).toMatchObject({ ok: false });
    expect(app.store.getAll('document').map(({ entityId, filename }) => `${entityId} ${filename}`)).toEqual([
      'marsvik plan.txt',
      'marsvik quote.txt',
    ]);
    expect(await (await app.request('/api/inbox/attachment?id=a&i=1')).text()).toBe('quote.txt');
    await app.store.put('company', { id: 'harlow', companyName: 'Harlow' });
    const isFiled = async (): Promise<unknown> =>
      granted(await app.api(routes.readMessage, { id: 'a' })).message.attachments?.map(({ filed }) => filed);
    expect(await isFiled()).toEqual([true, true]);
    // The mail belongs to another account, which has none of its files yet.
    await app.api(routes.fileMessages, { messageIds: ['a'], companyId: 'harlow' });
    expect(await isFiled()).toEqual([false, false]);
    expect(await app.api(routes.fileDocument, { ...first, companyId: 'harlow' })).toEqual({ ok: true, already: false });
    expect(await isFiled()).toEqual([true, false]);
  });
});

describe('people', () => {
  test.each([
    ['the account of its domain, before the one in view', { email: 'Tom@marsvik.example', companyId: 'harlow' }, 'Marsvik Seafood'],
    ['the account that the user chose', { email: 'tom@marsvik.example', companyId: 'harlow', explicitHint: true }, 'Harlow'],
    ['a new account for a firm that is not on file', { email: 'tom@mail.new-firm.co.uk' }, 'New Firm'],
    ['a new account called as they sign', { email: 'ida@bergencoldstorage.example' }, 'Bergen Cold Storage'],
    ['a new account called as its mail says', { email: 'tom@new-firm.example', company: 'New Firm & Sons' }, 'New Firm & Sons'],
    ['the account of who else writes from there', { email: 'tom@bakerfoods.example' }, 'Baker'],
    ['a new account where those are at several', { email: 'tom@agency.example' }, 'Agency'],
    ['the account that is named', { email: 'tom@gmail.com', company: 'Harlow Ltd' }, 'Harlow'],
    ['the partner that is named', { email: 'tom@kaya-mail.example', company: 'Kaya Freight Ltd' }, 'Kaya Freight'],
    ['no account for a free address', { email: 'tom@gmail.com' }, ''],
  ])('a new contact goes under %s', async (_, sent, company) => {
    await app.store.put('company', { id: 'harlow', companyName: 'Harlow' });
    await app.store.put('company', { id: 'baker', companyName: 'Baker' });
    await app.store.put('partner', { id: 'kaya', companyName: 'Kaya Freight' });
    await app.store.put('contact', { id: 'ann', email: 'Ann@bakerfoods.example', companyId: 'baker' });
    await app.store.put('contact', { id: 'bo', email: 'bo@agency.example', companyId: 'baker' });
    await app.store.put('contact', { id: 'cy', email: 'cy@agency.example', companyId: 'harlow' });
    const signed = { addr: 'ida@bergencoldstorage.example', dir: 'in', body: 'See you.\n\nIda\nBergen Cold Storage' } as const;
    await app.store.put('email', { id: 'signed', from: signed.addr, ...signed });
    const add = () => app.api(routes.addContact, { name: 'Whitlock, Tom', ...sent });
    expect(await add()).toMatchObject({ already: false, contact: { name: 'Tom Whitlock', company } });
    expect(await add()).toMatchObject({ already: true });
  });

  test.each([
    ['nothing but an address', '', 'Jörg Müller'],
    ['what the address spells', 'Joerg Mueller', 'Jörg Müller'],
    ['a first name', 'Jörg', 'Jörg Müller'],
    ['another name', 'Jo Miller', 'Jo Miller'],
  ])('whoever is added with %s is called as their own mail says', async (_, name, called) => {
    const email = 'joerg.mueller@marsvik.example';
    const mails = { old: `Joerg <${email}>`, new: `"Müller, Jörg" <${email}>`, own: email };
    for (const [at, [id, from]] of Object.entries(mails).entries())
      await app.store.put('email', { id, dir: 'in', from, addr: email, date: `2026-03-0${at + 1}T10:00:00Z` });
    expect(await app.api(routes.addContact, { email, name })).toMatchObject({ contact: { name: called } });
  });

  test('who is added on the personal side takes no place to work, and reaches no colleague', async () => {
    await app.store.put('company', { id: 'gym', companyName: 'Gym', companyUrl: 'gym.example', source: 'inbox_auto' });
    for (const email of ['mum@gmail.com', 'bo@gym.example', 'hello@dentist.example'])
      expect(await app.api(routes.addContact, { email, name: '', mode: 'life' })).toMatchObject({ ok: true });
    expect((await app.store.find('company', { space: 'life' })).map(({ companyName }) => companyName)).toEqual(['Gym', 'Dentist']);
    expect((await app.store.find('contact', { email: 'mum@gmail.com' }))[0]).toMatchObject({ teamSyncOff: true });
  });

  test('an address that one of its records opted out of says so, and a bounce is told when it is linked', async () => {
    await app.store.put('contact', {
      id: 'one',
      firstName: 'Dana',
      lastName: 'Castell',
      email: 'dana@marsvik.example',
      emailIsGuess: true,
      mobile: '503-555-0107',
      workPhone: '503-555-0108',
    });
    await app.store.put('contact', { id: 'two', email: 'd@home.example', altEmail: 'dana@marsvik.example', status: 'opt-out' });
    expect(await app.api(routes.enrichPeople, { emails: ['dana@marsvik.example', 'who@else.example'] })).toMatchObject({
      people: {
        'dana@marsvik.example': { status: 'opt-out', phone: '(503) 555-0107', otherPhones: ['(503) 555-0108'] },
        'who@else.example': null,
      },
      domainCompany: { 'marsvik.example': 'Marsvik Seafood' },
    });
    await receive('bounce', 'mailer-daemon@mail.example', { body: 'Not delivered to <dana@marsvik.example>.' });
    await receive('near', 'mailer-daemon@mail.example', { body: 'Not delivered to <adana@marsvik.example>.' });
    const link = (emailId: string) => app.api(routes.linkContact, { emailId, contactId: 'one' });
    expect(await link('bounce')).toEqual({
      ok: true,
      contactName: 'Dana Castell',
      linkedCount: 1,
      bouncedGuess: true,
      contactEmailIsGuess: true,
    });
    expect(await link('near')).toMatchObject({ bouncedGuess: false });
  });
});
