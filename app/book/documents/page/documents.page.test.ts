import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import type { Html } from '#core/page/html.ts';
import { SECTION_REGISTRY, type CardContext } from '#core/page/sections.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { FileEntry } from '../shared/files.ts';
import { _renderDocRow, badge, folded, twinsAmong } from './documents/rows.ts';

openFrame();
serve({
  '/api/config': {},
  '/api/identity': { installId: 'inst_a' },
  '/api/entity-types': { ok: true, types: {} },
  'POST /api/documents/d1/extract': { ok: true, textLength: 1200, method: 'pdf' },
  '/api/documents/d4/download': () => new Response('Notice is ninety days.'),
  '/api/mail-file/m1/0': () => Response.json({ ok: false, error: 'It is not kept here.' }, { status: 404 }),
});
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const drawn = (html: { text: string }): HTMLElement => Object.assign(document.createElement('div'), { innerHTML: html.text });
const file = { name: 'Plan.pdf', mime: 'application/pdf', at: '2020-03-04' };

test('a file says who sent it, in words and to the pointer', () => {
  const received = drawn(
    _renderDocRow({ ...file, emailId: 'm1', idx: 0, dir: 'in', from: 'Tomas Whitlock <t@x.example>', subject: 'Cold room' }, 'company'),
  );
  expect([received.textContent.replace(/\s+/g, ' ').trim(), received.querySelector('.li')?.getAttribute('title')]).toEqual([
    'Plan.pdf From Tomas WhitlockMar 4, 2020',
    'Plan.pdf · from Tomas Whitlock · Cold room',
  ]);
  const sent = ['you', 'Ann Lee <ann@quill.example>'].map(
    (from) => drawn(_renderDocRow({ ...file, dir: 'out', from }, 'company')).textContent,
  );
  expect(sent).toEqual([expect.stringContaining('Sent by you'), expect.stringContaining('Sent by Ann Lee')]);
  expect(['a.b.DOCX', 'README', 'Offer No. 5', 'x.numbers'].map(badge)).toEqual(['DOC', 'FILE', 'FILE', 'NUMB']);
});

test('two files of one name that came on one day show their size and hour', () => {
  const files = [
    { ...file, at: '2020-03-04T09:05:00', size: 2048 },
    { ...file, at: '2020-03-04T16:40:00', size: 4096 },
    { ...file, at: '2020-03-05T09:05:00', size: 4096 },
  ];
  const twins = twinsAmong(files);
  const rows = files.map((one) =>
    drawn(_renderDocRow(one, 'company', twins.has(one)))
      .textContent.replace(/\s+/g, ' ')
      .trim(),
  );
  expect(rows).toEqual([
    expect.stringMatching(/2 KB\s?Mar 4, 2020, 9:05/),
    expect.stringMatching(/4 KB\s?Mar 4, 2020, 4:40/),
    expect.stringMatching(/you\s?Mar 5, 2020$/),
  ]);
});

test('a picture pasted into plain text is offered a place among the documents; text goes where it is pasted', () => {
  const field = document.body.appendChild(document.createElement('textarea'));
  const paste = (...items: (File | string)[]): string => {
    document.getElementById('toasts')?.replaceChildren();
    const clipboardData = new DataTransfer();
    for (const item of items)
      if (typeof item === 'string') clipboardData.setData('text/plain', item);
      else clipboardData.items.add(item);
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    return document.getElementById('toasts')?.textContent ?? '';
  };
  const picture = new File(['x'], 'image.png', { type: 'image/png' });
  expect([paste(picture), paste(picture, 'A cell of a sheet')]).toEqual([expect.stringContaining('Add to documents'), '']);
  field.remove();
});

test('a long list ends in the number of its older rows', () => {
  const files = Array.from({ length: 5 }, () => file);
  expect(
    [3, 5].map((shown) => drawn(folded(files, (one) => _renderDocRow(one, 'company'), shown)).querySelector('summary')?.textContent),
  ).toEqual(['Show 2 older files →', undefined]);
});

test('a note from a file goes to the account of the open record, or to the record where it has none', () => {
  const goesTo = (record: object): string => {
    Object.assign(on, { _entityDetailState: { type: 'contact', id: 'c1', record: { id: 'c1', firstName: 'Ana', ...record } } });
    on._entityDocsCache['d2'] = { id: 'd2', filename: 'Wishes.txt', mimeType: '' };
    on._zvTlDocCtx(new MouseEvent('contextmenu'), 'd:d2');
    const { companyId, coName } = on._zvNoteSrcCtx();
    return `${companyId} ${coName}`;
  };
  expect([goesTo({ companyId: 'k1', company: 'Orlick' }), goesTo({ partnerId: 'p1', partnerName: 'Fitter' }), goesTo({})]).toEqual([
    'k1 Orlick',
    'p1 Fitter',
    'c1 Ana',
  ]);
  Object.assign(on, { _entityDetailState: null });
});

