import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { workbookOf } from '#core/server/workbook/testing.ts';
import { features } from '#features.server.ts';
import { scriptAi } from '../../../../../services/stand-ins/ai.ts';
import { orgShelf, setCategory, type Document } from '../../shared/document.ts';
import { _icnsPng, _uploadIsImage } from '../documents/pictures.ts';
import { documentFiling, textExtraction } from '../door.ts';
import { pdfOf, zipOf } from '../testing.ts';
import { _emlInviteFrom } from './mail-text.ts';

let app: TestApp;
beforeAll(async () => void (app = await startTestApp(features)));
afterAll(() => app.close());

async function read(filename: string, bytes: Buffer, meanwhile?: (id: string) => unknown): Promise<Document> {
  const { id } = await app.use(documentFiling).file({ ...orgShelf, filename, mimeType: '' }, bytes);
  await meanwhile?.(id);
  await app.use(textExtraction).settled();
  return app.store.get('document', id)!;
}

const slide = (text: string): string =>
  `<p:sld><a:p><a:r><a:t>${text}</a:t></a:r><a:br/><a:r><a:t>R&amp;</a:t></a:r><a:r><a:t>D</a:t></a:r></a:p></p:sld>`;
const word = `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body><w:p><w:r><w:t>Clause one</w:t></w:r></w:p></w:body></w:document>`;
const cell = (text: string): string => `<w:tc><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`;
const letter = {
  'word/document.xml': `<w:body><w:p><w:pPr><w:tabs><w:tab w:pos="9"/></w:tabs></w:pPr><w:r><w:t>Harlow</w:t><w:br/><w:t>Bath</w:t></w:r></w:p><w:tbl><w:tr>${cell('Dock')}${cell('$9')}</w:tr></w:tbl></w:body>`,
  'word/header1.xml': '<w:hdr><w:p><w:r><w:t>Varden Ltd</w:t></w:r></w:p></w:hdr>',
  'word/footnotes.xml': '<w:footnotes><w:footnote><w:p><w:r><w:t>Net</w:t></w:r></w:p></w:footnote></w:footnotes>',
};
const form = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Annots[4 0 R]>>endobj
4 0 obj<</Type/Annot/Subtype/Widget/FT/Tx/T(Crates)/V(25)/Rect[0 0 9 9]>>endobj
trailer<</Root 1 0 R>>
%%EOF`;
const latin = (text: string): Buffer => Buffer.from(text, 'latin1');

test.each([
  [
    'deck.pptx',
    zipOf(Object.fromEntries([10, 2].map((n) => [`ppt/slides/slide${n}.xml`, slide(`No ${n}`)]))),
    '--- Slide 1 ---\nNo 2\nR&D\n\n--- Slide 2 ---\nNo 10\nR&D',
  ],
  ['terms.docx', zipOf({ 'word/document.xml': word }), 'Clause one'],
  ['letter.docx', zipOf(letter), 'Varden Ltd\nHarlow\nBath\nDock\t$9\nNet'],
  ['order.pdf', latin(form), 'Crates: 25'],
  ['old.xls', workbookOf({ Q3: [['Kiel', 4]] }, { bookType: 'biff8' }), '--- Q3 ---\nKiel\t4'],
  ['page.html', latin('<meta charset="iso-8859-1"><script>no()</script><p>Gr\xfc<b>n</b></p>'), 'Grün'],
  ['mail.eml', latin('Subject: =?iso-8859-1?Q?K=E4se?=\nContent-Type: text/plain; charset=iso-8859-1\n\nS\xfcd'), 'Subject: Käse\n\nSüd'],
  ['talk.MOV', latin('x'), ''],
])('%s is read', async (name, bytes, text) => {
  const document = await read(name, bytes);
  expect([document.extractedText, document.extractError]).toEqual([text, undefined]);
});

test('every page of a PDF is read, and what was set meanwhile stays; a broken one says so', async () => {
  const document = await read('a.pdf', pdfOf('First', 'Halibut'), (docId) => app.api(setCategory, { docId, category: 'Legal' }));
  expect(document).toMatchObject({ extractedText: 'First\nHalibut', pages: 2, docCategory: 'Legal' });
  expect(await read('b.pdf', latin('no'))).toMatchObject({ extractedText: '', extractError: expect.stringContaining('could not be read') });
});

test('a file that is protected by a password says so', async () => {
  const key = `<${'ab'.repeat(32)}>`;
  const seal = `9 0 obj<</Filter/Standard/V 1/R 2/O${key}/U${key}/P -4>>endobj\ntrailer<</Root 1 0 R/Encrypt 9 0 R/ID[${key}${key}]>>`;
  const pdf = `%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n2 0 obj<</Type/Pages/Kids[]/Count 0>>endobj\n${seal}\n%%EOF`;
  const office = Buffer.concat([Buffer.from('d0cf11e0a1b11ae1', 'hex'), Buffer.from('EncryptedPackage', 'utf16le')]);
  for (const [name, bytes] of [
    ['e.pdf', latin(pdf)],
    ['e.docx', office],
    ['e.pptx', office],
  ] as const)
    expect((await read(name, bytes)).extractError).toBe('This file could not be read: it is protected by a password');
});

test('the AI looks at the cover of a PDF that names no sender', async () => {
  const model = await scriptAi(app, 'varden.example');
  expect((await read('c.pdf', pdfOf('Offer'))).extractedText).toBe('Offer\n\nvarden.example');
  expect(JSON.stringify(model.asked)).toContain('data:image/jpeg;base64,/9j/');
  expect([(await read('d.pdf', pdfOf('www.varden.example'))).extractedText, model.asked.length]).toEqual(['www.varden.example', 1]);
});

test('an invitation starts when its event does, in the zone it names', async () => {
  const zone =
    'BEGIN:VTIMEZONE\nTZID:Other\nBEGIN:STANDARD\nDTSTART:16010101T020000\nTZOFFSETFROM:+0100\nTZOFFSETTO:+0100\nEND:STANDARD\nEND:VTIMEZONE';
  const calendar = (start: string) =>
    `BEGIN:VCALENDAR\n${zone}\nBEGIN:VEVENT\nSUMMARY:Demo\\, live\nATTENDEE;CN="Dana";PARTSTAT=accepted:mailto:D@x.example\n${start}\nEND:VEVENT\nEND:VCALENDAR`;
  expect(await _emlInviteFrom(calendar('DTSTART;TZID=Pacific Standard Time:20260701T090000'))).toMatchObject({
    method: 'PUBLISH',
    summary: 'Demo, live',
    startsAt: '2026-07-01T16:00:00.000Z',
    attendees: [{ email: 'd@x.example', name: 'Dana', partstat: 'ACCEPTED' }],
  });
  expect((await _emlInviteFrom(calendar('DTSTART;TZID=Other:20260701T090000')))?.startsAt).toBe('2026-07-01T08:00:00.000Z');
  expect(await _emlInviteFrom(calendar('UID:1'))).toBeNull();
});

test('pictures are told by their bytes', () => {
  const chunk = (type: string): string => `${type}\0\0\0\x14\x89PNG....${type}`;
  const icon = (...types: string[]) => _icnsPng(latin(`icns\0\0\xff\xff${types.map(chunk).join('')}`))?.toString('latin1', 8);
  expect([icon('icp5', 'ic09', 'ic08'), icon('icp5', 'icp4'), icon('none')]).toEqual(['ic08', 'icp5', undefined]);
  expect(['\xff\xd8\xff.........', '\xff\xd8\xff...', '....ftypheic', '<!doctype html>'].map((head) => _uploadIsImage(btoa(head)))).toEqual(
    [true, false, true, false],
  );
});
