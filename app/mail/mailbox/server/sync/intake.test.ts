import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { addContact, fileMessages, linkContact, pinMessages, readMessage } from '#mail/inbox/shared/routes.ts';
import { billInMail } from '#mail/life/shared/bill-in-mail.ts';
import { mailIndex, mailReading } from '../door.ts';
import { importRoute } from '../../shared/import.ts';
import type { Email } from '../../shared/message.ts';
import { nobodyAnswers } from '../../shared/no-answer.ts';
import { makeIntake } from './intake.ts';
import { storedMail, type Arrival } from './stored-mail.ts';

test('a mail that was emptied for an erased person stays empty when its mailbox gives it again', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const raw = ['Message-ID: <1@acme.com>', 'From: ann@acme.com', 'To: me@seller.com', 'Subject: The roof', '', 'Red tiles'].join('\r\n');
  const message = app.use(mailReading).parseMessage(Buffer.from(raw));
  const given = { account: 'me@seller.com', isUnread: true, isFlagged: false, receivedAt: new Date() };
  const arrival: Arrival = { message, direction: 'in', handle: { imapUid: '1' }, ...given };
  await makeIntake(app, {}).take(arrival);
  const [mail] = app.store.getAll('email');
  expect(mail).toMatchObject({ subject: 'The roof' });
  await app.store.put('email', { id: mail!.id, erased: true });
  await makeIntake(app, {}).take(arrival);
  expect(app.store.get('email', mail!.id)).not.toHaveProperty('body');
});

test('features hear once of a mail that was stored as the line broke over its files', async () => {
  const heard: string[] = [];
  const app = await startTestApp([...features, { mail: { onInbound: ({ subject = '' }) => heard.push(subject) } }]);
  onTestFinished(() => app.close());
  const raw = ['Message-ID: <1@acme.com>', 'From: ann@acme.com', 'To: me@seller.com', 'Subject: Please stop', '', 'Stop'].join('\r\n');
  const message = app.use(mailReading).parseMessage(Buffer.from(raw));
  const large = [{ index: 0, read: () => Promise.reject(new Error('the line broke')) }];
  const given = { account: 'me@seller.com', isUnread: true, isFlagged: false, receivedAt: new Date() };
  const arrival: Arrival = { message, direction: 'in', handle: { imapUid: '1' }, ...given };
  await expect(makeIntake(app, {}).take({ ...arrival, message: { ...message, large } })).rejects.toThrow('the line broke');
  expect([app.store.count('email'), heard]).toEqual([1, []]);
  for (let time = 0; time < 2; time += 1) await makeIntake(app, {}).take(arrival);
  expect(heard).toEqual(['Please stop']);
});

test('a mail to oneself is received once the inbox gives it, and sent where others got it, whichever copy comes first', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const given = { account: 'me@seller.com', isUnread: true, isFlagged: false, receivedAt: new Date() };
  const directions: unknown[] = [];
  const copies = [
    { direction: 'out', imapMailbox: 'Sent' },
    { direction: 'in', imapMailbox: 'INBOX' },
  ] as const;
  for (const to of ['me@seller.com', 'ann@acme.com, me@seller.com']) {
    for (const order of [copies, copies.toReversed()]) {
      const id = `${directions.length}@seller.com`;
      const raw = [`Message-ID: ${id}`, 'From: me@seller.com', `To: ${to}`, 'Subject: A note', '', 'Call Ann'].join('\r\n');
      const message = app.use(mailReading).parseMessage(Buffer.from(raw));
      for (const { direction, imapMailbox } of [...order, ...order])
        await makeIntake(app, { userEmail: 'me@seller.com' }).take({ message, direction, handle: { imapUid: '1', imapMailbox }, ...given });
      const { dir, inboxUnread } = app.store.getAll('email').find(({ messageId }) => messageId === id)!;
      directions.push([dir, inboxUnread]);
    }
  }
  expect(directions).toEqual([
    ['in', true],
    ['in', true],
    ['out', false],
    ['out', false],
  ]);
});

