import { expect, test } from 'vitest';
import { _h, _raw } from './element-text.ts';

test.each([
  [
    _h('p', { className: 'a', hidden: false, disabled: true, title: `"'<` }, '<b>x</b>'),
    '<p class="a" disabled="true" title="&quot;&#39;&lt;">&lt;b&gt;x&lt;/b&gt;</p>',
  ],
  [_h('p', null, [_h('b', {}, 'x'), null, false, 0, _raw('<hr>')]), '<p><b>x</b>0<hr></p>'],
  [_h('img', { src: 'a.png', style: { maxWidth: '2px', color: null } }, 'never'), '<img src="a.png" style="max-width:2px">'],
])('%s', (written, text) => {
  expect(written.text).toBe(text);
});
