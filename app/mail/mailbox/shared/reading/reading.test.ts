import { expect, test } from 'vitest';
import { workedMs } from '#core/shared/testing.ts';
import { _ebBoundaryAt, _ebParseHeaderWho } from './boundary.ts';
import { _ebHeaderBlockEnd } from './header-block.ts';
import { _fixMojibake } from './mojibake.ts';
import { _ebExtractWho } from './names.ts';
import { _bodyCarriesQuote } from './quote.ts';
import { plainSubject } from './languages.ts';
import { quoteStart } from './quoted-lines.ts';
import { _emailThreadSegments } from './segments.ts';
import { _capPickTitleOrg, _sigTitleLine, _titleNotTheirs, _zvFooterless } from './signature.ts';

test('a body that quotes its thread is known by each program’s way of quoting', () => {
  const quoting = [
    'Hi\n<h4>Conversation history</h4>',
    'Threaded by zovira',
    '----- Original Message -----',
    'On Mon, 5 Jan 2026, Ann Lee <ann@harlow.example> wrote:\n> Hi',
    '<div class=gmail_quote>',
    'From: Ann\r\n\r\n  Sent: Monday',
    'Ja.\n\nVon: Ann Lee <ann@harlow.example>\nGesendet: Montag\nAn: Bo\nBetreff: Tore',
  ];
  expect(quoting.filter((body) => !_bodyCarriesQuote(body))).toEqual([]);
  expect(['', 'From: the desk of Ann\nFrom: Bo', 'On and on, she wrote a lot'].filter(_bodyCarriesQuote)).toEqual([]);
});

test.each<[string, number]>([
  ['From: Ann\nTo: Bo\nSubject: Hi\n\nText', 4],
  ['From:\nAnn Lee\nSent: Monday\nText', 3],
  ['From: Ann\nText', -1],
  ['To: Bo\nSubject: Hi\nText', -1],
  ['From: Ann <ann@harlow.example>\nTo: Bo Kay; Lena\n Fox\nCc: Kim,\n Pat\n\nText', 6],
])('%j has its headers end at %i', (text, end) => expect(_ebHeaderBlockEnd(text.split('\n'), 0)).toBe(end));