test('what is marked in the document that is open can be saved as a note, a word of its row can’t', async () => {
  Object.assign(on, { _entityDetailState: { type: 'contact', id: 'c1', record: { id: 'c1', companyId: 'k1' } } });
  const place = drawn({ text: '<div class="card"><div data-zvdocpane="c1"></div><p>Clause.txt</p></div>' });
  document.body.append(place);
  await on._zvDocOpenViewer('d4', 'Clause.txt', '', place.querySelector('p'));
  const offers = (marked: Element, docId: string): boolean => {
    getSelection()?.selectAllChildren(marked);
    on._zvDocRowCtx(new MouseEvent('contextmenu'), docId);
    return [...document.querySelectorAll('.et-ctx-menu')].at(-1)!.textContent.includes('Save the selection');
  };
  on._entityDocsCache['d5'] = { id: 'd5', filename: 'Other.txt', mimeType: '' };
  const [pane, row] = [place.querySelector('pre')!, place.querySelector('p')!];
  expect([offers(pane, 'd4'), offers(row, 'd4'), offers(pane, 'd5')]).toEqual([true, false, false]);
  place.remove();
  Object.assign(on, { _entityDetailState: null });
});

test('a document on a person’s page is offered to the shared view of their company', async () => {
  const shared = vi.spyOn(on, '_maybeShare').mockResolvedValue();
  Object.assign(on, { _entityDetailState: { type: 'contact', id: 'c1', record: { id: 'c1', companyId: 'k1' } } });
  on._entityDocsCache['d3'] = { id: 'd3', filename: 'Wishes.txt', mimeType: '' };
  await on._docAction('share', 'd3');
  expect(shared).toHaveBeenCalledWith(expect.objectContaining({ accountId: 'c1', rootType: 'contact', label: 'Wishes.txt' }));
  shared.mockRestore();
  Object.assign(on, { _entityDetailState: null });
});

test('a file that is gone is told', async () => {
  await on._mailFileOpen('m1', 0, 'Plan.pdf', '');
  expect(document.querySelector('.toast')?.textContent).toMatch(/Could not open Plan\.pdf\s*It is not kept here\./);
});

test('a file that was too large to travel opens on the computer that shared it', async () => {
  await on._ensureMyIdentity();
  const from = (installId: string): object => ({
    entityType: 'document',
    payload: { id: 'd1', name: installId },
    originRef: { installId },
  });
  const context = { mode: 'room', room: { id: 'r1' }, shared: [from('inst_a'), from('inst_b')] } as unknown as CardContext;
  const card = drawn(SECTION_REGISTRY['documents']!.renderRoom!(context) as Html);
  expect([...card.querySelectorAll('.li [onclick*=_zvTlDocOpen]')].map(({ textContent }) => textContent.trim())).toEqual(['inst_a']);
});

test('a shared view lists its documents and takes another', () => {
  const uploads = vi.fn<(id: string, files: FileList) => void>();
  Object.assign(window, { _roomUploadDoc: uploads });
  const context = { mode: 'room', room: { id: 'r1' }, shared: [] as object[] } as unknown as CardContext;
  const { renderRoom } = SECTION_REGISTRY['documents']!;
  expect(drawn(renderRoom!(context) as Html).textContent).toMatch(/No documents yet\.\s*\+ Upload document/);
  const shared = [
    { entityType: 'document', payload: { name: 'Plan.pdf' } },
    { entityType: 'note', label: 'x' },
    { entityType: 'document', label: 'NDA' },
    { entityType: 'document' },
  ];
  const card = drawn(renderRoom!({ ...context, shared } as CardContext) as Html);
  expect([...card.querySelectorAll('.li')].map(({ textContent }) => textContent.trim())).toEqual(['Plan.pdf', 'NDA', 'document']);
  const inTheirs = {
    ...context,
    room: { id: 'r1', mine: false },
    shared: shared.map((one) => ({ ...one, sharedBy: 'ann@quill.example' })),
  };
  expect(card.querySelectorAll('[onclick*=_roomRemoveDoc]')).toHaveLength(3);
  expect(drawn(renderRoom!(inTheirs as unknown as CardContext) as Html).querySelector('[onclick*=_roomRemoveDoc]')).toBeNull();
  const chooser = card.querySelector('input')!;
  const files = new DataTransfer();
  files.items.add(new File(['x'], 'a.txt'));
  chooser.files = files.files;
  on._roomDocChosen('r1', chooser);
  expect(uploads).toHaveBeenCalledWith('r1', chooser.files);
});

test('a document that could not be read says why, and is read again from its row', async () => {
  const damaged: FileEntry = { ...file, src: 'filed', docId: 'd1', noText: 'The file is damaged.' };
  const row = drawn(_renderDocRow(damaged, 'company'));
  expect([row.textContent, row.querySelector('.li')?.getAttribute('title')]).toEqual([
    expect.stringContaining('No text'),
    'Plan.pdf · The file is damaged.',
  ]);
  document.body.append(row);
  row.querySelector<HTMLElement>('[title="Re-extract the text"]')!.click();
  await expect.poll(() => [...document.querySelectorAll('.toast')].at(-1)?.textContent).toContain('Extracted 1,200 chars (pdf)');
});

test('a document that came into a shared account by its name alone says who has the file', async () => {
  const { roomDocuments } = await import('./documents/room.ts');
  const document = { entityType: 'document', payload: { filename: 'Plan.zip' }, sharedBy: 'ben@birch.example' };
  const drawn = (more: object): string => roomDocuments({ room: { id: 'r1' }, shared: [{ ...document, ...more }] } as never).text;
  expect(drawn({})).toContain('The file itself is with ben@birch.example');
  expect(drawn({ hasFile: true })).not.toContain('The file itself');
});
