import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const server = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  '/api/documents/d1/download': () => new Response('Ask for <b>dock 2</b>', { headers: { etag: 'first' } }),
  '/api/documents/d2/download': () => Response.json({ ok: false, error: 'It is gone.' }, { status: 404 }),
  '/api/documents/d3/sheet': {
    ok: true,
    sheets: ['Q1', 'Q2'],
    sheet: 0,
    rows: [
      ['Item', 'Sum'],
      ['Gateway', '40'],
    ],
    total: 2,
    formulas: ['1,1'],
  },
});
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const stage = document.createElement('main');
document.body.append(stage);
const at = (selector: string): HTMLElement => stage.querySelector<HTMLElement>(selector)!;
const lastSent = (path: string): unknown => server.asked.findLast((one) => one.path === path)?.body;
const toast = (): string | undefined => [...document.querySelectorAll('.toast')].at(-1)?.textContent.replace(/\s+/g, ' ').trim();

beforeEach(() => {
  stage.innerHTML = `
    <section data-edkey="other" hidden><i></i><div id="away" class="doc-pane" data-zvdocpane hidden></div></section>
    <section data-edkey="documents"><i></i><div id="card" class="doc-pane" data-zvdocpane hidden></div><p data-zvviewerhint>Choose one</p></section>
    <section class="card" data-edkey="viewer" hidden><div id="viewer" data-zvviewercard hidden></div></section>`;
});

test('a document goes to the viewer card, else to its own card, else to a pane that can be seen', () => {
  expect(on._zvDocPaneEl()?.id).toBe('card');
  expect(on._zvDocPaneEl(at('[data-edkey=other] i'))?.id).toBe('away');
  expect(on._zvDocPaneEl()?.id).toBe('away');
  at('[data-edkey=viewer]').hidden = false;
  expect(on._zvDocPaneEl(at('[data-edkey=documents] i'))?.id).toBe('viewer');
  stage.innerHTML = '';
  expect(on._zvDocPaneEl()?.id).toBe('viewer');
});

test('a text is read, written on and saved; what fails stays on screen', async () => {
  await on._zvDocOpenViewer('d1', 'Call.txt', '', at('[data-edkey=documents] i'));
  expect([at('#card pre').textContent, at('[data-zvviewerhint]').hidden, on._zvDocPaneDocId]).toEqual([
    'Ask for <b>dock 2</b>',
    true,
    'd1',
  ]);
  await on._zvDocEditOpen('d1', 'Call.txt');
  at('#zvDocEditTa').textContent = '';
  (at('#zvDocEditTa') as HTMLTextAreaElement).value = 'Ask for dock 3';
  server.answers['/api/documents/d1/save-text'] = { ok: false, error: 'The disk is full.' };
  const save = at('#card .primary') as HTMLButtonElement;
  await on._zvDocEditSave('d1', save);
  expect([toast(), save.disabled, save.textContent, (at('#zvDocEditTa') as HTMLTextAreaElement).value]).toEqual([
    'Could not save The disk is full.',
    false,
    'Save',
    'Ask for dock 3',
  ]);
  server.answers['/api/documents/d1/save-text'] = { ok: true };
  const saved = on._zvDocEditSave('d1', save);
  expect(at('#card').inert).toBe(true);
  await saved;
  expect([toast(), lastSent('/api/documents/d1/save-text')]).toEqual([
    'Document saved Written to the vault.',
    { text: 'Ask for dock 3', since: 'first' },
  ]);
  await vi.waitFor(() => expect(at('#card pre')).not.toBeNull());
  on._zvDocPaneClose(at('#card pre'));
  expect([at('#card').hidden, at('#card').childElementCount, at('[data-zvviewerhint]').hidden, on._zvDocPaneDocId]).toEqual([
    true,
    0,
    false,
    '',
  ]);
});

test('what was typed over in a sheet is sent back, and goes for another sheet only with a yes', async () => {
  await on._zvDocOpenViewer('d3', 'Prices.xlsx', '', at('[data-edkey=documents] i'));
  at('#zvSheetTbl [data-r="0"][data-c="0"]').focus();
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  expect(getSelection()?.toString()).toBe('Gateway');
  document.execCommand('insertText', false, 'Sensor');
  const turned = on._zvDocOpenViewer('d3', 'Prices.xlsx', '', null, 1);
  await vi.waitFor(() => expect(document.querySelector('dialog[open]')?.textContent).toContain('Discard what you typed?'));
  document.querySelector('dialog[open]')!.dispatchEvent(new Event('cancel', { cancelable: true }));
  document.querySelector<HTMLDialogElement>('dialog[open]')?.close();
  await turned;
  server.answers['/api/documents/d3/sheet-save'] = { ok: true, sheet: 'Q1' };
  await on._zvSheetEditSave('d3', 0, at('#card header button') as HTMLButtonElement);
  expect(lastSent('/api/documents/d3/sheet-save')).toEqual({ sheet: 0, grid: [null, ['Sensor']] });
  expect(toast()).toContain('Sheet “Q1” written back into the .xlsx');
});