test.each<[string, object, number]>([
  ['Ann Lee Sent harlow · 2026-01-05 9:30', { who: 'Ann Lee', date: '2026-01-05 9:30' }, 1],
  [
    'Ann Lee → Bo Kay, ann@harlow.example and many others who are on this mail\n\nharlow • 2026-01-05',
    { who: 'Ann Lee', date: '2026-01-05' },
    3,
  ],
  ['Lee, Ann → Bo\nBo Kay\n\nharlow ·\n2026-01-05', { who: 'Ann Lee', date: '2026-01-05' }, 5],
  [
    'On Mon, Jan 5, 2026 at 9:30 AM Ann Lee <Ann@Harlow.example> wrote:',
    { who: 'Ann Lee', date: 'Mon, Jan 5, 2026 at 9:30 AM', email: 'ann@harlow.example' },
    1,
  ],
  ['On Tuesday, İlker İnan <ann@harlow.example> wrote:', { who: 'İlker İnan', date: 'Tuesday' }, 1],
  ['On Tuesday, Ann Lee [mailto:ann@harlow.example] wrote:', { who: 'Ann Lee', date: 'Tuesday', email: 'ann@harlow.example' }, 1],
  ['On Mon, 5 Jan 2026, 09:30 Ann Lee, <ann@harlow.example> wrote:', { who: 'Ann Lee', date: 'Mon, 5 Jan 2026, 09:30' }, 1],
  ['On 5 Jan 2026, ann@harlow.example wrote:', { who: 'ann@harlow.example', date: '5 Jan 2026' }, 1],
  [
    'On Mon, Jan 5, 2026 at 9:30\u202fAM <ann@harlow.example> wrote:',
    { who: 'ann@harlow.example', date: 'Mon, Jan 5, 2026 at 9:30\u202fAM' },
    1,
  ],
  [
    'On Mon, Jan 5, 2026 at 9:30 AM Jan van der Berg <jan@harlow.example> wrote:',
    { who: 'Jan van der Berg', date: 'Mon, Jan 5, 2026 at 9:30 AM' },
    1,
  ],
  [
    'On 5 Jan 2026 at 09:30:00 GMT+1, O’Brien, Peter <peter@harlow.example> wrote:',
    { who: 'Peter O’Brien', date: '5 Jan 2026 at 09:30:00 GMT+1' },
    1,
  ],
  ['Am 5. Januar 2026 09:30:00 MEZ schrieb Ann Lee <ann@harlow.example>:', { who: 'Ann Lee', date: 'Am 5. Januar 2026 09:30:00 MEZ' }, 1],
  [
    'Am Montag, 5. Januar 2026 um 09:30:00 MEZ hat Ann Lee <ann@harlow.example> Folgendes geschrieben:',
    { who: 'Ann Lee', date: 'Am Montag, 5. Januar 2026 um 09:30:00 MEZ' },
    1,
  ],
  ['On Mon, 5 Jan 2026 09:30:00 +0100 (CET), Ann Lee wrote:', { who: 'Ann Lee', date: 'Mon, 5 Jan 2026 09:30:00 +0100 (CET)' }, 1],
  ['Am 05.01.26 um 09:30 schrieb Müller & Söhne:', { who: 'Müller & Söhne', date: 'Am 05.01.26 um 09:30' }, 1],
  [
    '---------- Forwarded message ---------\nFrom: Lee, Ann [mailto:ann@harlow.example]\nDate: Monday\nSubject: Hi\n\nText',
    { who: 'Lee, Ann', date: 'Monday', email: 'ann@harlow.example' },
    5,
  ],
  ['From: "Ann Lee" <ann@harlow.example>\nSent: Monday\nTo: Bo\n\nText', { who: 'Ann Lee', date: 'Monday' }, 4],
  [
    '*From: *Ann Lee <ann@harlow.example>\n*Date: *Monday, 5 Jan 2026\n*Subject: *Hi\n\nText',
    { who: 'Ann Lee', date: 'Monday, 5 Jan 2026' },
    4,
  ],
  ['Ann Lee <ann@harlow.example> schrieb am Mo. 5. Jan. 2026 um 9:30:', { who: 'Ann Lee', date: 'am Mo. 5. Jan. 2026 um 9:30' }, 1],
  ['From: Ann Lee [ann@harlow.example]\nSent: Monday\nTo: Bo\n\nText', { who: 'Ann Lee', email: 'ann@harlow.example' }, 4],
])('%j opens a quoted message', (text, sender, contentStart) => {
  const lines = text.split('\n');
  expect(_ebBoundaryAt(lines, 0)).toEqual({ at: 0, contentStart });
  expect(_ebParseHeaderWho(lines, 0)).toMatchObject(sender);
});

test.each(['Ann Lee\n\n\n\nharlow · 2026-01-05', 'Lee, Ann\nHead of Sales\nharlow ·\n2026-01-05', 'See you on Monday', ''])(
  '%j opens none',
  (text) => {
    expect(_ebBoundaryAt(text.split('\n'), 0)).toBeUndefined();
  },
);

test.each([
  ['"Lee, Ann" <ann@harlow.example>', 'Ann Lee'],
  ['sales <Sales@harlow.example>', 'sales@harlow.example'],
  ["Peter O'Brien <peter@harlow.example>", "Peter O'Brien"],
  ['Maria de la Cruz <maria@harlow.example>', 'Maria de la Cruz'],
  ['Ann Lee, PhD <ann@harlow.example>', 'Ann Lee, PhD'],
  ['Harlow & Co. <info@harlow.example>', 'Harlow & Co.'],
  ['Harlow & Sons Roofing;', 'Harlow & Sons Roofing'],
  ['sales@harlow.example <sales@harlow.example> Im Auftrag von Ann Lee', 'Ann Lee'],
  ['sales@harlow.example [mailto:sales@harlow.example]On Behalf Of Ann Lee', 'Ann Lee'],
])('%s is from %s', (from, who) => expect(_ebExtractWho(from)).toBe(who));