test('a reply that was saved as a file is on its thread once, also after a mail program sent it under another name', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const reply = {
    direction: 'outbound',
    to: 'Ann <ann@acme.com>',
    contactEmail: 'ann@acme.com',
    subject: 'Re: The roof',
    source: 'eml-export',
  };
  for (const [body, messageId] of [
    ['Red tiles\n\nit is.', '<zv-1@seller.com>'],
    ['Blue ones, then.', '<zv-2@seller.com>'],
  ])
    await app.api(importRoute, { ...reply, body, messageId });
  const raw =
    'Message-ID: <outlook@seller.com>\r\nFrom: me@seller.com\r\nTo: ann@acme.com\r\nSubject: Re: The roof\r\n\r\nME\r\n\r\nMe · Seller\r\nRed tiles\r\nit is.\r\n\r\nOn Mon, Dec 28, 2026 at 9:00 AM Me <me@seller.com> wrote:\r\n> Blue ones, then.';
  const message = app.use(mailReading).parseMessage(Buffer.from(raw));
  const given = { account: 'me@seller.com', isUnread: false, isFlagged: false, receivedAt: new Date() };
  for (const _ of [1, 2])
    await makeIntake(app, { userEmail: 'me@seller.com' }).take({ message, direction: 'out', handle: { imapMailbox: 'Sent' }, ...given });
  expect(app.store.getAll('email').map(({ messageId }) => messageId)).toEqual(['<zv-2@seller.com>', '<outlook@seller.com>']);
});

test('a mail with copies that nobody sees is that of everybody who got it, also where its writer has one in the inbox', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('company', { id: 'acme', companyName: 'Acme' });
  await app.store.put('contact', { id: 'ann', email: 'ann@acme.com', companyId: 'acme' });
  const given = { account: 'me@seller.com', isUnread: true, isFlagged: false, receivedAt: new Date() };
  const copy = (line: string): Arrival['message'] =>
    app.use(mailReading).parseMessage(Buffer.from(`Message-ID: <news>\r\nFrom: me@seller.com\r\n${line}Subject: News\r\n\r\nWe moved`));
  const received: Arrival = { message: copy('To: me@seller.com\r\n'), direction: 'in', handle: { imapMailbox: 'INBOX' }, ...given };
  const sent: Arrival = {
    message: copy('To: me@seller.com\r\nBcc: ann@acme.com, bo@orlick.com\r\n'),
    direction: 'out',
    handle: { imapMailbox: 'Sent' },
    ...given,
  };
  for (const arrival of [received, sent, received, sent]) await makeIntake(app, { userEmail: 'me@seller.com' }).take(arrival);
  expect(app.store.getAll('email')).toMatchObject([{ dir: 'out', addr: 'ann@acme.com', inboxUnread: false }]);
  expect((await app.use(mailIndex).mails()).map(({ acct, dir }) => [acct, dir])).toEqual([['acme', 'out']]);
});

test('a mail that came to a private mailbox and to one for work is one, which is listed at work', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const raw = ['Message-ID: <both@acme.com>', 'From: ann@acme.com', 'To: me@gmail.com, me@seller.com', '', 'Hello'].join('\r\n');
  const message = app.use(mailReading).parseMessage(Buffer.from(raw));
  const given = { message, isUnread: true, isFlagged: false, receivedAt: new Date(), direction: 'in' } as const;
  for (const [imapUid, account] of ['me@gmail.com', 'me@seller.com', 'me@gmail.com'].entries())
    await makeIntake(app, {}).take({ ...given, account, handle: { imapUid } });
  expect(app.store.getAll('email')).toMatchObject([{ accountEmail: 'me@seller.com', imapUid: 1 }]);
});

