import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { deflateSync } from 'node:zlib';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import {
  documentFile,
  documentSheet,
  documentsFor,
  fileDocument,
  orgShelf,
  removeDocument,
  saveSheet,
  saveText,
  setThumb,
  type Document,
} from '#book/documents/shared/document.ts';
import { request } from '#core/shared/route.ts';
import { workbookFiles } from '#book/records/shared/sheet-files.ts';
import { strToU8, zipSync } from 'fflate';
import sharp from 'sharp';
import { features } from '#features.server.ts';
import { scriptAi } from '../../../../../services/stand-ins/ai.ts';
import { imitatePrograms } from '../../../../../services/stand-ins/system-programs.ts';
import { documentFiling, textExtraction } from '../door.ts';
import { sealedPdfs } from '../testing.ts';
import { isQuietPdf } from './quiet-pdf.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp(features);
  await app.store.put('company', { id: 'co-1', companyName: 'Marsvik' });
});
afterAll(() => app.close());

async function file(filename: string, body: string | Uint8Array<ArrayBuffer>, mimeType = ''): Promise<Document> {
  const { path } = request({ ...fileDocument, method: 'GET' }, { entityType: 'company', entityId: 'co-1', filename, mimeType });
  const answered = (await (await app.request(path, { method: 'PUT', body })).json()) as { ok: true; document: Document };
  return answered.document;
}
const shown = (id: string): Promise<Response> => app.request(request(documentFile, { id, inline: 1 }).path);

test('a text is filed, shown, written on and removed', async () => {
  const { id, filename, absPath = '' } = await file('../Call: notes.txt', 'Ask for the 2nd dock');
  await app.use(textExtraction).settled();
  expect([filename, app.store.getLinked('co-1').includes(id), app.store.get('document', id)?.extractedText]).toEqual([
    'Call notes.txt',
    true,
    'Ask for the 2nd dock',
  ]);
  expect(await app.api(saveText, { id, text: 'Ask for the 3rd dock, “Süd”' })).toEqual({ ok: true, reextracted: true });
  expect([await (await shown(id)).text(), readFileSync(absPath, 'utf8'), app.store.get('document', id)?.extractedText]).toEqual(
    Array(3).fill('Ask for the 3rd dock, “Süd”'),
  );
  expect(await app.api(removeDocument, { id })).toEqual({ ok: true });
  expect([(await shown(id)).status, app.store.get('document', id), app.store.getLinked('co-1')]).toEqual([404, null, []]);
});

test('a list tells which documents have a picture, and carries none', async () => {
  const [pictured, bare] = [await file('a.pdf', 'a'), await file('b.pdf', 'b')];
  await app.api(setThumb, { docId: pictured.id, dataUrl: 'data:image/png;base64,AAAA' });
  const listed = await app.api(documentsFor, { entityId: 'co-1' });
  const found = 'documents' in listed ? Object.fromEntries(listed.documents.map((one) => [one.id, one])) : {};
  expect([found[pictured.id], found[bare.id]]).toMatchObject([{ hasThumb: true }, { filename: 'b.pdf' }]);
  expect([found[bare.id]?.hasThumb, JSON.stringify(found)]).toEqual([undefined, expect.not.stringContaining('base64')]);
  for (const { id } of [pictured, bare]) await app.api(removeDocument, { id });
});

test('what is shown runs nothing, and other files are only saved', async () => {
  const page = await shown((await file('offer.html', '<script>1</script>')).id);
  const drawing = await shown((await file('logo.svg', '<svg><script>1</script></svg>')).id);
  expect([page.headers.get('content-type'), drawing.headers.get('content-type')]).toEqual(['text/html; charset=utf-8', 'image/svg+xml']);
  for (const { headers } of [page, drawing]) expect(headers.get('content-security-policy')).toMatch(/default-src 'none'.*sandbox/);
  const mail = 'Subject: =?utf-8?Q?K=C3=A4se?=\nContent-Type: text/html\nContent-Transfer-Encoding: base64\n\nPGI+SGk8L2I+';
  expect(await (await shown((await file('Dana.eml', mail)).id)).text()).toBe('Subject: Käse\n\nHi');
  const { id } = await file('setup.exe', 'MZ');
  expect((await shown(id)).status).toBe(415);
  expect(await (await shown((await file('invoice.pdf', '<p>Please log in</p>')).id)).text()).toContain('called a PDF, but it holds none');
  expect((await app.request(request(documentFile, { id }).path)).headers.get('content-disposition')).toMatch(/^attachment/);
});

test('a PDF that may not be changed is shown, unless it runs something', async () => {
  const statuses = [sealedPdfs.quiet, sealedPdfs.scripted].map(async (bytes) => (await shown((await file('Prices.pdf', bytes)).id)).status);
  expect(await Promise.all(statuses)).toEqual([200, 415]);
});

