import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { showPanel } from '#core/page/panels.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { noFiles } from '../shared/file-sum.ts';
import { _docSuggestQueuePush } from './drop/suggestions.ts';
import { _inboxFilesTreeHtml } from './files/tree.ts';

const entry = (docId: string, name: string) => ({ docId, name, mime: '', at: `2026-01-0${docId}`, src: 'filed' });
const group = {
  key: 'c:1',
  name: 'Marsvik',
  companyId: '1',
  count: 4,
  latest: '',
  files: [entry('3', 'c.zip'), entry('2', 'b.zip'), entry('1', 'a.zip'), { emailId: 'm', idx: 0, name: 'd.zip', mime: '', at: '' }],
};
const refused = (status: number, more: object) => Response.json({ ok: false, ...more }, { status });
let [byPath, scores] = [{}, [0, 0]];
const moves = [
  { ok: true, moved: true },
  { ok: true, moved: false },
];
let archived: string[] = [];
const pageRead = Promise.withResolvers<object>();
const varden = { url: 'https://varden.example/', title: 'Varden', chars: 200, have: false };
const looks = [pageRead.promise, { ok: true, page: varden, links: [], more: 0, maxPages: 24, perDoc: 40_000 }];
const uploads = vi.fn(() => Response.json({ ok: true, document: { id: 'sent' } }));

openFrame();
serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  '/api/inbox/files': () => ({ ok: true, groups: [group], total: 4, archived, sum: { ...noFiles(), n: archived.length ? 0 : 4 } }),
  '/api/inbox/files/archive': ({ companyId }: { companyId: string }) => ({ ok: true, archived: (archived = [companyId]) }),
  '/api/inbox/files/group': { ok: true, group },
  '/api/folders': { ok: true, folders: [{ id: 'f1', name: 'Trips', kind: 'plain' }] },
  '/api/entity-search': {
    ok: true,
    results: [{ entityType: 'company', id: 'co', name: 'Pellham Organ Couriers', entityLabel: 'Company' }],
  },
  '/api/org-resources/web/list': { ok: true, docs: [] },
  '/api/org-resources/web/look': () => looks.shift(),
  '/api/documents/refile': () => Response.json(moves.shift()),
  '/api/documents/file-path': () => refused(404, byPath),
  '/api/documents/upload': uploads,
  '/api/documents/suggest-company': () =>
    Response.json({ ok: true, suggestions: scores.map((score, at) => ({ companyId: `co-${at}`, name: `No ${at}`, score })) }),
});
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const lastToast = (): string => [...document.querySelectorAll('.toast')].at(-1)?.textContent.replace(/\s+/g, ' ') ?? '';

test('a selection grows by key and by range, and its move tells what stayed behind', async () => {
  document.body.append(Object.assign(document.createElement('section'), { id: 'inboxFiles' }));
  await on._inboxFilesOpenCo('c:1');
  const press = (key: string, held: MouseEventInit): void => on._zvFilesRowClick(new MouseEvent('click', held), key);
  const selected = () => [...document.querySelectorAll<HTMLElement>('.selected[data-fkey]')].map(({ dataset }) => dataset['fkey']!);
  press('d:3', { shiftKey: true });
  press('d:2', { metaKey: true });
  press('m:m:0', { shiftKey: true });
  press('d:3', { ctrlKey: true });
  expect(selected()).toEqual(['d:2', 'd:1', 'm:m:0']);

  // On another account's card nothing of it can be moved, and no category hides that account's files.
  on._zvFilesChoose('category', 'Contract');
  const other = _inboxFilesTreeHtml({ ...group, key: 'c:2', files: [{ emailId: 'n', idx: 0, name: 'd.zip', mime: '', at: '' }] }).text;
  expect([other.includes('Move to…'), other.includes('d.zip')]).toEqual([false, true]);
  on._zvFilesChoose('category', '');

  const moving = on._zvFilesMoveKeys(selected());
  (await vi.waitUntil(() => document.querySelector<HTMLElement>('#dropResults [data-id=f1] button'), 10_000)).click();
  await moving;
  expect([lastToast(), selected()]).toEqual([
    expect.stringMatching(/Moved 1 to Trips ?1 already there · 1 unfiled attachment left alone/),
    [],
  ]);
});