test('where a sender wants answers to go is kept, unless it is where they wrote from', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.saveConfig({ inboxAutoProvision: true });
  const given = { account: 'me@seller.com', isUnread: true, isFlagged: false, receivedAt: new Date() };
  const bo = 'Bo Lind <bo@lind.example>';
  for (const [from, answers] of [
    ['Website <form-submission@forms.example>', bo],
    ['BO@lind.example', bo],
    ['office@fern.example', 'ann@fern.example'],
  ] as const) {
    const heads = [`Message-ID: <${from.length}@a.example>`, `From: ${from}`, `Reply-To: ${answers}`, 'To: me@seller.com'];
    const message = app.use(mailReading).parseMessage(Buffer.from([...heads, '', 'Call me'].join('\r\n')));
    await makeIntake(app, app.loadConfig()).take({ message, direction: 'in', handle: { imapUid: '1' }, ...given });
  }
  const mails = app.store.getAll('email').map(({ id }) => app.api(readMessage, { id }));
  const replyTo = (await Promise.all(mails)).map((answer) => answer.ok && [answer.message.from, answer.message.replyTo]);
  expect(replyTo.toSorted()).toEqual([
    ['BO@lind.example', undefined],
    ['Website <form-submission@forms.example>', bo],
    ['office@fern.example', 'ann@fern.example'],
  ]);
  // The service behind a website's form is nobody's account; an office whose answers go to a colleague is its firm's.
  expect(app.store.getAll('company').map(({ companyUrl }) => companyUrl)).toEqual(['lind.example', 'fern.example']);
});

test('a bill under a false name leads nobody to pay: the user’s mail server says whose domain sent it', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const given = { account: 'me@seller.com', isUnread: true, isFlagged: false, receivedAt: new Date() };
  const payUrl = (results: string): string | undefined => {
    const link = '<p>Amount due: $412.00</p><a href="https://pay.example/now">Pay now</a>';
    const heads = ['From: Harbor Bank <alerts@harbor.example>', 'Subject: Your payment is due', 'Content-Type: text/html'];
    const raw = [`Authentication-Results: ${results}`, 'Authentication-Results: here; dmarc=pass', ...heads, '', link].join('\r\n');
    const message = app.use(mailReading).parseMessage(Buffer.from(raw));
    return billInMail(storedMail({ message, direction: 'in', handle: { imapUid: '1' }, ...given }))?.payUrl;
  };
  const [none, link] = ['', 'https://pay.example/now'];
  for (const [results, expected] of [
    ['mx.example; dkim=pass header.d=harbor.example; spf=pass; dmarc=pass (p=REJECT) header.from=harbor.example', link],
    ['mx.example; spf=pass smtp.mailfrom=x.example; dkim=none; dmarc=fail action=none header.from=harbor.example', none],
    ['mx.example; spf=pass (x designates; dmarc=pass ) smtp.mailfrom="a; dmarc=pass"@x.example; dmarc=fail', none],
    ['mx.example; spf=fail; dkim=none; dmarc=none', none],
    ['mx.example; spf=fail; dkim=pass header.d=harbor.example', link],
    ['mx.example; none', link],
  ] as const)
    expect([results, payUrl(results)]).toEqual([results, expected]);
});

test('a notice of the app’s own services is filed under the person whom it is about, who gets the answer', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('contact', { id: 'ada', email: 'ada@acme.com' });
  const heads = ['Message-ID: <9@zovira.app>', 'From: "Ada Hale via zovira" <mail@zovira.app>', 'Reply-To: ada@acme.com'];
  const message = app
    .use(mailReading)
    .parseMessage(Buffer.from([...heads, 'To: me@seller.com', 'Subject: A page', '', 'Look'].join('\r\n')));
  const given = { account: 'me@seller.com', isUnread: true, isFlagged: false, receivedAt: new Date() };
  await makeIntake(app, {}).take({ message, direction: 'in', handle: { imapUid: '1' }, ...given });
  const [mail] = app.store.getAll('email');
  expect(mail).toMatchObject({ addr: 'ada@acme.com', fromName: 'Ada Hale', contactId: 'ada' });
  expect(await app.api(readMessage, { id: mail!.id })).toMatchObject({ message: { from: '"Ada Hale" <ada@acme.com>' } });
  expect(await app.api(addContact, { email: 'mail@zovira.app', name: 'Ada Hale' })).toMatchObject({ ok: false });
});

