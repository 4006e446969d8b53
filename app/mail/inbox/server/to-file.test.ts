import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { unwrapped } from '#mail/mailbox/shared/reading/plain-body.ts';
import { extractQuestions, readQaDraft, saveQaDraft } from '../shared/qa.ts';
import { fileMessages, listBuckets, listMessages } from '../shared/routes.ts';
import { mailToFile, tagDomain } from '../shared/to-file.ts';

test('three senders of one company make one card; filed with Remember, all their mail moves and the next files itself', async () => {
  const app = await startTestApp(features);
  await app.store.put('company', { id: 'river', companyName: 'River Stone Group' });
  const mail = (id: string, from: string, more: object = {}): Promise<unknown> =>
    app.store.put('email', { id, dir: 'in', from, subject: id, date: '2026-03-01T10:00:00.000Z', ...more });
  await mail('a', 'Ann <ann@riverstone.example>');
  await mail('b', 'Bo <bo@riverstone.example>');
  await mail('c', 'Cy <cy@mail.riverstone.example>', { date: '2026-03-02T10:00:00.000Z' });
  await mail('d', 'Di <di@gmail.com>');
  await mail('e', 'Ed <ed@other.example>', { inboxArchived: true });
  await app.saveConfig({ userEmail: 'me@quill.example' });
  await mail('colleague', 'Kim <kim@quill.example>');
  const read = async () => {
    const answer = await app.api(mailToFile, {});
    if (!answer.ok) throw new Error('not read');
    return answer;
  };
  const { companies, people } = await read();
  expect(companies).toMatchObject([
    {
      dom: 'riverstone.example',
      count: 3,
      latest: '2026-03-02T10:00:00.000Z',
      sg: { id: 'river', why: 'Its name matches riverstone.example' },
    },
  ]);
  expect([companies[0]?.senders.length, people.map(({ addr }) => addr)]).toEqual([3, ['di@gmail.com']]);
  expect(await app.api(listBuckets, {})).toMatchObject({ toFile: 4 });

  const filed = await app.api(fileMessages, { messageIds: ['a', 'd'], companyId: 'river', learnDomain: true });
  expect(filed).toMatchObject({ updated: 2, learned: 1 });
  await mail('f', 'New <new@riverstone.example>');
  await mail('g', 'Di <di@gmail.com>');
  const later = await read();
  expect([later.companies, later.people.length]).toEqual([[], 1]);

  await mail('h', 'Vi <vi@fernhill.example>');
  await mail('n', 'News <news@mail.fernhill.example>');
  const sent = { messageId: '<s@quill.example>', from: 'me@quill.example', to: 'vi@fernhill.example', subject: 'Hello' };
  const at = '2026-03-02T10:00:00.000Z';
  await app.store.put('email_send', { id: 'snd_s', status: 'sent', contactEmail: sent.to, sentAt: at, ...sent });
  await app.store.put('email', { id: 'copy', dir: 'out', addr: sent.to, date: at, ...sent });
  expect(await app.api(tagDomain, { domain: 'gmail.com', companyId: 'river' })).toMatchObject({ ok: false });
  expect(await app.api(tagDomain, { domain: 'Fernhill.example', companyId: 'river' })).toEqual({ ok: true, filed: 3 });
  expect(app.store.get('email', 'copy')?.companyId).toBe('river');
  await mail('i', 'Vi <vi@fernhill.example>');
  expect((await read()).companies).toEqual([]);
  await app.close();
});