test('an attachment that is filed stays open, as the document that it is now', async () => {
  await on._inboxFilesOpenCo('c:1');
  await on._zvFilesPreview('m:m:0');
  const [mailed] = group.files.splice(3, 1);
  group.files.push({ ...mailed!, docId: '9' });
  await on._zvFilesReload();
  const current = (): string | undefined => document.querySelector<HTMLElement>('#zvFilesTree .current')?.dataset['fkey'];
  await expect.poll(current).toBe('d:9');
  expect(document.querySelector('#zvFilesPane h3')?.textContent).toBe('d.zip');
});

test('the figures of all files leave an account out as soon as it is archived', async () => {
  await on._inboxFilesOpenCo('');
  const figure = (): string | undefined => document.querySelector('#zvFilesStrip b')?.textContent;
  expect(figure()).toBe('4');
  await on._zvFilesArchiveSet('1', true);
  expect(figure()).toBe('0');
});

test('the panel for web pages says that it still reads, also when it was closed meanwhile, and adds only what the address names', async () => {
  const look = (): HTMLButtonElement => document.querySelector('#zvWrLook')!;
  await on._zvWebResOpen();
  document.querySelector<HTMLInputElement>('#zvWrUrl')!.value = 'varden.example';
  const looking = on._zvWebResLook();
  document.querySelector<HTMLDialogElement>('#zvWr')!.close();
  await on._zvWebResOpen();
  expect([look().disabled, document.querySelector('#zvWrNote')?.textContent]).toEqual([true, expect.stringContaining('still being read')]);
  pageRead.resolve({ ok: false, error: 'There is no page at that address (404).' });
  await looking;
  expect([look().disabled, document.querySelector('#zvWrNote')?.textContent]).toEqual([false, '']);

  const [address, add] = [document.querySelector<HTMLInputElement>('#zvWrUrl')!, document.querySelector<HTMLButtonElement>('#zvWrAdd')!];
  address.value = 'varden.example';
  await on._zvWebResLook();
  expect([add.disabled, document.querySelector('#zvWrFound')?.textContent]).toEqual([false, expect.stringContaining('Varden')]);
  // Another address is typed: what was found is not meant any more.
  address.dispatchEvent(new Event('input'));
  expect([add.disabled, document.querySelector('#zvWrFound')?.textContent]).toEqual([true, '']);
  document.querySelector<HTMLDialogElement>('#zvWr')!.close();
});

test('bytes are sent only where the server can’t use the path', async () => {
  const file = Object.assign(new File(['x'], 'a.txt'), { path: '/a.txt' });
  byPath = { error: 'It stays.' };
  await expect(on._zvDocFile(file, 'company', '1')).rejects.toThrow('It stays.');
  byPath = { sendBytes: true };
  expect([(await on._zvDocFile(file, 'company', '1')).document.id, uploads.mock.calls.length]).toEqual(['sent', 1]);
});

