import iconv from 'iconv-lite';
import { text as textOf } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { workedMs } from '#core/shared/testing.ts';
import { _emailThreadSegments } from '../../shared/reading/segments.ts';
import { _imapParseMessage } from './parse-message.ts';
import { decodedPieces } from './text.ts';

/** Lines as they travel; a Buffer stands for bytes that are no ASCII. */
function message(...lines: (string | Buffer)[]): Buffer {
  return Buffer.concat(lines.flatMap((line) => [Buffer.from(line), Buffer.from('\r\n')]));
}

test('each part is decoded in its own charset and encoding, and files keep their names', () => {
  const parsed = _imapParseMessage(
    message(
      'Subject: =?utf-8?Q?Angebot_f=C3?=',
      ' =?utf-8?Q?=BCr?= =?us-ascii?B?IFDDqXRlcg==?=',
      'From: =?koi8-r?B?6dfBzg==?= <ivan@harlow.example>',
      'Content-Type: multipart/mixed; boundary="b"',
      '',
      'This is a message in several parts.',
      '--b',
      'Content-Type: multipart/related; boundary=b1',
      '',
      '--b1',
      'Content-Type: text/plain; charset=windows-1251',
      'Content-Transfer-Encoding: 8bit',
      '',
      iconv.encode('Привет  ', 'windows-1251'),
      '',
      '',
      '',
      '--b is no boundary here',
      '--b1',
      'Content-Type: text/html; charset="utf-8"',
      'Content-Transfer-Encoding: quoted-printable',
      '',
      '<p>It=E2=80=99s a long=',
      ' line <img src=3D"cid:logo@x"></p>',
      '--b1',
      'Content-Type: image/png',
      'Content-ID: <logo@x>',
      'Content-Transfer-Encoding: base64',
      '',
      'AAEC',
      'AwQF',
      '--b1--',
      '--b',
      "Content-Disposition: attachment; filename*0*=utf-8''%C3%9Cber; filename*1=sicht.pdf",
      'Content-Type: application/PDF',
      '',
      'pdf',
      '--b--',
      'an epilogue',
    ),
  );
  expect(parsed.headers.get('subject')).toBe('Angebot für Péter');
  expect(parsed.headers.get('from')).toBe('Иван <ivan@harlow.example>');
  expect(parsed.body).toBe('Привет\n\n--b is no boundary here');
  expect(parsed.html).toBe('<p>It’s a long line <img src="cid:logo@x"></p>');
  expect(parsed.attachments).toEqual([
    { name: 'inline-logo', mime: 'image/png', size: 8, cid: 'logo@x', inline: true, b64: 'AAECAwQF' },
    { name: 'Übersicht.pdf', mime: 'application/pdf', size: 4, b64: 'cGRm' },
  ]);
  expect(parsed).not.toHaveProperty('plainAll');
});

test.each([
  ['../../etc/rooms.csv', 'rooms.csv'],
  [String.raw`C:\\Users\\Ann\\Offer.pdf`, 'Offer.pdf'],
  ['/', 'attachment'],
  ['Offer 12/2026.pdf', 'Offer 12/2026.pdf'],
])('a file that is sent as %s is called %s', (sent, name) => {
  const { attachments } = _imapParseMessage(
    message(
      'Content-Type: multipart/mixed; boundary=b',
      '',
      '--b',
      `Content-Disposition: attachment; filename="${sent}"`,
      '',
      'x',
      '--b--',
    ),
  );
  expect(attachments).toMatchObject([{ name }]);
});

test.each([
  ['iso-2022-jp', Buffer.from('\x1b$B$3$s\x1b(B', 'latin1'), 'こん'],
  ['iso-2022-jp-ms', Buffer.from('\x1b$B$3$s\x1b(B', 'latin1'), 'こん'],
  ['gb2312', iconv.encode('报价', 'gbk'), '报价'],
  ['cp850', iconv.encode('Müller', 'cp850'), 'Müller'],
  ['utf-8', Buffer.from('caf\xe9', 'latin1'), 'café'],
  ['utf-8', Buffer.concat([Buffer.from('Grüße '), Buffer.from([0xff])]), 'Grüße \ufffd'],
  ['iso-2022-jp', Buffer.from('\x1b$B$3$s\x1b(B\xff', 'latin1'), 'こん\ufffd'],
  ['us-ascii', Buffer.from('café'), 'café'],
  ['no-such-charset', Buffer.from('café'), 'café'],
])('text in %s', (charset, bytes, text) => {
  expect(_imapParseMessage(message(`Content-Type: text/plain; charset=${charset}`, '', bytes)).body).toBe(text);
});

test.each(['text', 'text/plain charset=utf-8', 'multipart/mixed'])('a mail that calls itself %j is text', (type) => {
  expect(_imapParseMessage(message(`Content-Type: ${type}`, '', 'Hello'))).toMatchObject({ body: 'Hello', attachments: [] });
});

