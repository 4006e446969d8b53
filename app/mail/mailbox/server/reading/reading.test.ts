import { expect, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { customTypes, type CustomTypes } from '#book/records/server/door.ts';
import { mailReading } from '../door.ts';
import { mailbox } from '../index.ts';
import { _emlBestBody } from './eml-body.ts';
import { _sanitizeEmailHtml } from './safe-html.ts';

test('a body is shown as safe HTML, without the padding of marketing mail', () => {
  expect(_sanitizeEmailHtml('&#847;&amp;zwnj; \u200bSee <https://harlow.example/a?b=1&c> & reply\r\nAnn')).toBe(
    ' See <a href="https://harlow.example/a?b=1&amp;c" target="_blank" rel="noopener">https://harlow.example/a?b=1&amp;c</a> &amp; reply<br>Ann',
  );
  expect(_sanitizeEmailHtml('Ask <b.lee@firm.example>\nor <a@firm.example>')).toBe(
    'Ask &lt;b.lee@firm.example&gt;<br>or &lt;a@firm.example&gt;',
  );
  expect(_sanitizeEmailHtml('Read it (https://harlow.example/a.b).')).toContain('>https://harlow.example/a.b</a>).');
  expect(_sanitizeEmailHtml('Name: Ann\r\nCall <b>soon</b>\nBye')).toBe('Name: Ann<br>Call <b>soon</b><br>Bye');
  const form = '<p>Site: &lt;https://a.example/?b&amp;c&gt; <a href="https://d.example"><b>www.d.example</b></a></p>';
  expect(_sanitizeEmailHtml(form)).toBe(
    '<p>Site: &lt;<a href="https://a.example/?b&amp;c" target="_blank" rel="noopener">https://a.example/?b&amp;c</a>&gt; ' +
      '<a href="https://d.example" target="_blank" rel="noopener"><b>www.d.example</b></a></p>',
  );
  expect(_sanitizeEmailHtml('<p onclick="x()">Hi<script>x()</script></p>')).toBe('<p>Hi</p>');
});

test('a message file of the app’s own gives its letter without the history', () => {
  const file = (type: string, body: string, headers = ''): string =>
    `Subject: x\n\n--b\nContent-Type: ${type}; charset=utf-8${headers}\n\n${body}\n--b--\n`;
  const letter = '<p>Hello</p><div class="h"><b>Conversation history</b><p>old</p></div>';
  expect(_emlBestBody(file('text/plain', 'Hello') + file('text/html', letter))).toEqual({ body: '<p>Hello</p>', html: true });
  expect(_emlBestBody(file('text/plain', 'Hello'))).toEqual({ body: 'Hello', html: false });
  expect(_emlBestBody(file('text/html', 'SGk=', '\nContent-Transfer-Encoding: base64')).body).toContain('SGk=');
});

test('names of firms and products are known as no person’s, a moment after they are first asked for', async () => {
  const types = new Map([
    ['rival', { label: 'Competitors' }],
    ['boat', { label: 'Boats' }],
  ]);
  const app = await startTestApp([mailbox, { services: [provide(customTypes, () => ({ all: () => types }) as unknown as CustomTypes)] }]);
  await app.store.put('company', { id: 'c1', companyName: ' Harlow ' });
  await app.store.put('product', { id: 'p1', name: 'Roof Plan', aliases: 'Plan A; RP' });
  await app.store.put('product', { id: 'p2', name: 'Old Plan', deleted: true });
  await app.store.put(tableName('rival'), { id: 'r1', name: 'Nordlight', aliases: ['Nord Light', 'NL2'] } as { id: string });
  await app.store.put(tableName('boat'), { id: 'b1', name: 'Ann Lee' } as { id: string });
  const { _noteNotPersonSet } = app.use(mailReading);
  expect(_noteNotPersonSet().size).toBe(0);
  await expect.poll(() => [..._noteNotPersonSet()].sort()).toEqual(['harlow', 'nl2', 'nord light', 'nordlight', 'plan a', 'roof plan']);
  await app.close();
});