test('an answer to the user is a person’s mail, though the firm’s program marks all that it sends as bulk', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('email_send', { id: 's', messageId: '<asked@seller.com>', status: 'sent', to: 'ann@acme.com' });
  const given = { account: 'me@seller.com', isUnread: true, isFlagged: false, receivedAt: new Date() };
  for (const [id, answered] of Object.entries({ answer: '<asked@seller.com>', news: '<last-issue@acme.com>' })) {
    const headers = [`Message-ID: <${id}@acme.com>`, `In-Reply-To: ${answered}`, 'List-Unsubscribe: <https://acme.com/out>'];
    const message = app.use(mailReading).parseMessage(Buffer.from([...headers, 'From: ann@acme.com', '', 'Yes, four.'].join('\r\n')));
    await makeIntake(app, {}).take({ message, direction: 'in', handle: { imapUid: id }, ...given });
  }
  const classOf = async (id: string): Promise<unknown> => (await app.store.find('email', { messageId: `<${id}@acme.com>` }))[0]?.mailClass;
  expect([await classOf('answer'), await classOf('news')]).toEqual([undefined, 'bulk']);
});

test('what a visitor wrote into a website’s form is their mail, and no notice of a machine', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const visitors = 'From: Ann Lee <ann@acme.com>\n\nMessage Body:\nTwo cold rooms, please.';
  const stored = (from: string, subject: string, replyTo = 'ann@acme.com', text = visitors): Email => {
    const raw = Buffer.from(`From: ${from}\nReply-To: ${replyTo}\nTo: me@seller.com\nSubject: ${subject}\n\n${text}`);
    const given = { account: 'me@seller.com', isUnread: true, isFlagged: false, receivedAt: new Date() };
    return storedMail({ message: app.use(mailReading).parseMessage(raw), direction: 'in', handle: { imapUid: '1' }, ...given });
  };
  const [own, hosted, notice, wish, order, part] = [
    stored('Seller <wordpress@seller.com>', 'New message from your website'),
    stored('noreply@forms.example', 'Contact form submission'),
    stored('noreply@files.example', 'Ann shared a file with you'),
    stored('noreply@forms.example', 'Contact form submission', 'noreply@forms.example'),
    stored('noreply@shop.example', 'Your order is on its way', 'help@acme.com', 'Questions? Use our contact form.'),
    stored('noreply@news.acme.com', 'Your order', 'help@acme.com', 'There is a contact form on each page.'),
  ];
  expect(own).toMatchObject({ addr: 'ann@acme.com', from: '"Ann Lee" <ann@acme.com>', fromName: 'Ann Lee' });
  // Anybody can name another's address in a mail from elsewhere.
  expect(hosted).toMatchObject({ addr: 'noreply@forms.example', replyTo: 'ann@acme.com' });
  expect([own, hosted, notice, wish, order, part].map((mail) => mail && [mail.mailClass, nobodyAnswers(mail)])).toEqual([
    [undefined, false],
    [undefined, false],
    ...[notice, wish, order, part].map(() => ['notification', true]),
  ]);
  // Whatever words a site's maker puts around it, a form lists what was typed.
  const listed = 'Nom :\nAnn Lee\nE-mail :\nann@acme.com\nMessage :\nDeux chambres froides';
  const [foreign, unnamed, passedOn, sold] = [
    stored('noreply@builder.example', 'Nouveau message', 'ann@acme.com', listed),
    stored('wordpress@seller.com', 'Contact form', '', listed),
    stored('Marta <marta@seller.com>', 'Lead', '', `From our contact form, can you call?\n\n${listed}`),
    stored('shop@seller.com', 'New order (1042)', 'ann@acme.com', listed),
  ];
  expect(foreign).toMatchObject({ addr: 'noreply@builder.example', replyTo: 'ann@acme.com' });
  expect(nobodyAnswers(foreign!)).toBe(false);
  expect([unnamed, passedOn, sold].map((mail) => mail?.addr)).toEqual(['ann@acme.com', 'marta@seller.com', 'shop@seller.com']);
  // Two addresses in one field, and no name but the address once more.
  const two = 'Name: ann@acme.com\nE-mail: ann@acme.com, bo@acme.com\nMessage: Hello';
  expect(['ann@acme.com, bo@acme.com', ''].map((answers) => stored('wordpress@seller.com', 'Contact form', answers, two))).toMatchObject([
    { addr: 'ann@acme.com', replyTo: 'ann@acme.com, bo@acme.com' },
    { addr: 'ann@acme.com' },
  ]);
  const inOthers = [
    'お名前：山田 太郎\nメールアドレス：ann@acme.com\nお問い合わせ内容：見積もりをお願いします',
    'Имя: Анна Ли\nЭл. почта: ann@acme.com\nСообщение: Здравствуйте',
  ];
  expect(inOthers.map((text) => stored('wordpress@seller.com', 'Web', '', text)?.fromName)).toEqual(['山田 太郎', 'Анна Ли']);
  // As WordPress and Joomla write by themselves.
  const ofMakers = [
    'From: Ann Lee ann@acme.com\nSubject: Offer\n\nMessage Body:\nTwo cold rooms, please.\n\n-- \nThis is a notification that a contact form was submitted',
    'De : Ann Lee <ann@acme.com>\nObjet : Devis\n\n-- \nCet e-mail a été envoyé via le formulaire de contact de Seller',
    'This is an enquiry email via https://seller.com/ from:\nAnn Lee <ann@acme.com>\n\nTwo cold rooms, please.',
  ];
  expect(ofMakers.map((text) => stored('info@seller.com', 'Offer', 'ann@acme.com', text)?.from)).toEqual([
    '"Ann Lee" <ann@acme.com>',
    '"Ann Lee" <ann@acme.com>',
    'ann@acme.com',
  ]);
  // Portals send what their visitors ask as notices, and with a way out of them.
  const ofPortal = [
    stored('noreply@homes.example', 'Ann Lee wants to tour 12 Fern Street', 'ann@acme.com', 'Saturday, 10 AM'),
    stored('noreply@homes.example', '12 Fern Street', '', listed),
    stored('news@homes.example', 'For you', 'ann@acme.com\nList-Unsubscribe: <https://homes.example/out>', listed),
    stored(
      'news@homes.example',
      'News',
      'ann@acme.com\nList-Unsubscribe: <https://homes.example/out>',
      'Name: Ann Lee\nEmail: ann@acme.com',
    ),
  ];
  expect(ofPortal.map((mail) => nobodyAnswers(mail!))).toEqual([false, false, false, true]);
});