test('a mail’s text falls into the messages of its thread, each without its signature', () => {
  const body = `Thanks! That works for us.

Best regards,
Ann Lee
Head of Sales | Harlow

On Mon, Jan 5, 2026 at 9:30 AM Bo Kay <bo@quill.example>
wrote:
> Shall we say Monday?
>
> On Sun, Jan 4, 2026 Ann Lee <ann@harlow.example> wrote:
>> When can you come?`;
  expect(_emailThreadSegments(body, 'Ann Lee')).toEqual([
    { who: 'Ann Lee', date: '', email: '', text: 'Thanks! That works for us.', cut: true },
    { who: 'Bo Kay', date: 'Mon, Jan 5, 2026 at 9:30 AM', email: 'bo@quill.example', text: 'Shall we say Monday?' },
    { who: 'Ann Lee', date: 'Sun, Jan 4, 2026', email: 'ann@harlow.example', text: 'When can you come?' },
  ]);
});

test.each([
  'Best regards,\nAnn Lee\nHead of Operations | Harlow & Co.\nT: +353 1 234 5678',
  'Best,\nAnn Lee\nThe Harlow Roofing Company of Oregon, Inc.\n555-010-2030',
  'Best, Ann\nHead of Sales\n555-010-2030',
  'Viele Grüße Ann Lee\nVertrieb\n+49 30 123456',
])('a signature may begin with a name beside the sign-off, and hold a firm with a full stop: %j', (signature) =>
  expect(_emailThreadSegments(`That works for us.\n\n${signature}`, 'Ann Lee')[0]?.text).toBe('That works for us.'),
);

test('whoever is called Heike or Hiro greets nobody with the name below a letter', () => {
  const signature =
    'Viele Grüße\nHeike Lange\n+49 30 123456\nOur office is closed between the years, from Christmas to the sixth of January.';
  expect(_emailThreadSegments(`That works for us.\n\n${signature}`, 'Heike Lange')[0]?.text).toBe('That works for us.');
});

test.each([
  'You’re receiving this because we’ve been in contact. Reply with\n> “unsubscribe” and we’ll take you off this list.',
  'You asked for our prices. Unsubscribe <https://quill.example/u?c=abc>.',
])('how to be taken off a list is no part of the conversation that quotes it: %j', (footer) => {
  const head = 'On Mon, Jan 5, 2026 at 9:30 AM Bo Kay <bo@quill.example> wrote:';
  const said = (quoted: string): string[] =>
    _emailThreadSegments(`Yes. Unsubscribe.\n\n${head}\n> ${quoted}${footer}`, 'Ann Lee').map(({ text }) => text);
  expect(said('Monday?\n>\n> ')).toEqual(['Yes. Unsubscribe.', 'Monday?']);
  expect(said('Monday?\n>\n> People on this email\n> Bo Kay\n> Threaded by zovira\n>\n> ')).toEqual(['Yes. Unsubscribe.', 'Monday?']);
});

test('headers may stand without their colons', () => {
  const body =
    'Yes.\n\n------ Original Message ------\nFrom "Ann Lee" <ann@harlow.example>\nTo "Bo"\nDate 5 Jan 2026\nSubject Gates\n\nFour?';
  expect(_emailThreadSegments(body, 'Bo Kay')).toEqual([
    { who: 'Bo Kay', date: '', email: '', text: 'Yes.' },
    { who: 'Ann Lee', date: '5 Jan 2026', email: 'ann@harlow.example', text: 'Four?' },
  ]);
});

