import { expect, test } from 'vitest';
import { attributes, Call, html, trusted } from './html.ts';

const press = new Call('go(1)');

test('a value is written as text wherever it stands', () => {
  const hostile = `"'><img src=x onerror=alert(1)>&`;
  expect(html`<b title="${hostile}">${hostile}</b>`.text).toBe(
    '<b title="&quot;&#39;&gt;&lt;img src=x onerror=alert(1)&gt;&amp;">&quot;&#39;&gt;&lt;img src=x onerror=alert(1)&gt;&amp;</b>',
  );
  expect(html`<p>${[html`<i>a</i>`, 'b<', null, false, 0]}${trusted('<hr>')}</p>`.text).toBe('<p><i>a</i>b&lt;0<hr></p>');
  expect(html`<button${attributes({ class: 'a"b', disabled: true, hidden: false, onclick: press })}></button>`.text).toBe(
    '<button class="a&quot;b" disabled onclick="go(1)"></button>',
  );
});

test.each(['javascript:alert(1)', ' JavaScript:alert(1)', 'java\nscript:alert(1)', '\u0001vbscript:x'])(
  'a link to %j leads nowhere',
  (address) => {
    expect(html`<a href="${address}">x</a>`.text).toBe('<a href="#">x</a>');
    expect(attributes({ href: address }).text).toBe(' href="#"');
    expect(html`<a href="/find?q=${address}">x</a>`.text).toContain('/find?q=');
  },
);

test.each<[string, () => unknown]>([
  ['a handler written by hand', () => html`<b onclick="go()">${1}</b>`],
  ['a text in a handler', () => html`<b onclick="${'go()'}"></b>`],
  ['a text beside a call', () => html`<b onclick="${press};${'go()'}"></b>`],
  ['a call outside a handler', () => html`<b>${press}</b>`],
  ['an open value', () => html`<b title=${'a onclick=go()'}></b>`],
  ['a text that would become attributes', () => html`<b ${'x onclick=go()'}></b>`],
  ['a handler given as text', () => attributes({ onclick: 'go()' })],
])('%s is refused', (_, write) => {
  expect(write).toThrow();
});
