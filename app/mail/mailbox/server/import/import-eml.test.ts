import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { _outlookDragToEml, readsLikeMail } from '../../shared/dragged-mail.ts';
import { importEml, type EmlImported } from '../../shared/import.ts';
import { withNamesQuoted } from './bare-names.ts';

test('a message file in Latin-1 that is dropped twice is one mail, with its umlauts; a dragged one is built from its text', async () => {
  const app = await startTestApp(features);
  await app.saveConfig({ userEmail: 'ann@quill.example' });
  await app.store.put('company', { id: 'co-1', companyName: 'Marsvik', companyUrl: 'marsvik.example' });
  const drop = async (raw: string, charset: BufferEncoding = 'latin1') =>
    (await (await app.request(importEml.path, { method: 'POST', body: new Uint8Array(Buffer.from(raw, charset)) })).json()) as EmlImported;

  const raw =
    'From: =?iso-8859-1?Q?J=F6rg?= <j@marsvik.example>\nTo: ann@quill.example\nSubject: K\xfchlraum\nMessage-ID: <1@m>\nContent-Type: text/plain; charset=iso-8859-1\n\nGr\xfc\xdfe';
  const { id } = await drop(raw);
  await app.store.patch('email', id, { inboxArchived: true });
  expect(await drop(raw)).toMatchObject({ duplicate: true, dupId: id, unarchived: true, companyName: 'Marsvik' });
  expect(app.store.getAll('email')).toMatchObject([{ subject: 'Kühlraum', body: 'Grüße', fromName: 'Jörg', inboxArchived: false }]);

  const text = 'FROM: ann@quill.example\nSent: Monday, March 2, 2026 9:30 AM\nTo: Bo <bo@other.example>\nSubject: Süd\n\nHello';
  expect([readsLikeMail(text), readsLikeMail(`${'\n'.repeat(60)}Subject: late`)]).toEqual([true, false]);
  const dragged = await drop(_outlookDragToEml('', text).raw, 'utf8');
  expect(app.store.get('email', dragged.id)).toMatchObject({
    dir: 'out',
    contactEmail: 'bo@other.example',
    subject: 'Süd',
    date: new Date('2026-03-02T09:30').toISOString(),
  });
  // As Apple's and a German mail program put it on a drag; the mailbox has brought it already.
  const stored = {
    messageId: '<9@m>',
    dir: 'in',
    addr: 'jo@marsvik.example',
    subject: 'Angebot',
    date: '2026-03-02T09:02:41.000Z',
  } as const;
  await app.store.put('email', { id: 'm9', ...stored, from: 'Jo <jo@marsvik.example>' });
  for (const drag of [
    'From: Jo <jo@marsvik.example>\nSubject: Angebot\nDate: March 2, 2026 at 10:02:41 AM GMT+1\nTo: Ann <ann@quill.example>\n\nHallo',
    'Von: Jo <jo@marsvik.example>\nDatum: Montag, 2. März 2026 um 10:02 MEZ\nAn: Ann <ann@quill.example>\nBetreff: Angebot\n\nHallo',
  ]) {
    expect(readsLikeMail(drag)).toBe(true);
    expect(await drop(_outlookDragToEml('', drag).raw, 'utf8')).toMatchObject({ id: 'm9', duplicate: true, dupVia: 'signature' });
  }
  // As Outlook writes people of a company's directory.
  await app.saveConfig({ userName: 'Ann Quill' });
  for (const [people, dir] of [
    ['From: Smith, Jo <jo@marsvik.example>\nTo: Quill, Ann; Bo Kim <bo@other.example>', 'in'],
    ['From: Quill, Ann\nTo: Smith, Jo <jo@marsvik.example>; Bo Kim <bo@other.example>', 'out'],
  ] as const) {
    const { id: logged, party } = await drop(
      _outlookDragToEml('', `${people}\nSent: March 3, 2026 9:30 AM\nSubject: Terms\n\nHi`).raw,
      'utf8',
    );
    expect(party).toEqual({ email: 'jo@marsvik.example', name: 'Jo Smith' });
    expect(app.store.get('email', logged)).toMatchObject({ dir, companyId: 'co-1' });
  }
  expect(readsLikeMail('De: Boston\nA: Denver')).toBe(false);

  const saved = (at: number): string => `From: Jo <jo@marsvik.example>\r\nSubject: Saved ${at}\r\nMessage-ID: <s${at}@m>\r\n\r\nHello`;
  const asSaved = [`\ufeff${saved(0)}`, `\r\n\r\n${saved(1)}`, saved(2).replaceAll('\n', ''), saved(3)];
  for (const [at, file] of asSaved.entries())
    expect(await drop(at === 3 ? `\ufeff${file}` : file, at === 3 ? 'utf16le' : 'utf8')).toMatchObject({
      subject: `Saved ${at}`,
      companyName: 'Marsvik',
    });
  const cyrillic =
    'From: jo@marsvik.example\nSubject: \xc4\xee\xe3\xee\xe2\xee\xf0\nContent-Type: text/plain; charset=windows-1251\n\n\xcf';
  expect(await drop(cyrillic)).toMatchObject({ subject: 'Договор' });
  expect(await drop('no mail')).toMatchObject({ ok: false });
  await app.close();
});

test.each([
  [
    'Lee, Ann <a@b.example>; Bo Kim; García Orr, Eva (DE) <e@b.example>',
    '"Lee, Ann" <a@b.example>; Bo Kim; "García Orr, Eva (DE)" <e@b.example>',
  ],
  ['Bo Kim, Jo Hale <jo@b.example>, "Lee, Ann" <a@b.example>, Team: Al <al@b.example>;', ''],
])('the people of %j stay whole', (line, quoted) => expect(withNamesQuoted(line)).toBe(quoted || line));