const bo = 'On Mon, Jan 5, 2026 at 9:30 AM Bo Kay <bo@quill.example> wrote:';
const full = 'We would like to know whether the second cold room can be built in';
test.each([
  ['below a quote', `${bo}\n> Monday?\n\nYes.`, 'Yes.', 'Monday?'],
  [
    'between quotes',
    `See below.\n\nBest,\nAnn\n\n${bo}\n> Monday?\nYes.\n> At nine?\n\nAt ten.`,
    'See below.\n\nYes.\n\nAt ten.',
    'Monday?\n\nAt nine?',
  ],
  ['below a quote whose heading is quoted too', `> ${bo}\n>\n> Monday?\n\nYes.`, 'Yes.', 'Monday?'],
  ['above a quote that lost a mark', `Yes.\n${bo}\n> ${full}\nspring\n> too.`, 'Yes.', `${full}\nspring\ntoo.`],
  [
    'above a heading that is wrapped in its address',
    'Yes.\nOn Mon, Jan 5, 2026 Bo Kay <\nbo@quill.example\n> wrote:\n> Monday?',
    'Yes.',
    'Monday?',
  ],
  [
    'above a long heading',
    `Yes.\nOn Mon, Jan 5, 2026, ${'for the office, '.repeat(40)}\nand the yard,\nBo Kay <bo@quill.example>\nwrote:\n> Monday?`,
    'Yes.',
    'Monday?',
  ],
  ['above a drawn line', `Yes.\n\n${'_'.repeat(32)}\nFrom: Bo Kay\nSent: Monday\nTo: Ann\n\nMonday?`, 'Yes.', 'Monday?'],
  ['above a heading between lines', `Yes.\n\n---- ${bo.slice(0, -1)} ----\n\nMonday?`, 'Yes.', 'Monday?'],
  [
    'above a heading that the quote follows on its line',
    `Yes.\n\nYahoo Mail: Search, Organize, Conquer \n \n  ${bo.replace(' <', '<')}   Monday?  `,
    'Yes.',
    'Monday?',
  ],
  ['above the name of its program', `Yes.\n\nSent from Outlook for iOS\n\n${bo}\n> Monday?`, 'Yes.', 'Monday?'],
  ['that begins as a heading does', `On 5 May we ship\n${bo}\n> When?`, 'On 5 May we ship', 'When?'],
])('an answer %s is its writer’s', (_, body, own, quoted) => {
  expect(_emailThreadSegments(body, 'Ann Lee').map(({ who, text }) => [who, text])).toEqual([
    ['Ann Lee', own],
    ['Bo Kay', quoted],
  ]);
  expect(_bodyCarriesQuote(body)).toBe(true);
});

const ann = 'Ann Lee <ann@harlow.example>';
test.each([
  `Am Mo., 5. Jan. 2026 um 9:30 Uhr schrieb Ann Lee <\nann@harlow.example>:`,
  'Am 05.01.26 um 09:30 schrieb Ann Lee:',
  `Le lun. 5 janv. 2026 à 09:30, ${ann} a\nécrit :`,
  'El lun, 5 ene 2026 a las 9:30, Ann Lee (<ann@harlow.example>) escribió:',
  `Il giorno lun 5 gen 2026 alle ore 09:30 ${ann} ha scritto:`,
  `pon., 5 sty 2026 o 09:30 ${ann} napisał(a):`,
  `пн, 5 янв. 2026 г. в 09:30, ${ann}:`,
  `${ann} 于2026年1月5日周一 09:30写道：`,
  `${ann}, 5 Oca 2026 Pzt, 09:30 tarihinde şunu\nyazdı:`,
  `\u202bבתאריך יום ב׳, 5 בינו׳ 2026 ב-9:30 מאת \u202aAnn Lee\u202c\u200f <\u202aann@harlow.example\u202c\u200f>:\u202c`,
  `Kimden: ${ann}\nGönderildi: 5 Ocak 2026 Pazartesi 09:30\nKime: Bo\nKonu: Kapılar`,
  `Von: ${ann}\nGesendet: Montag, 5. Januar 2026 09:30\nAn: Bo\nBetreff: Tore`,
  `Gesendet: Montag, 5. Januar 2026 um 9:30 Uhr\nVon: ${ann}\nAn: Bo\nBetreff: Tore`,
  `De : ${ann}\nEnvoyé : lundi 5 janvier 2026 09:30\nÀ : Bo\nObjet : Portes`,
  `-----Original-Nachricht-----\nBetreff: Tore\nDatum: 2026-01-05T09:30:00+0100\nVon: "Ann Lee" <ann@harlow.example>\nAn: Bo`,
  `-------- Weitergeleitete Nachricht --------\nBetreff: \tTore\nDatum: \tMon, 5 Jan 2026\nVon: \t${ann}`,
])('%j begins what Ann wrote, whatever the language', (heading) => {
  const body = `Vier.\n\nMit freundlichen Grüßen\nBo Kay\n\n${heading}\n\n> Wie viele Tore?`;
  expect(_emailThreadSegments(body, 'Bo Kay').map(({ who, text }) => [who, text.replace(/^> /, '')])).toEqual([
    ['Bo Kay', 'Vier.'],
    ['Ann Lee', 'Wie viele Tore?'],
  ]);
  expect(quoteStart(body)).toBe(body.indexOf(heading));
});

