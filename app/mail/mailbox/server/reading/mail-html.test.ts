import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { mailHtml } from '../../shared/mail-html.ts';

test('a mail is shown cleaned, with the pictures that came along; others on the web are told of', async () => {
  const app = await startTestApp(features);
  const attachments = [
    { name: 'a.png', mime: 'image/png', size: 4, cid: 'logo@x', b64: 'AAAA' },
    { name: 'b.svg', mime: 'image/svg+xml', size: 4, cid: 'drawing@x', b64: 'AAAA' },
    { name: 'Quote.pdf', mime: 'application/pdf', size: 4, cid: 'part3', b64: 'AAAA' },
  ];
  await app.store.put('email', {
    id: 'm1',
    html: '<p onclick="x()">Hi<img src="cid:logo%40x"><img src="cid:drawing@x"></p><script>x()</script>',
    attachments,
  });
  await app.store.put('email', { id: 'm2', html: '<img src="https://tracker.example/a.png">cid:5%', attachments });
  await app.store.put('email', { id: 'm3', body: 'a < b, our offer<https://a.example>.' });
  await app.store.put('email', { id: 'long', body: 'a', plainAll: 'a'.repeat(12_000) });
  const read = async (id: string): Promise<object> => app.api(mailHtml, { id });
  expect(await read('m1')).toEqual({
    ok: true,
    html: '<p>Hi<img src="data:image/png;base64,AAAA" /><img src="cid:drawing@x" /></p>',
    remote: false,
    files: [{ idx: 2, name: 'Quote.pdf', mime: 'application/pdf' }],
  });
  expect([await read('m2'), await read('m3'), await read('long'), await read('gone')]).toMatchObject([
    { remote: true },
    { html: expect.stringMatching(/^a &lt; b, our offer <a [^>]*>https:\/\/a.example<\/a>\.$/), remote: false },
    { html: expect.stringMatching(/^a{12000}<p>.*goes on in your mailbox/) },
    { ok: false },
  ]);

  const seal = { ...attachments[0]!, cid: '50%', b64: 'A'.repeat(1_000_000) };
  await app.store.put('email', { id: 'm4', html: '<img src="cid:50%">'.repeat(1000), attachments: [seal] });
  const { html } = (await read('m4')) as { html: string };
  expect(html).toMatch(/^<img src="data:image\/png.*<img src="cid:50%" \/>$/);
  expect(html.length).toBeLessThan(31_000_000);
  await app.close();
});
