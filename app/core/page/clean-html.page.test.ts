import { expect, test } from 'vitest';
import { cleanHtml, unblockPictures } from './clean-html.ts';

test.for([
  ['<p onclick="x()">Hi<script>x()</script></p>', '<p>Hi</p>'],
  ['<a href="java\tscript:x()">a</a><svg><a xlink:href="javascript:x()"></a></svg>', '<a>a</a>'],
  ['<style>body{display:none}</style><form action="/x"><input name="pass">Log in</form>', 'Log in'],
  ['<div id="toasts" style="position:fixed;color:red">x</div>', '<div style="color: red;">x</div>'],
  ['<a href="https://a.example" target="_blank">a</a>', '<a href="https://a.example" target="_blank" rel="noopener noreferrer">a</a>'],
])('%s harms nothing', ([given = '', cleaned]) => {
  expect(cleanHtml(given).text).toBe(cleaned);
});

test('blocked pictures load nothing, and leave as they came', () => {
  const mail =
    '<img src="//t.example/p.gif"><img src="data:image/png;base64,AA"><p style="background:image-set(\'https://t.example/b\' 1x)">x</p>';
  const shown = cleanHtml(mail, { pictures: 'blocked' }).text;
  expect(shown.replace('data-blocked-src="//t.example/p.gif"', '')).not.toContain('t.example');
  expect(unblockPictures(shown)).toContain('<img src="//t.example/p.gif"><img src="data:image/png;base64,AA">');
});