test.each([
  'We need a truck.\n\nFrom: Boston\nTo: Denver\nDate: 12 May\n\nCan you do it?',
  'I like the plan.\nOn this I agree with what Peter wrote\nand we go on.',
  'Hello,\nOn your website you wrote:\n"Free delivery".\nDoes it hold for us?',
  'Hello,\nOn Monday we wrote:\n"Delivery by Friday".\nDoes it hold?',
  'We need:\n--\nA: 40 seats\nB: 80 seats',
  'Cheers,\nhere is our order\n- 40 doors',
  'Please quote:\n\nThanks\nAnn Lee\n\n20 x gate 4\n10 x door 2',
  'We see two ways.\n\nBest\n- ten pallets for 500\n\nCheapest\n- five pallets for 300',
  'Send the quote.\n\nBest regards,\nAnn Lee\n\nPS: we also need the price list',
])('%j is all its writer’s own', (body) => {
  expect(_emailThreadSegments(body, 'Ann Lee')).toEqual([{ who: 'Ann Lee', date: '', email: '', text: body }]);
});

test.each(['Da: Roma\nA: Milano\nData: 5 marzo', 'Um 9:30 rief Ann an:\nvier Tore', 'From: Ann\nTo: Bo\n\nA: four'])(
  '%j quotes nobody in another language',
  (text) => expect(quoteStart(text)).toBe(-1),
);