test('an amount and a day that are typed as people write them stay ones, so that the sheet still sums them up', async () => {
  const rows = [
    ['Item', 'Price', 'From', 'Off'],
    ['0047', '1234.5', '2027-01-05', '15%'],
  ];
  const before = server.answers['/api/documents/d3/sheet'];
  server.answers['/api/documents/d3/sheet'] = { ok: true, sheets: ['Q1'], sheet: 0, rows, total: 2, formulas: [] };
  await on._zvDocOpenViewer('d3', 'Prices.xlsx', '', at('[data-edkey=documents] i'));
  const typed: [row: number, column: number, text: string][] = [
    [1, 0, '0048'],
    [1, 1, '$1,300.00'],
    [1, 2, '2/15/2027'],
    [1, 3, '7,5 %'],
    [2, 1, '12,50'],
    [2, 2, '15.4.2027'],
    [2, 3, '20'],
  ];
  for (const [row, column, text] of typed) {
    at(`#zvSheetTbl [data-r="${row}"][data-c="${column}"]`).focus();
    document.execCommand('insertText', false, text);
  }
  await on._zvSheetEditSave('d3', 0, at('#card header button') as HTMLButtonElement);
  const grid = [null, ['0048', '1300', '2027-02-15', '7.5%'], [null, '12.5', '2027-04-15', '20%']];
  expect(lastSent('/api/documents/d3/sheet-save')).toEqual({ sheet: 0, grid });
  server.answers['/api/documents/d3/sheet'] = before;
});

test('of two sheets pressed one after the other, the second stays', async () => {
  const path = '/api/documents/d3/sheet';
  const first = server.answers[path] as object;
  const slow = Promise.withResolvers<object>();
  server.answers[path] = () => slow.promise;
  const early = on._zvDocOpenViewer('d3', 'Prices.xlsx', '', at('[data-edkey=documents] i'), 0);
  await vi.waitFor(() => expect(at('#card').hidden).toBe(false));
  server.answers[path] = { ...first, sheet: 1, rows: [['Spring']] };
  await on._zvDocOpenViewer('d3', 'Prices.xlsx', '', null, 1);
  slow.resolve(first);
  await early;
  expect(at('#zvSheetTbl').textContent).toContain('Spring');
  server.answers[path] = first;
});

test('a document over the page goes with its viewer, and never while it is written on', async () => {
  on._zvTlDocOpen('d2', 'Gone.txt', '');
  await vi.waitFor(() => expect(document.querySelector('#zvTlDoc [role=alert]')?.textContent).toContain('It is gone.'));
  on._zvTlDocOpen('d1', 'Call.txt', '');
  await vi.waitFor(() => expect(document.querySelector('#zvTlDoc pre')).not.toBeNull());
  expect(document.querySelectorAll('#zvTlDoc')).toHaveLength(1);
  await on._zvDocEditOpen('d1', 'Call.txt');
  const dialog = document.querySelector<HTMLDialogElement>('#zvTlDoc')!;
  dialog.querySelector<HTMLElement>(':scope > form > header > button')!.click();
  await vi.waitFor(() => expect(dialog.querySelector('dialog[open]')?.textContent).toContain('Discard what you typed?'));
  dialog.querySelector<HTMLDialogElement>('dialog[open]')!.close();
  on._zvDocPaneClose(dialog.querySelector('textarea'));
  await vi.waitFor(() => expect(document.querySelector('#zvTlDoc')).toBeNull());
});

test('a document that is pressed where the viewer card can’t be seen shows over the page, or brings that card into view', async () => {
  at('[data-edkey=viewer]').hidden = false;
  const large = document.createElement('dialog');
  stage.append(large);
  large.showModal();
  on._zvTlDocOpen('d1', 'Call.txt', '');
  await vi.waitFor(() => expect(document.querySelector('#zvTlDoc pre')).not.toBeNull());
  document.querySelector<HTMLDialogElement>('#zvTlDoc')!.close();
  large.close();
  stage.style.cssText = 'height: 300px; overflow: auto';
  at('[data-edkey=viewer]').style.cssText = 'margin-top: 3000px; height: 200px';
  on._zvTlDocOpen('d1', 'Call.txt', '');
  await vi.waitFor(() => expect(at('#viewer pre')).not.toBeNull());
  expect(stage.scrollTop).toBeGreaterThan(2000);
});