test('the signature of a signed mail is none of its files', () => {
  const signature = 'Content-Type: application/pkcs7-signature; name=smime.p7s\r\nContent-Disposition: attachment; filename=smime.p7s';
  const signed = message('Content-Type: multipart/signed; boundary=b', '', '--b\r\n\r\nHello', `--b\r\n${signature}\r\n\r\nMIAG`, '--b--');
  expect(_imapParseMessage(signed)).toMatchObject({ body: 'Hello', attachments: [] });
});

test.each([
  ['a character that was cut short', Buffer.from('\r\nGrüße ü').subarray(0, -1), 'Grüße'],
  ['base64 in padded pieces', message('Content-Transfer-Encoding: base64', '', 'SGk=', 'IEFubg==', 'IQ=='), 'Hi Ann!'],
  ['no empty line after its headers', message('Subject: Hi', 'Dear Ann,', 'Note: nine', '', 'Bo'), 'Dear Ann,\nNote: nine\n\nBo'],
  ['a broken header', message('From bo Mon Jan 5', 'Subject: Hi', 'and more', 'To: ann@harlow.example', '', 'Bo'), 'Bo'],
  [
    'its first part right below its headers',
    message('Content-Type: multipart/mixed; boundary=b', '--b', 'Content-Type: text/plain', '', 'Bo'),
    'Bo',
  ],
  [
    'flowed lines',
    message('Content-Type: text/plain; format=Flowed', '', '> Shall ', '> we? ', 'We ', ' shall.', '-- ', 'Bo'),
    '> Shall we?\nWe shall.\n--\nBo',
  ],
  [
    'a list’s footer below its HTML',
    message(
      'Content-Type: multipart/mixed; boundary=b',
      '',
      '--b\r\nContent-Type: text/html\r\n\r\n<p>See you Friday</p>',
      '--b\r\n\r\nTo leave this list, write to its keeper.',
      '--b--',
    ),
    'See you Friday',
  ],
  [
    'a plain part that only asks for an HTML viewer',
    message(
      'Content-Type: multipart/alternative; boundary=b',
      '',
      '--b\r\n\r\nTo view this message, please use an HTML compatible viewer.',
      '--b\r\nContent-Type: text/html\r\n\r\n<p>Your parcel comes on Friday</p>',
      '--b--',
    ),
    'Your parcel comes on Friday',
  ],
  [
    'a large picture written into its HTML',
    message('Content-Type: text/html', '', `<img src="data:image/png;base64,${'A'.repeat(600_000)}"><p>See the red door</p>`),
    'See the red door',
  ],
  ['lines that flow inside a word', message('Content-Type: text/plain; format=flowed; delsp=yes', '', 'Mon ', 'day'), 'Monday'],
])('a mail with %s keeps its text', (_, raw, text) => expect(_imapParseMessage(raw).body).toBe(text));

test('a large file goes on after padding too', async () => {
  expect(await textOf(decodedPieces(Buffer.from('SGk=\r\n'.repeat(50_000)), 'base64'))).toBe('Hi'.repeat(50_000));
});

test('each header is read in its own charset, and the first of two holds', () => {
  const { headers } = _imapParseMessage(message('Subject: Grüße', Buffer.from('From: René', 'latin1'), 'Subject: other', '', ''));
  expect(Object.fromEntries(headers)).toEqual({ subject: 'Grüße', from: 'René' });
});

test('a long letter is kept beyond its reading text', () => {
  const { body, plainAll } = _imapParseMessage(message('', 'a'.repeat(5000)));
  expect([body.length, plainAll?.length]).toEqual([4000, 5000]);
});

test('in a mail of HTML alone, an answer between quoted lines is told from what it answers', () => {
  const letter = `<div>See below.</div>
    <div class="gmail_quote">On Mon, Dec 28, 2026 at 9:00 AM Ann Lee &lt;ann@quill.example&gt; wrote:<br>
    <blockquote class="gmail_quote" style="border-left:1px solid"><div>How many trucks?</div></blockquote>
    <div>Forty, from March.</div>
    <blockquote type="cite"><p>And who signs?</p><blockquote type="cite">Dana does.</blockquote></blockquote>
    <blockquote style="margin:0 0 0 40px;border:none">Dana, as before.</blockquote></div>`;
  const { body } = _imapParseMessage(message('Content-Type: text/html', '', letter));
  expect(body.split(/\n+/)).toEqual([
    'See below.',
    'On Mon, Dec 28, 2026 at 9:00 AM Ann Lee <ann@quill.example> wrote:',
    '> How many trucks?',
    'Forty, from March.',
    '> And who signs?',
    '> > Dana does.',
    'Dana, as before.',
  ]);
  const [own, quoted] = _emailThreadSegments(body);
  expect([own?.text, quoted?.text]).toEqual([
    'See below.\n\nForty, from March.\n\nDana, as before.',
    'How many trucks?\n\nAnd who signs?\n\n> Dana does.',
  ]);
});