test.each([
  ['Hi Bo,\nThanks!\nSee you Monday.', 'Hi Bo,\nThanks!\nSee you Monday.'],
  ['Thanks!\nPlease send the quote by Friday\n\nBest,\nAnn', 'Thanks!\nPlease send the quote by Friday'],
  ['Four gates.\n\nSent from my iPhone\n\nAnd two doors please', 'Four gates.\n\n\nAnd two doors please'],
  ['Monday is fine.\nThanks,\nAnn van Lee | Head of Sales\nHarlow Inc.', 'Monday is fine.'],
  ['Monday is fine.\n\nBR,\nAnn Lee\nHarlow Inc.', 'Monday is fine.'],
  ['> Monday?\nYes.', '> Monday?\nYes.'],
  ['Monday is fine.\n\nAnn Lee\nHead of Sales\nT: +1 503 555 0148', 'Monday is fine.'],
  ['Their new contact is:\nAnn Lee\n+1 503 555 0148', 'Their new contact is:\nAnn Lee\n+1 503 555 0148'],
  [
    'CAUTION: This email originated from outside of the\norganization. Do not click links unless you know the sender.\nMonday is fine.',
    'Monday is fine.',
  ],
  [
    'Ja.\n\nMit besten Grüßen\n\ni. A. Ann Lee\n\nDiese E-Mail ist vertraulich. Wenn Sie nicht der richtige Adressat sind, löschen Sie sie bitte.',
    'Ja.',
  ],
  ['Hi,\nThis email was sent by mistake. We need four.', 'Hi,\nThis email was sent by mistake. We need four.'],
  ['Have a great weekend!\n\nAnn', 'Have a great weekend!'],
  ['Monday is fine.\n\nSent from Spark', 'Monday is fine.'],
  ['Monday is fine.\n\nBest,\nAnn Lee\nHead of Sales\n503 555 0148\nWe are hiring! See our careers page.', 'Monday is fine.'],
  ['Monday is fine.\n\nBest,\nAnn\n\nWe also need four doors.', 'Monday is fine.\n\nBest,\nAnn\n\nWe also need four doors.'],
  ['Monday is fine.\n\nThanks & Regards,\n[cid:image001.png@01DA]\n*Ann Lee*\n*Buyer*', 'Monday is fine.'],
  ['Ja.\n\nBesten Dank und freundliche Grüße\nAnn', 'Ja.'],
  ['Ja.\n\nMfG\ni. A. Dr. Ann Lee\nEinkauf\nTel. 0711 555 0148\nUnsere Hinweise zum Datenschutz finden Sie im Netz.', 'Ja.'],
  ['Vielen Dank!\nWir nehmen vier Tore.', 'Vielen Dank!\nWir nehmen vier Tore.'],
  ['Merci beaucoup !', 'Merci beaucoup !'],
  ['Yes.\n\nRegards,\nAnn\n\nThis email and any files with it are confidential and intended solely for the addressee.', 'Yes.'],
  ['Ja.\n--\nDiese Nachricht wurde von meinem Android Mobiltelefon mit WEB.DE Mail gesendet.', 'Ja.'],
  [
    'Yes.\n\nDisclaimer\n\nThe information contained in this communication is confidential. If you are not the recipient, you are hereby notified that any copying is prohibited.',
    'Yes.',
  ],
  ['Hi Bo,\n\nThank you!\n\nAnn Lee\nHead of Sales', 'Hi Bo,\n\nThank you!'],
  ['Hi Bo,\nfour gates\n\nThanks\nAnn', 'Hi Bo,\nfour gates'],
  ['Our external email provider is down. Call me?', 'Our external email provider is down. Call me?'],
  ['The mail room is outside the gate. Come at 3.', 'The mail room is outside the gate. Come at 3.'],
  ['EXTERNAL EMAIL: Do not click links.\n\nMonday is fine.', 'Monday is fine.'],
  ['Do not click the tiles together yet.', 'Do not click the tiles together yet.'],
  ['Please see the forwarded message below.\nFour doors, by May.', 'Please see the forwarded message below.\nFour doors, by May.'],
  ['ACHTUNG: Externe E-Mail. Bitte keine Links öffnen.\n\nMontag passt.', 'Montag passt.'],
  ['EXTERNAL EMAIL: Do not click links.\n________________\n\nHi Bo,\nthanks.', 'Hi Bo,\nthanks.'],
  ['ZjQcmQRYFpfptBannerStart\nThis Message Is From an Untrusted Sender\nZjQcmQRYFpfptBannerEnd\nMonday is fine.', 'Monday is fine.'],
  [
    'Einige Personen, die diese Nachricht erhalten haben, erhalten häufig keine E-Mails von a@b.example. Erfahren Sie, warum dies wichtig ist\nJa.',
    'Ja.',
  ],
  ['Wir erhalten oft keine E-Mails von Ihnen.\nWoran liegt das?', 'Wir erhalten oft keine E-Mails von Ihnen.\nWoran liegt das?'],
  ['Ja.\n\nHolen Sie sich Outlook für iOS<https://aka.ms/o0ukef>', 'Ja.'],
  ['Ja.\n\nVirenfrei.www.avast.com<https://www.avast.com/sig-email>', 'Ja.'],
])('%j says %j', (body, own) => expect(_emailThreadSegments(body, 'Ann Lee <ann@harlow.example>')[0]?.text).toBe(own));

test('a letter of thanks alone is no signature, and the list of people below it no letter', () => {
  expect(
    _emailThreadSegments('Thanks!\nAnn\n\nPeople on this email\nA\nAnn Lee · CEO\nThreaded by zovira').map(({ text }) => text),
  ).toEqual(['Thanks!']);
});

test('titles and organisations are told from the other lines of a signature', () => {
  const titles = ['VP of Sales', '(Acting) Director', 'Founder & CEO'];
  const others = ['Mobile: 555', 'Director, 555 123', 'ann@director.example', '12 Manager Street', 'Harlow', 'm. sales'];
  expect([titles.filter(_sigTitleLine), others.filter(_sigTitleLine)]).toEqual([titles, []]);
  const pick = (...lines: string[]): object =>
    _capPickTitleOrg(
      lines,
      () => false,
      () => false,
    );
  expect(pick('Harlow Roofing LLC', 'Head of Sales', 'Phone: 555')).toEqual({ title: 'Head of Sales', org: 'Harlow Roofing LLC' });
  expect(pick('Kind regards', 'Harlow')).toEqual({ title: '', org: 'Harlow' });

  const ann = { firstName: 'Ann', name: 'Ann Lee' };
  expect(['', 'Ask Ann the manager', 'Bo Kay · Director'].filter((title) => !_titleNotTheirs(title, ann))).toEqual([]);
  expect(_titleNotTheirs('Annual Giving Director', ann)).toBe(false);
});

