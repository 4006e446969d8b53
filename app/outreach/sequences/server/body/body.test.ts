import sharp from 'sharp';
import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { innerBody, normalizeBodyForEmail } from './normalize.ts';
import { _zvCapImgAttrs } from './pictures.ts';

async function picture(width: number, height: number): Promise<string> {
  const png = await sharp({ create: { width, height, channels: 3, background: 'white' } })
    .png()
    .toBuffer();
  return `data:image/png;base64,${png.toString('base64')}`;
}

test.each([
  ['Hi <b>you</b>\r\nand &amp;\n\n\nme', 'Hi <b>you</b><br>and &amp;<br><br>me'],
  ['<style>\np {}\n</style><pre>a\nb</pre>', '<style>\np {}\n</style><pre>a\nb</pre>'],
  // As Word hands out what is copied there.
  [
    '<p style="margin:0">We call you\nat night.</p>\n\n<p style="margin:0">Ann</p>',
    '<p style="margin:0">We call you\nat night.</p>\n\n<p style="margin:0">Ann</p>',
  ],
  ['<P class=x>a</P><p style="color:red"\n>b</p>', '<p style="margin:0 0 8px 0;padding:0;" class="x">a</P><p style="color:red"\n>b</p>'],
])('the body %j', async (body, inner) => {
  expect(innerBody(await normalizeBodyForEmail(body))).toBe(inner);
});

test('plain text and whole documents are not wrapped', async () => {
  for (const body of ['To <ann@x.io>\nhello', '<!DOCTYPE html>\n<html>\n<body>a</body>\n</html>\n'])
    expect(await normalizeBodyForEmail(body)).toBe(body);
});

test('only pictures of a known shape get a size', async () => {
  const wide = await picture(600, 100);
  const capped = await _zvCapImgAttrs(
    `<img src="${wide}"><img height="20" src="${wide}"><img width="90" src="https://x.io/a.png"><img src="data:image/png;base64,AAAA">`,
  );
  expect(capped.replace(/ src="[^"]*"/g, '')).toBe('<img width="240" height="40"><img width="120" height="20"><img width="90"><img>');
});

test('a picture that was put into a template arrives as wide as its text, a logo as a logo', async () => {
  const [photo, logo] = [await picture(1200, 800), await picture(600, 300)];
  const body = `<img src="${photo}" alt="image" style="max-width:100%;height:auto"><img src="${logo}" style="max-height:60px">`;
  const sizes = (await normalizeBodyForEmail(body)).match(/<img width="\d+" height="\d+"/g);
  expect(sizes).toEqual(['<img width="600" height="400"', '<img width="120" height="60"']);
});

test('an address that was typed into a signature stays in it beside a link', async () => {
  const app = await startTestApp(features);
  await app.config.saveFromPage({ signature: 'Ann <ann@quill.example>\n<a href="https://quill.example">Quill</a>' });
  expect(app.loadConfig().signature).toContain('Ann &lt;ann@quill.example&gt;\n<a ');
  await app.close();
});

test('a signature is stored without anything that runs, its pictures capped', async () => {
  const app = await startTestApp(features);
  await app.config.saveFromPage({
    signature: `<a href=javascript:go() onclick="x">Ann</a><script>x</script><img style="height:900px;border:0" src="${await picture(400, 200)}">`,
  });
  expect(app.loadConfig().signature).not.toMatch(/script|onclick/);
  await expect
    .poll(() => app.loadConfig().signature)
    .toContain('<img width="120" height="60" style="border:0;max-height:60px;max-width:240px;height:auto;width:auto"');
  await app.close();
});