test('a question to the firm’s group address is a person’s mail; a newsletter to it stays one, and the note of an absence is none', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const group = [
    'Precedence: list',
    'List-ID: <sales.seller.com>',
    'List-Unsubscribe: <mailto:leave+1@seller.com>, <https://groups.google.com/a/seller.com/sales>',
  ];
  const storedFrom = (from: string, headers: string[]): Email => {
    const message = app
      .use(mailReading)
      .parseMessage(Buffer.from([...headers, `From: ${from}`, 'To: sales@seller.com', '', 'When will it come?'].join('\r\n')));
    const given = { account: 'me@seller.com', isUnread: true, isFlagged: false, receivedAt: new Date() };
    return storedMail({ message, direction: 'in', handle: { imapUid: '1' }, ...given });
  };
  const newsletter = [...group, 'List-Unsubscribe: <https://news.example/out?to=sales@seller.com>'];
  const absence = ['Precedence: bulk', 'Auto-Submitted: auto-replied'];
  const readReceipt = ['Content-Type: multipart/report; report-type=disposition-notification; boundary=b'];
  const stored = [group, newsletter, newsletter.toReversed(), absence, readReceipt].map((headers) => storedFrom('ann@acme.com', headers));
  expect(stored.map(({ mailClass, listUnsub }) => [mailClass, Boolean(listUnsub)])).toEqual([
    [undefined, false],
    ['bulk', true],
    ['bulk', true],
    ['notification', false],
    ['notification', false],
  ]);
  const inGroupsName = storedFrom(`"'Åse Lee' via Sales" <sales@seller.com>`, [
    ...group,
    'Reply-To: =?utf-8?Q?=C3=85se_Lee?= <ase@acme.com>',
  ]);
  expect(inGroupsName).toMatchObject({ addr: 'ase@acme.com', fromName: 'Åse Lee', from: 'Åse Lee <ase@acme.com>' });
  expect(inGroupsName).not.toHaveProperty('replyTo');
});