test('a firm is known by its name as its domain spells it, and remembered whole by the mail of one of its parts', async () => {
  const app = await startTestApp(features);
  const names = { mueller: 'Müller Maschinenbau GmbH', gross: 'Groß & Partner', bosk: 'Robert Bosk KG', bosk2: 'Bosk Iberia' };
  for (const [id, companyName] of Object.entries(names)) await app.store.put('company', { id, companyName });
  const mail = (id: string, from: string): Promise<unknown> =>
    app.store.put('email', { id, dir: 'in', from, subject: id, date: '2026-03-01T10:00:00.000Z' });
  const waiting = async (): Promise<unknown> => {
    const answer = await app.api(mailToFile, {});
    return answer.ok && Object.fromEntries(answer.companies.map(({ dom, sg }) => [dom, sg?.id]));
  };
  const file = (id: string, companyId: string): Promise<unknown> =>
    app.api(fileMessages, { messageIds: [id], companyId, learnDomain: true });
  await mail('a', 'Jo <jo@mueller-maschinenbau.example>');
  await mail('b', 'Al <al@gross-partner.example>');
  await mail('c', 'Bo <bo@grossundpartner.example>');
  expect(await waiting()).toEqual({
    'mueller-maschinenbau.example': 'mueller',
    'gross-partner.example': 'gross',
    'grossundpartner.example': undefined,
  });

  await mail('d', 'Di <di@de.bosk.example>');
  await mail('e', 'Ed <ed@bosk.example>');
  await mail('f', 'Help <help@bosk.desk.example>');
  await mail('g', 'Help <help@other.desk.example>');
  expect(await file('d', 'bosk')).toMatchObject({ learned: 1, alsoFiled: 1 });
  expect(await file('f', 'bosk')).toMatchObject({ learned: 1, alsoFiled: 0 });
  // Its Spanish part is an account of its own, and takes nothing away from the firm.
  await mail('h', 'Eva <eva@es.bosk.example>');
  await file('h', 'bosk2');
  for (const [id, from] of Object.entries({ i: 'eli@es.bosk.example', j: 'fay@bosk.example' })) await mail(id, from);
  const { messages = [] } = { ...(await app.api(listMessages, { companyId: 'bosk2' })) } as { messages?: { id: string }[] };
  expect(messages.map(({ id }) => id).toSorted()).toEqual(['h', 'i']);
  expect(Object.keys((await waiting()) as object)).toContain('desk.example');

  // It was a mistake.
  await mail('k', 'Gil <gil@shop.gross.example>');
  await file('k', 'mueller');
  await file('k', 'gross');
  await mail('l', 'Gil <gil@shop.gross.example>');
  expect(await app.api(listMessages, { companyId: 'gross' })).toMatchObject({ total: 2 });
  await app.close();
});

test('the answers to a mail’s questions survive, and one mail’s don’t touch another’s', async () => {
  const app = await startTestApp(features);
  const cats = [{ cat: 'Security', items: [{ q: 'Where?', a: 'In Oslo' }] }];
  await app.api(saveQaDraft, { key: 'm1', companyId: '', subject: '', cats });
  expect(await app.api(readQaDraft, { key: 'm1' })).toEqual({ ok: true, draft: { cats } });
  expect(await app.api(readQaDraft, { key: 'm2' })).toEqual({ ok: true });
  await app.close();
});

const mailText = `Hi Elin,
Security
• Where is the data stored
3. Country needs etc
24/7 support?
2) 2024 pricing?
Thanks for all of this, we look forward to reading your answers by the end of the coming week`;
test.each([
  [
    false,
    [
      ['Security', 'Where is the data stored'],
      ['Country needs etc', '24/7 support?', '2024 pricing?'],
    ],
  ],
  [
    true,
    [['', 'Hi Elin,', 'Security', 'Where is the data stored', 'Country needs etc', '24/7 support?', '2024 pricing?', expect.any(String)]],
  ],
])('questions are taken out of a mail; highlighted: %s', (isPassage, found) => {
  expect(extractQuestions(mailText, isPassage).map(({ cat, qs }) => [cat, ...qs])).toEqual(found);
});

test('a question that a mail program broke over two lines is one, and lines of the sender’s own stay lines', () => {
  const broken = `Hi Elin,

before our board meets on Monday we need to know the following:

1. Can you confirm whether the loggers are certified for the transport of
   pharmaceutical goods under GDP?
2. What does the yearly calibration cost, and is the shipping to the lab in
   Oslo part of that price?

*Yards*
And could you tell us whether the gateway works in a yard without any
mobile reception?
https://meet.example/dana?from=a-very-long-address-that-no-mail-program-breaks-into-two-lines`;
  expect(extractQuestions(unwrapped(broken), false)).toEqual([
    {
      cat: '',
      qs: [
        'Can you confirm whether the loggers are certified for the transport of pharmaceutical goods under GDP?',
        'What does the yearly calibration cost, and is the shipping to the lab in Oslo part of that price?',
      ],
    },
    { cat: 'Yards', qs: ['And could you tell us whether the gateway works in a yard without any mobile reception?'] },
  ]);
  const polite = 'Vielen Dank für Ihr Angebot. Wir haben noch Fragen:\nIst die Montage enthalten?\n\nI. Warranty\nHow long is it?';
  expect(extractQuestions(polite, false).map(({ cat }) => cat)).toEqual(['', 'I. Warranty']);
  const own = 'Data residency and the place of every backup of our records\nNames of those who may read them\nWho signs?';
  expect(unwrapped(own)).toBe(own);
});
