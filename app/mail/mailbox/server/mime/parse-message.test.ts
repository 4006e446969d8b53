import iconv from 'iconv-lite';
import { expect, test } from 'vitest';
import { _imapParseMessage } from './parse-message.ts';

/** Lines as they travel; a Buffer stands for bytes that are no ASCII. */
function message(...lines: (string | Buffer)[]): Buffer {
  return Buffer.concat(lines.flatMap((line) => [Buffer.from(line), Buffer.from('\r\n')]));
}

test('each part is decoded in its own charset and encoding, and files keep their names', () => {
  const parsed = _imapParseMessage(
    message(
      'Subject: =?utf-8?Q?Angebot_f=C3?=',
      ' =?utf-8?Q?=BCr?= =?utf-8?B?IFDDqXRlcg==?=',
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
  ['iso-2022-jp', Buffer.from('\x1b$B$3$s\x1b(B', 'latin1'), 'こん'],
  ['gb2312', iconv.encode('报价', 'gbk'), '报价'],
  ['cp850', iconv.encode('Müller', 'cp850'), 'Müller'],
  ['utf-8', Buffer.from('caf\xe9', 'latin1'), 'café'],
  ['us-ascii', Buffer.from('café'), 'café'],
  ['no-such-charset', Buffer.from('café'), 'café'],
])('text in %s', (charset, bytes, text) => {
  expect(_imapParseMessage(message(`Content-Type: text/plain; charset=${charset}`, '', bytes)).body).toBe(text);
});

test.each(['text', 'text/plain charset=utf-8', 'multipart/mixed'])('a mail that calls itself %j is text', (type) => {
  expect(_imapParseMessage(message(`Content-Type: ${type}`, '', 'Hello'))).toMatchObject({ body: 'Hello', attachments: [] });
});

test('a long letter is kept beyond its reading text', () => {
  const { body, plainAll } = _imapParseMessage(message('', 'a'.repeat(5000)));
  expect([body.length, plainAll?.length]).toEqual([4000, 5000]);
});

test('a mail of HTML alone is read as text too', () => {
  const html = '<style>p{}</style><!--[if mso]>96<![endif]--><p>Fish &amp;amp; chips</p>a<br>b &uuml; &lt;c&gt;<script>x</script>';
  const { body, html: kept } = _imapParseMessage(message('content-type: TEXT/HTML', '', html));
  expect([body, kept.trim()]).toEqual(['Fish &amp; chips\na\nb ü <c>', html]);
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
  const started = performance.now();
  for (const crafted of [
    message('Content-Type: multipart/mixed; boundary=n0', '', ...nested),
    message('Content-Type: multipart/mixed; boundary=x', '', '--x\r\n\r\n\r\n'.repeat(100_000)),
    message('Content-Type: text/html', '', '<style '.repeat(100_000)),
    message('', ' '.repeat(1_000_000), 'x'),
  ]) {
    _imapParseMessage(crafted);
  }
  expect(performance.now() - started).toBeLessThan(1500);
});