test('an iPhone’s photo is shown and read where a Mac can turn it into a JPEG', async () => {
  expect((await shown((await file('IMG_1.HEIC', 'x')).id)).status).toBe(415);
  const jpeg = await sharp({ create: { width: 9, height: 9, channels: 3, background: 'red' } })
    .jpeg()
    .toBuffer();
  const mac = await startTestApp([
    ...features,
    imitatePrograms({ '/usr/bin/sips': ({ args }) => (writeFileSync(args.at(-1)!, jpeg), '') }).feature,
  ]);
  await scriptAi(mac, 'Total $5.00');
  const { id } = await mac.use(documentFiling).file({ ...orgShelf, filename: 'IMG_1.HEIC', mimeType: '' }, Buffer.from('x'));
  await mac.use(textExtraction).settled();
  expect(mac.store.get('document', id)?.extractedText).toBe('Total $5.00');
  expect((await mac.request(request(documentFile, { id, inline: 1 }).path)).headers.get('content-type')).toBe('image/jpeg');
  await mac.close();
});

test('a document never names another file of this computer', async () => {
  const secret = join(app.dataDir, 'secret.key');
  writeFileSync(secret, 'x');
  await app.store.put('document', { id: 'd-1', filename: 'a.txt', absPath: secret, relPath: 'documents/../secret.key' });
  expect((await shown('d-1')).status).toBe(404);
});

test('a workbook is read and written by sheet', async () => {
  const parts = workbookFiles([{ name: 'Prices', headings: ['Item', 'Price'], rows: [['Gateway', 40]] }]);
  const { id } = await file(
    'Prices.xlsx',
    zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8([...xml].join(''))]))),
  );
  expect(await app.api(saveSheet, { id, sheet: 0, grid: [null, [null, '45']] })).toEqual({ ok: true, sheet: 'Prices' });
  expect(await app.api(documentSheet, { id })).toEqual({
    ok: true,
    sheets: ['Prices'],
    sheet: 0,
    rows: [
      ['Item', 'Price'],
      ['Gateway', '45'],
    ],
    total: 2,
    formulas: [],
  });
  const broken = await file('Old.xlsx', 'no zip');
  expect(await app.api(documentSheet, { id: broken.id })).toMatchObject({ ok: false, error: expect.stringContaining('can’t be read') });
});

test('the words of a document and of slides are read in their order', async () => {
  const zipped = (parts: Record<string, string>): Uint8Array<ArrayBuffer> =>
    zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8([...xml].join(''))]))) as Uint8Array<ArrayBuffer>;
  const cell = (text: string): string => `<w:tc><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`;
  const letter = await file(
    'Offer.docx',
    zipped({
      'word/document.xml': `<w:body><w:p><w:r><w:t>Dear </w:t></w:r><w:r><w:t>R&amp;D</w:t></w:r></w:p><w:tr>${cell('Gateway')}${cell('$40')}</w:tr><w:p/></w:body>`,
    }),
  );
  expect(await (await shown(letter.id)).text()).toBe('Dear R&D\nGateway\t$40');
  const slide = (text: string): string => `<a:p><a:r><a:t>${text}</a:t></a:r></a:p>`;
  const deck = await file('Deck.pptx', zipped({ 'ppt/slides/slide10.xml': slide('Last'), 'ppt/slides/slide2.xml': slide('First') }));
  expect(await (await shown(deck.id)).text()).toBe('--- Slide 1 ---\nFirst\n\n--- Slide 2 ---\nLast');
  expect((await shown((await file('Old.docx', 'x')).id)).status).toBe(415);
});

const stream = (dictionary: string, content: string | Buffer): Buffer =>
  Buffer.concat([Buffer.from(`1 0 obj\n<< ${dictionary} >>\nstream\r\n`), Buffer.from(content), Buffer.from('\nendstream\nendobj\n')]);
test.each([
  ['plain words', stream('/Filter /FlateDecode', deflateSync('BT (JavaScript) Tj ET')), true],
  ['packed objects', stream('/Type /ObjStm', deflateSync('<< /Type /Page >>')), true],
  ['a script', Buffer.from('<< /S /JavaScript /JS (app.alert(1)) >>'), false],
  ['a script whose name is written in codes', Buffer.from('<< /S /J#61vaScr#69pt >>'), false],
  ['a packed script', stream('/Type /ObjStm', deflateSync('<< /S /JavaScript >>')), false],
  ['objects packed in an unknown way', stream('/Type /Obj#53tm /Filter /LZWDecode', 'xyz'), false],
  ['encrypted objects', Buffer.concat([stream('/Type /ObjStm', deflateSync('a')), Buffer.from('trailer << /Encrypt 4 0 R >>')]), false],
])('a PDF with %s', (_, bytes, quiet) => expect(isQuietPdf(bytes)).toBe(quiet));