test('another company is suggested only on a strong case against a weak one', async () => {
  const run = (own: number, other: number): Promise<void> => {
    scores = [own, other];
    _docSuggestQueuePush({ id: 'd' }, 'company', 'co-0');
    return on._docSuggestRun();
  };
  await run(5, 12);
  await run(3, 7);
  const asking = run(3, 8);
  const dialog = await vi.waitUntil(() => document.querySelector<HTMLDialogElement>('#docSuggest'), 10_000);
  expect(dialog.querySelectorAll('.li').length).toBe(1);
  dialog.close();
  await asking;

  Object.assign(on, { _entityDetailState: { type: 'contact', id: 'ct', record: { id: 'ct', companyId: 'co-1' } } });
  scores = [0, 12];
  _docSuggestQueuePush({ id: 'd' }, 'contact', 'ct');
  Object.assign(on, { _entityDetailState: { type: 'company', id: 'co-0', record: { id: 'co-0' } } });
  const running = on._docSuggestRun();
  const offered = await vi.waitUntil(() => document.querySelector<HTMLDialogElement>('#docSuggest[open]'), 10_000);
  expect([...offered.querySelectorAll<HTMLButtonElement>('.li button')].map(({ value }) => value)).toEqual(['co-0']);
  offered.close();
  await running;
  Object.assign(on, { _entityDetailState: null });
});

test('a document’s HTML keeps nothing that runs', async () => {
  expect(
    await on._zvDocHtmlClean('<a href="java\tscript:x()">a</a><svg><a xlink:href="javascript:x()">b</a></svg><p onclick="x()">c</p>'),
  ).not.toMatch(/script|onclick/);
});

test('a file over a plain field, such as the chat’s, is for the window; a text is the field’s', () => {
  const field = document.body.appendChild(document.createElement('textarea'));
  const takes = (fill: (dataTransfer: DataTransfer) => unknown): boolean => {
    const dataTransfer = new DataTransfer();
    fill(dataTransfer);
    return !field.dispatchEvent(new DragEvent('dragover', { dataTransfer, bubbles: true, cancelable: true }));
  };
  expect([takes(({ items }) => items.add(new File(['x'], 'rfp.txt'))), takes(({ items }) => items.add('Hello', 'text/plain'))]).toEqual([
    true,
    false,
  ]);
  on._zvDropOverlayReset();
});

test('what is dropped on a deal’s page is offered to that deal first', async () => {
  const page = document.body.appendChild(Object.assign(document.createElement('div'), { id: 'viewEntityDetail' }));
  Object.assign(on, { _entityDetailState: { type: 'opportunity', id: 'o1', record: { id: 'o1', name: 'Loggers' } } });
  void on._dropOpenPicker([new File(['x'], 'terms.txt')]);
  await expect.poll(() => document.querySelector('#dropResults .li')?.textContent.trim()).toMatch(/^Loggers\s*Opportunity/);
  on._dropCancel();
  page.remove();
  Object.assign(on, { _entityDetailState: null });
});

test('what is dropped beside an account’s files is offered to that account first', async () => {
  await on._inboxFilesOpenCo('c:1');
  void on._dropOpenPicker([new File(['x'], 'terms.txt')]);
  await expect.poll(() => document.querySelector('#dropResults .li')?.textContent.trim()).toMatch(/^Marsvik\s*Company/);
  on._dropCancel();
  await on._inboxFilesOpenCo('');
});

test('whoever comes back to the files finds the account that was open, and pressing the menu once more leads to all files', async () => {
  for (const old of document.querySelectorAll('#inboxFiles')) old.remove();
  const head = (): string | undefined => document.querySelector('#panel-documents h1')?.textContent;
  await showPanel('documents');
  await on._inboxFilesOpenCo('c:1');
  await showPanel('companies');
  await showPanel('documents');
  expect(head()).toBe('Marsvik');
  await showPanel('documents');
  expect(head()).toBe('Files');
});

test('where files may go, the places whose name begins with what is typed come first, for Enter takes the first', async () => {
  void on._dropOpenPicker([new File(['x'], 'terms.txt')]);
  const search = document.querySelector<HTMLInputElement>('#dropSearch')!;
  search.value = 'org';
  search.dispatchEvent(new Event('input', { bubbles: true }));
  const names = () => [...document.querySelectorAll<HTMLElement>('#dropResults [data-name]')].map(({ dataset }) => dataset['name']);
  await expect.poll(names).toEqual(['Org resources', 'Pellham Organ Couriers']);
  on._dropCancel();
});
