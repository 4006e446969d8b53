import { workedMs } from '#core/shared/testing.ts';
import { expect, test } from 'vitest';
import { _sanitizeHtmlAllow, decodeEntities, safeStyle } from './html-sanitize.ts';

const link = 'target="_blank" rel="noopener"';

test('a designed mail keeps its looks', () => {
  const mail = `<html><head><title>Offer</title><style>.x{position:fixed}</style></head><body class="page"><!-- hidden -->
    <table width="600" cellpadding="0" style="border:1px solid #ccc"><tr><td align="center" colspan="2"><font color="#333">Dear <b>Ilsa</b>,<br>5 &lt; 6 &amp; I <3 you</font></td></tr></table>
    <a href="https://harlow.com/?a=1&amp;b=2" name="top">Read</a><img src="cid:logo" alt="Logo"></body></html>`;
  expect(_sanitizeHtmlAllow(mail).replace(/\s+/g, ' ').trim()).toBe(
    `<table width="600" cellpadding="0" style="border:1px solid #ccc"><tr><td align="center" colspan="2"><font color="#333">Dear <b>Ilsa</b>,<br />5 &lt; 6 &amp; I &lt;3 you</font></td></tr></table> ` +
      `<a href="https://harlow.com/?a=1&amp;b=2" ${link}>Read</a><img alt="Logo" src="cid:logo" />`,
  );
});

test('light words keep the dark ground of their mail', () => {
  const bodies = ['bgcolor="#111" text="#eee"', 'bgcolor="white"', 'style="margin:0; background-color: #111 !important;color:#eee"'];
  const dark = '<div style="background:#111;color:#eee">x</div>';
  expect(bodies.map((given) => _sanitizeHtmlAllow(`<html><body ${given}>x</body></html>`))).toEqual([dark, 'x', dark]);
});

test('a web address without its scheme leads there all the same', () => {
  expect(_sanitizeHtmlAllow('<a href="www.harlow.com/x">x</a><a href="//harlow.com">x</a><img src="//harlow.com/a.png">')).toBe(
    `<a href="https://www.harlow.com/x" ${link}>x</a><a href="https://harlow.com" ${link}>x</a><img src="https://harlow.com/a.png" />`,
  );
});

test('the signature that a mail program marked stays marked', () => {
  const signed = ['data-zv-sig="1"', 'class="x gmail_signature"', 'id="Signature"'].map((mark) => `<div ${mark}>Bo</div>`);
  expect(signed.map(_sanitizeHtmlAllow)).toEqual(signed.map(() => '<div data-signature="1">Bo</div>'));
});

const img = '<img />';
const a = `<a ${link}>x</a>`;

test('the lines of a mail from Outlook stay as tight as its style sheet sets them', () => {
  const sheet = '<style>p.MsoNormal, li.MsoNormal\n\t{margin:0cm;font-size:11pt}</style>';
  expect(_sanitizeHtmlAllow(`${sheet}<p class="MsoNormal" style="color:red">a</p>`)).toBe('<p style="margin:0;color:red">a</p>');
  expect(_sanitizeHtmlAllow('<style>td p {color:red}</style><p>a</p>')).toBe('<p>a</p>');
});

test.each([
  ['a script', '<script>alert(1)</script>x', 'x'],
  ['a script in pieces', '<scr<script>ipt>alert(1)</scr</script>ipt>', 'ipt&gt;alert(1)ipt&gt;'],
  ['a script in foreign markup', '<svg><script>alert(1)</script><a xlink:href="javascript:alert(1)">x</a></svg>', a],
  ['an event', '<img src=x onerror=alert(1)>', img],
  ['an event after a slash', '<img/onerror=alert(1)/src=x>', img],
  ['an event glued to a value', '<img src="https://x.io/a.png"onerror="alert(1)">', '<img src="https://x.io/a.png" />'],
  ['an event after an odd quote', `<img title='"onerror="alert(1)'>`, '<img title="&quot;onerror=&quot;alert(1)" />'],
  ['an event in capitals, over lines', '<IMG SRC=x\nONERROR\n=\nalert(1)>', img],
  ['a value that never ends', '<img src="https://x.io/a.png onerror=alert(1)>', ''],
  ['a script address', '<a href="javascript:alert(1)">x</a>', a],
  ['one in entities', '<a href="&#106;avascript&colon;alert(1)">x</a>', a],
  ['one with a hidden break', '<a href=" java&#10;script:alert(1)">x</a>', a],
  ['one behind a control character', '<a href="\u0001javascript:alert(1)">x</a>', a],
  ['a page in an address', '<a href="data:text/html,<script>alert(1)</script>">x</a>', a],
  ['another program', '<a href="vbscript:x">x</a><a href="file:///etc/passwd">x</a>', a + a],
  [
    'the app’s own routes',
    '<img src="/api/backup/snapshot"><img src="http:/api/x"><img src="//localhost/api/x"><img src="http://127.1:3131/api/x"><a href="http://[::1]/api/x">x</a>',
    img + img + img + img + a,
  ],
  [
    'frames, forms and their kin',
    '<iframe src="https://x.io"></iframe><form action="https://x.io"><input name=p><button>Go</button></form><object data=x></object><embed src=x><base href="https://x.io"><meta http-equiv=refresh content=0>',
    'Go',
  ],
  ['names of the page’s own', '<div id="app" class="dialog" name="store" data-theme="x">x</div>', '<div>x</div>'],
  [
    'markup that changes when read twice',
    '<noscript><p title="</noscript><img src=x onerror=alert(1)>">',
    '<p title="&lt;/noscript&gt;&lt;img src=x onerror=alert(1)&gt;"></p>',
  ],
  ['markup inside raw text', '<xmp><img src=x onerror=alert(1)></xmp><textarea><img src=x onerror=alert(1)></textarea>', ''],
  ['a style over the app', '<div style="position:fixed;inset:0;color:red">x</div>', '<div style="color:red">x</div>'],
])('%s comes to nothing', (_, html, safe) => expect(_sanitizeHtmlAllow(html)).toBe(safe));