test('an invitation is one file, though Google sends it twice', () => {
  const calendar = (uid: string): string => `BEGIN:VCALENDAR\r\nUID:${uid}\r\nEND:VCALENDAR\r\n`;
  const file = (name: string, uid: string): string[] => [
    '--b',
    `Content-Type: application/ics; name="${name}"`,
    'Content-Transfer-Encoding: base64',
    '',
    Buffer.from(calendar(uid)).toString('base64'),
  ];
  const { attachments } = _imapParseMessage(
    message(
      'Content-Type: multipart/mixed; boundary=b',
      '',
      '--b',
      'Content-Type: text/calendar; charset="UTF-8"; method=REQUEST',
      '',
      calendar('a'),
      ...file('invite.ics', 'a'),
      ...file('second day.ics', 'b'),
      '--b--',
    ),
  );
  expect(attachments.map(({ name }) => name)).toEqual(['invite.ics', 'second day.ics']);
});

test('a mail that Outlook attached without a name has that of its subject', () => {
  const letter = (subject: string): string[] => ['--b', 'Content-Type: message/rfc822', '', `Subject: ${subject}`, '', 'Hello', ''];
  const { attachments } = _imapParseMessage(
    message('Content-Type: multipart/mixed; boundary=b', '', ...letter('=?utf-8?Q?Rechnung_M=C3=A4rz?='), ...letter(''), '--b--'),
  );
  expect(attachments.map(({ name }) => name)).toEqual(['Rechnung März.eml', 'message.eml']);
});

test('a mail of HTML alone is read as text too', () => {
  const html =
    '<style>p{}</style><!--[if mso]>96<![endif]--><p>Fish &amp;amp; chips</p>a<br>b &uuml; &lt;c&gt;<script>x</script><iframe src="a"><p>No frames</p></iframe>';
  const { body, html: kept } = _imapParseMessage(message('content-type: TEXT/HTML', '', html));
  expect([body, kept.trim()]).toEqual(['Fish &amp; chips\na\nb ü <c>', html]);
});

test('the text of an HTML mail breaks where the mail shows a new line, not where its source was wrapped', () => {
  const html = '<div>Can you send\n   a <b>new</b> one?</div><div><img src="cid:a"></div>\n<div>By Friday</div>';
  expect(_imapParseMessage(message('Content-Type: text/html', '', html)).body).toBe('Can you send a new one?\n\nBy Friday');
  const marked = '<p>The <b>gates</b>, as in <a href="x">the list</a>.</p><a href="x">Home</a><a href="y">Shop</a>';
  expect(_imapParseMessage(message('Content-Type: text/html', '', marked)).body).toBe('The gates, as in the list.\nHome Shop');
  const nested = '<div>Works for us.<div>Thanks,</div><b>Ann Lee</b><div>Buyer</div></div>';
  expect(_imapParseMessage(message('Content-Type: text/html', '', nested)).body).toBe('Works for us.\nThanks,\nAnn Lee\nBuyer');
});

test('a failure report gives its status, and the address in its later text', () => {
  const report = _imapParseMessage(
    message(
      'Content-Type: multipart/report; report-type=delivery-status; boundary=r',
      '',
      '--r',
      '',
      'Not delivered.',
      '--r',
      'Content-Type: text/plain',
      '',
      'ann@harlow.example: no such user',
      '--r',
      'Content-Type: message/delivery-status',
      '',
      'Final-Recipient: rfc822; ann@harlow.example',
    ),
  );
  expect(report).toMatchObject({
    body: 'Not delivered.',
    plainAll: 'Not delivered.\nann@harlow.example: no such user',
    dsnText: 'Final-Recipient: rfc822; ann@harlow.example',
    attachments: [],
  });
});

test('a message made to hold the server is read in no time', () => {
  const nested = Array.from({ length: 3000 }, (_, at) => [`--n${at}`, `Content-Type: multipart/mixed; boundary=n${at + 1}`, '']).flat();
  const started = workedMs();
  for (const crafted of [
    message('Content-Type: multipart/mixed; boundary=n0', '', ...nested),
    message('Content-Type: multipart/mixed; boundary=x', '', '--x\r\n\r\n\r\n'.repeat(100_000)),
    message('Content-Type: text/html', '', '<style '.repeat(100_000)),
    message('', ' '.repeat(1_000_000), 'x'),
  ]) {
    _imapParseMessage(crafted);
  }
  expect(workedMs() - started).toBeLessThan(1500);
});