test('the app’s own list of people teaches nothing', () => {
  expect(_zvFooterless('Hi\n> > People on this\u00a0email\nA Ann Lee · CEO\n> Threaded by zovira\nBye')).toBe('Hi\nBye');
  expect(_zvFooterless('Hi\nPeople on this email\nAnn')).toBe('Hi');
});

test('a body that was stored in the wrong charset is repaired', () => {
  expect(_fixMojibake('It\u00e2\u20ac\u2122s \u0093ok\u0094\u0081 \u00c3\u00a9 Ann \ufffdP Lee\ufffd')).toBe('It\'s "ok" é Ann · Lee');
});

test('no text holds the reader up', () => {
  const started = workedMs();
  for (const text of [
    'Ann '.repeat(50_000),
    'A'.repeat(200_000),
    'From: a\n'.repeat(20_000),
    `On ${'x '.repeat(100_000)}`,
    '[mailto:'.repeat(20_000),
    '-'.repeat(200_000),
    'Am 5. 9:30 '.repeat(20_000),
    '5 9:30\n'.repeat(30_000),
    'mit '.repeat(50_000),
    '\nthis mail'.repeat(10_000),
    `Hi\n${'--\n'.repeat(6000)}x`,
  ]) {
    quoteStart(text);
    _bodyCarriesQuote(text);
    _emailThreadSegments(text.slice(0, 100_000));
    _ebExtractWho(text);
  }
  expect(workedMs() - started).toBeLessThan(2000);
});

test('the bubbles of the app’s own replies come back as the messages that they show', () => {
  const note = ['JV', 'Jan de Vries · Quill', 'Yes, both.', '2026-12-21 10:00'];
  const history = [
    'Omar Kent · Marsvik',
    'By the 9th?',
    '2026-12-20 09:12',
    'OK',
    '',
    'JV',
    'Jan de Vries · Quill',
    'Hello.',
    '2026-12-19 14:20',
    'Omar Kent · Marsvik',
    'Hi.',
    '2026-12-18 08:00',
    'OK',
  ];
  const island = [...note, '', 'Conversation history', ...history, '', 'People on this email', 'OK', 'Omar Kent', 'Threaded by zovira'];
  const earlier = [
    ['Omar Kent', '2026-12-20 09:12', 'By the 9th?'],
    ['Jan de Vries', '2026-12-19 14:20', 'Hello.'],
    ['Omar Kent', '2026-12-18 08:00', 'Hi.'],
  ];
  const read = (body: string): string[][] => _emailThreadSegments(body, 'Bo').map(({ who, date, text }) => [who, date, text]);
  expect(read(island.join('\n'))).toEqual([['Bo', '', 'Yes, both.'], ...earlier]);
  const answer = [
    'Thanks!',
    '',
    'On Mon, Dec 21, 2026 at 10:00 AM Jan de Vries <jan@quill.example> wrote:',
    ...island.map((line) => `> ${line}`),
  ];
  expect(read(answer.join('\n'))).toEqual([
    ['Bo', '', 'Thanks!'],
    ['Jan de Vries', 'Mon, Dec 21, 2026 at 10:00 AM', 'Yes, both.'],
    ...earlier,
  ]);
});

test.each([
  'Re: Pricing',
  'RE: [EXTERNAL] Pricing',
  '[EXT] Re: Fwd:  Pricing',
  'AW: [Extern] AW: Pricing',
  'R: Pricing',
  'Antw.: Pricing',
  'Antwort: Pricing',
])('%j is about Pricing', (subject) => expect(plainSubject(subject)).toBe('Pricing'));