test.each([
  ['color: red; font-size:12px', 'color: red; font-size:12px'],
  ['color:red;POSITION : absolute;margin-top:-400px;margin:0 auto;transform:scale(9)', 'color:red;margin:0 auto'],
  ['color:red;position/**/:fixed;/*;*/ position:fixed', 'color:red'],
  ['x{}position:fixed', ''],
  ['background:url("https://x.io/a.png")', 'background:url("https://x.io/a.png")'],
  ['background:url( &quot; https://x.io/a.png&quot; )', 'background:url("https://x.io/a.png")'],
  ['background:url(ftp://x.io/a)', 'background:none'],
  ['background:url(data:image/png;base64,AA==)', 'background:url(data:image/png;base64,AA==)'],
  ['background:url(javascript:alert(1))', ''],
  ['background:url("https://x.io/a.png', ''],
  ['width:expression (alert(1))', ''],
  ['behavior : x', ''],
  ['background:-webkit-image-set("https://x.io/a.png" 1x)', ''],
  ['background:url(http://192.168.1.1/a.png)', 'background:none'],
  ['-moz-binding:x', ''],
  ['@import "x"', ''],
  ['color:r&#92;65 d', ''],
  ['color:red</style>', ''],
  [`color:${'r'.repeat(3000)}`, `color:${'r'.repeat(1994)}`],
])('the style %s', (style, safe) => expect(safeStyle(style)).toBe(safe));

test.each(['a.localhost', '0.0.0.0:4110', '10.0.0.7', '[fd00::1]', '169.254.169.254', 'printer.local', 'router'])(
  'no picture is asked of %s',
  (host) => {
    expect(_sanitizeHtmlAllow(`<img src="http://${host}/a.png">`)).toBe('<img />');
  },
);

test('a link may lead into the user’s network, but not to this computer', () => {
  const kept = ['10.0.0.7', 'a.localhost', '0.0.0.0'].filter((host) =>
    _sanitizeHtmlAllow(`<a href="http://${host}/">x</a>`).includes(host),
  );
  expect(kept).toEqual(['10.0.0.7']);
});

test('character references become their characters', () => {
  expect(decodeEntities('&#x3C;&#60;&lt;&LT &AMP;&foo;&#0;&#x110000;&nbsp;&apos')).toBe("<<<< &&foo;\u00a0'");
});

test('the button of a newsletter keeps the colours that stand in its style sheet, and no rule for phones or for another place applies', () => {
  const rules = `@import "x.css"; .btn, a.buy { background: #c0392b; color: #fff; position: fixed; padding: 8px }
    /* .btn { color: red } */ @media (max-width: 600px) { .btn { display: none } } .foot .btn { color: blue } .more { display: none }
    p.MsoNormal { color: #1f497d } .bad { background: image-set(x) }`;
  const clean = (body: string): string => _sanitizeHtmlAllow(`<style><!-- ${rules} --></style>${body}`);
  expect(clean('<td class="btn big" style="color: #eee">Buy</td>')).toBe(
    '<td style="background: #c0392b;color: #fff;padding: 8px;color: #eee">Buy</td>',
  );
  expect(clean('<div class="more">Hidden</div><p class="MsoNormal">Dear Ann</p><b class="bad" style="color:red">!</b>')).toBe(
    '<div style="display: none;">Hidden</div><p>Dear Ann</p><b style="color:red">!</b>',
  );
});

test('a mail of nothing but tags within tags is cleaned at once, and one of many paragraphs keeps them all', () => {
  const before = workedMs();
  for (const tags of ['<ul><li>', '<table><tr><td>', '<div><p>'])
    expect(_sanitizeHtmlAllow(`${tags.repeat(40_000)}Hello`)).toContain('Hello');
  expect(workedMs() - before).toBeLessThan(2500);
  const rows = '<tr><td>1<td>2'.repeat(5000);
  expect(_sanitizeHtmlAllow(`<table>${rows}</table>`).match(/<td>/g)).toHaveLength(10_000);
});