test('the next answer of somebody on no record comes to the account that has the conversation, and a pinned one keeps all', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const config = await app.saveConfig({ gmailEmail: 'me@seller.com' });
  for (const id of ['acme', 'lind']) await app.store.put('company', { id, companyName: id, companyUrl: `${id}.example` });
  const given = { account: 'me@seller.com', isUnread: true, isFlagged: false, receivedAt: new Date() };
  const receive = async (id: string, from: string, more: string[] = []): Promise<string> => {
    const headers = [`Message-ID: <${id}@a.example>`, `From: ${from}`, 'To: me@seller.com', ...more];
    const message = app.use(mailReading).parseMessage(Buffer.from([...headers, '', 'Hello'].join('\r\n')));
    await makeIntake(app, config).take({ message, direction: 'in', handle: { imapUid: id }, ...given });
    return (await app.store.find('email', { messageId: `<${id}@a.example>` }))[0]!.id;
  };
  const accountOf = async (id: string): Promise<unknown> =>
    (await app.store.find('email', { messageId: `<${id}@a.example>` }))[0]?.companyId;

  const first = await receive('first', 'ann@gmx.de');
  await app.api(fileMessages, { messageIds: [first], companyId: 'acme' });
  await app.store.put('email_send', { id: 's', messageId: '<mine@a.example>', status: 'sent', to: 'ann@gmx.de', companyId: 'acme' });
  await receive('next', 'ann@gmx.de', ['In-Reply-To: <mine@a.example>', 'References: <first@a.example> <mine@a.example>']);
  await receive('colleague', 'bo@seller.com', ['In-Reply-To: <first@a.example>']);
  await receive('known', 'eva@lind.example', ['In-Reply-To: <first@a.example>']);
  await receive('new', 'ann@gmx.de');
  expect(await Promise.all(['next', 'colleague', 'known', 'new'].map(accountOf))).toEqual(['acme', undefined, 'lind', undefined]);

  await app.api(pinMessages, { companyId: 'acme', msgIds: [await receive('pinned', 'eva@lind.example')] });
  await receive('more', 'eva@lind.example', ['In-Reply-To: <pinned@a.example>']);
  await receive('last', 'eva@lind.example', ['In-Reply-To: <more@a.example>']);
  expect(await accountOf('last')).toBe('acme');

  await app.store.put('contact', { id: 'jan', email: 'jan@lind.example', companyId: 'lind' });
  await app.api(linkContact, { emailIds: [await receive('private', 'jan@gmx.de')], contactId: 'jan' });
  const answer = await receive('second', 'jan@gmx.de', ['In-Reply-To: <private@a.example>']);
  const others = await receive('others', 'kim@gmx.de', ['In-Reply-To: <private@a.example>']);
  expect([answer, others].map((id) => app.store.get('email', id)?.contactId)).toEqual(['jan', undefined]);
});
