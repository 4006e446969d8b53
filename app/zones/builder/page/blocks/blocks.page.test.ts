import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import { _roomBlocks, _roomState, holdBlocks, holdZone, openEditor, type RoomState } from '../state.ts';

openFrame();
const served = serve({});
await import('#core/page/ground.ts');
// The start page, which these join.
Object.assign(window, { _zvsAction: () => {}, _zvsView: () => {}, _roomMiniModal: () => {}, _roomCloseMini: () => {} });
await import('../builder.ts');
await import('../second-half.ts');
const canvas = document.body.appendChild(Object.assign(document.createElement('div'), { id: 'rbCanvas' }));

const call = { txId: '', transcript: '', full: '', meeting: false, ai: false, rank: 1 };
const calls = [
  { ...call, id: 'c1', subject: 'Demo', at: '2025-03-04', summary: 'Highlights', text: 'Transcript: Hi' },
  { ...call, id: 'c2', subject: 'Price', at: '2025-05-01', summary: '', text: 'Transcript: Hi' },
  { ...call, id: 'c3', subject: '', at: '2024-12-30', summary: '', text: 'Price agreed' },
];
const threads = ['a', 'b', 'c', 'd'].map((key) => ({ key, subject: key, msgs: [] }));

function edit(...blocks: Block[]): void {
  const pf = {
    ok: true,
    company: { id: 'sea', name: 'Marsvik' },
    contacts: [],
    partnerRoster: [],
    roster: [],
    orgRoster: [],
    components: [],
    calls,
    threads,
    autoSteps: [],
  };
  holdZone({ companyId: 'sea', entityType: 'company', variant: '', roomId: '', pf: pf as never, origin: '', opps: [] } satisfies RoomState);
  holdBlocks(blocks.map((block) => ({ title: 'x', audIds: [], ...block })));
  openEditor(blocks[0]?.id ?? '');
  on._rbRender();
}
const held = (id: string): Block => on._rbFind(id) ?? { kind: '' };
const toasts = (): string => document.getElementById('toasts')?.textContent ?? '';
beforeEach(() => {
  served.asked.length = 0;
  document.getElementById('toasts')?.replaceChildren();
});

test('summaries and notes of calls reach the page, and never what was said word for word', () => {
  edit({ id: 'log', kind: 'calllog' });
  for (const { id } of [...calls, calls[0]!]) on._rbCallAdd('log', new Option('', id) as unknown as HTMLSelectElement);
  expect(held('log').calls?.map(({ at, title, summary }) => [at, title, summary])).toEqual([
    ['2025-05-01', 'Price', ''],
    ['2025-03-04', 'Demo', 'Highlights'],
    ['2024-12-30', 'Call', 'Price agreed'],
  ]);
  edit({ id: 'notes', kind: 'notes', title: 'Call notes' });
  for (const { id } of calls.slice(0, 2)) on._rbCallPick('notes', new Option('', id) as unknown as HTMLSelectElement);
  expect(held('notes')).toMatchObject({ title: 'Demo', body: '', callIds: ['c1', 'c2'] });
  on._rbSet('notes', 'body', 'They want two doors.');
  on._rbCallPick('notes', new Option('', 'c2') as unknown as HTMLSelectElement);
  expect(held('notes').body).toBe('They want two doors.');
});

test('a fourth thread is refused until another one is unticked', () => {
  edit({ id: 'mail', kind: 'emails' });
  for (const at of [0, 1, 2, 3]) on._rbThread('mail', at, true);
  expect(held('mail').threadKeys).toEqual(['a', 'b', 'c']);
  expect(toasts()).toContain('Up to 3 threads per block');
  expect(canvas.querySelectorAll(':checked')).toHaveLength(3);
  on._rbThread('mail', 0, false);
  on._rbThread('mail', 3, true);
  expect(held('mail').threadKeys).toEqual(['b', 'c', 'd']);
});

test('questions without an answer move into the form that readers see, also one that was published before', () => {
  const rows = [{ q: 'Who?', a: 'We' }, { q: ' How many? ', a: '' }, { q: 'When?' }];
  edit(
    { id: 'qa', kind: 'qa', rows },
    { id: 'hidden', kind: 'form', body: '', hidden: true },
    { id: 'form', kind: 'form', body: '', fields: ['Where?'], groups: [{ label: 'Place', at: 0 }] },
  );
  on._rbQaMove('qa');
  expect(held('qa').rows).toEqual([{ q: 'Who?', a: 'We' }]);
  expect(held('form').body).toBe('## Place\nWhere?\nHow many?\nWhen?');
  expect(toasts()).toContain('2 questions they answer on the page');
});

test('Tab moves the lines of a text, and a jump is put where the caret stands', () => {
  edit({ id: 'text', kind: 'section', body: 'one\ntwo' }, { id: 'price', kind: 'pricing', title: 'What it costs' });
  const box = canvas.querySelector('textarea')!;
  box.setSelectionRange(4, 4);
  box.dispatchEvent(new KeyboardEvent('keydown', { key: 'Tab', bubbles: true }));
  expect(held('text').body).toBe('one\n  two');
  const jump = [...canvas.querySelectorAll('button')].find(({ textContent }) => textContent.trim() === 'Jump')!;
  jump.click();
  document.querySelector<HTMLElement>('#rbFmtJumpPop [data-lbl="What it costs"]')?.click();
  expect(held('text').body).toBe('one\n  [What it costs](#What it costs)two');
});

test('a story is saved once the typing pauses, and a cover that comes too late is dropped', async () => {
  vi.useFakeTimers();
  edit({ id: 'ex', kind: 'cases', rows: [{ label: 'Orlick', url: 'orlick.example', companyId: 'o' }] });
  const answer = Promise.withResolvers<object>();
  served.answers['/api/zone/case-cover'] = () => answer.promise;
  served.answers['/api/zone/case-save'] = { ok: true, companyId: 'o' };
  for (const headline of ['S', 'Sa', 'Saved a day']) on._rbCaseSet('ex', 0, 'headline', headline);
  vi.advanceTimersByTime(900);
  vi.useRealTimers();
  expect(served.asked).toMatchObject([{ path: '/api/zone/case-save', body: { companyId: 'o', headline: 'Saved a day' } }]);

  const cover = on._rbCaseCover('ex', 0);
  on._rbCaseSet('ex', 0, 'url', 'other.example');
  answer.resolve({ ok: true, image: 'data:image/png;base64,', source: 'og' });
  expect([await cover, held('ex').rows?.[0]?.image]).toEqual(['', undefined]);
});

test('an example is tied to its account also when its name is typed after its address', async () => {
  edit({ id: 'ex', kind: 'cases', rows: [{ label: '', url: '' }] });
  served.answers['/api/zone/case-save'] = { ok: true, companyId: 'o', name: 'Orlick' };
  const name = (): HTMLInputElement => canvas.querySelectorAll('input')[2]!;
  const type = (typed: string): unknown => {
    name().value = typed;
    return ['input', 'change'].map((kind) => name().dispatchEvent(new Event(kind, { bubbles: true })));
  };
  type('Orl');
  on._rbCaseSet('ex', 0, 'url', 'orlick.example');
  type('Orlick');
  await vi.waitFor(() => expect(held('ex').rows?.[0]).toMatchObject({ label: 'Orlick', companyId: 'o' }));
});

test('a picture that comes while somebody types takes them nothing', async () => {
  edit({ id: 'ex', kind: 'cases', rows: [{ label: 'Orlick', url: 'orlick.example' }] });
  served.answers['/api/zone/case-cover'] = { ok: true, image: 'data:image/png;base64,', source: 'og' };
  const box = canvas.querySelector('textarea')!;
  box.value = 'Saved a day';
  box.dispatchEvent(new Event('input', { bubbles: true }));
  box.focus();
  box.setSelectionRange(5, 7);
  await on._rbCaseCover('ex', 0);
  const now = document.activeElement as HTMLTextAreaElement;
  expect([now === box, now.value, now.selectionStart, now.selectionEnd]).toEqual([false, 'Saved a day', 5, 7]);
});

test('another party brings its own facts; what was typed stays', async () => {
  edit({ id: 'about', kind: 'about', title: 'About us', party: 'mine' });
  const facts = { ok: true, tagline: '', blurb: '', location: '', examples: [] };
  served.answers['/api/room/party'] = { ...facts, name: 'Quill', logo: 'https://quill.example/logo.png', site: 'https://quill.example' };
  await on._rbAboutFill('about', true);
  on._rbAboutSet('about', 'site', 'https://quill.example/us');
  served.answers['/api/room/party'] = { ...facts, name: 'Harlow', logo: '', site: 'https://harlow.example' };
  const text = canvas.querySelector<HTMLTextAreaElement>('.rbfmtwrap textarea')!;
  text.value = 'We freeze fish.';
  text.dispatchEvent(new Event('input', { bubbles: true }));
  on._rbAboutWho('about', 'Harlow');
  await vi.waitFor(() => expect(held('about').title).toBe('About Harlow'));
  expect(held('about')).toMatchObject({ name: 'Harlow', logo: '', site: 'https://quill.example/us', blurb: 'We freeze fish.' });
});

test('a draft that comes while somebody writes takes them nothing', async () => {
  edit({ id: 'why', kind: 'section', body: '' });
  const draft = Promise.withResolvers<object>();
  served.answers['/api/room/ai-fill'] = () => draft.promise;
  const done = on._rbAiFill('why', document.createElement('button'));
  on._rbSet('why', 'body', 'My own words.');
  draft.resolve({ ok: true, text: 'A draft.' });
  await done;
  expect(held('why').body).toBe('My own words.\n\nA draft.');
  await on._rbAiFill('why', document.createElement('button'));
  expect(held('why').body).toBe('A draft.');
  [...document.querySelectorAll<HTMLElement>('#toasts button')].findLast(({ textContent }) => textContent.trim() === 'Undo')?.click();
  expect(held('why').body).toBe('My own words.\n\nA draft.');
});

test('what is drafted for one of two readers of the same name is shown to the one of that role', async () => {
  edit({ id: 'why', kind: 'section' });
  const readers = ['Purchasing', 'Plant engineer'].map((jobTitle) => ({ id: jobTitle, name: 'Márek Keller', email: '', jobTitle }));
  Object.assign(_roomState.pf, { contacts: readers });
  const left = document.body.appendChild(Object.assign(document.createElement('div'), { id: 'rbLeft' }));
  left.innerHTML = readers.map(({ id }) => `<input type="checkbox" class="roomCon" value="${id}" checked>`).join('');
  const drafts = ['Plant engineer', 'Purchasing', 'Owner'].map((role) => ({ forName: 'marek keller', role, text: role }));
  served.answers['/api/room/ai-fill'] = { ok: true, blocks: drafts };
  await on._roomAiSuggest({ disabled: false, textContent: '' });
  expect(_roomBlocks.slice(1).map(({ audIds }) => audIds)).toEqual([['Plant engineer'], ['Purchasing'], ['Purchasing']]);
  left.remove();
});

test('a button that was busy has its icon again, and a page saved by a word processor its letters', async () => {
  edit({ id: 'docs', kind: 'docs' }, { id: 'page', kind: 'embed' });
  served.answers['/api/documents'] = { ok: true, documents: [] };
  const button = [...canvas.querySelectorAll('button')].find(({ textContent }) => textContent.includes('account’s files'))!;
  await on._rbRepoPick('docs', button);
  expect([button.textContent.trim(), button.querySelector('svg') !== null]).toEqual(['From the account’s files', true]);

  const bytes = Uint8Array.from('<meta charset=windows-1252><p>Caf\xe9', (letter) => letter.charCodeAt(0));
  vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementationOnce(function (this: HTMLInputElement) {
    const chosen = new DataTransfer();
    chosen.items.add(new File([bytes], 'Menu.htm', { type: 'text/html' }));
    this.files = chosen.files;
    this.dispatchEvent(new Event('change'));
  });
  await on._rbEmbedPick('page', document.createElement('button'));
  expect(held('page').html).toContain('Café');
});

test('a newer quote of the same name takes the place of the old one’s pages', async () => {
  const old = 'data:image/jpeg;base64,b2xk';
  edit(
    { id: 'price', kind: 'pricing', quoteDocId: 'first' },
    { id: 'docs', kind: 'docs', rows: [{ label: 'Quote.pdf', image: old, pages: [old] }] },
  );
  const page =
    '1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj 2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj 3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 90 90]>>endobj';
  served.answers['/api/documents'] = { ok: true, documents: [{ id: 'second', filename: 'Quote.pdf', mimeType: 'application/pdf' }] };
  const file = new Blob([`%PDF-1.4\n${page}\ntrailer<</Root 1 0 R>>\n%%EOF`]);
  served.answers['/api/documents/bytes'] = () => new Response(file);
  await on._rbQuotePick('price');
  await on._rbQuoteLink('price', 0);
  const [row, ...others] = held('docs').rows ?? [];
  expect(others).toEqual([]);
  expect([row?.pages?.length, row?.image === row?.pages?.[0], row?.image === old]).toEqual([1, true, false]);

  // Who goes on to another zone before the pages are there hears that they are missing.
  const drawn = on._rbSlidesApply('docs', 0, await file.arrayBuffer());
  edit({ id: 'other', kind: 'docs' });
  expect([await drawn, toasts()]).toEqual([false, expect.stringContaining('Quote.pdf has no pages yet')]);
});

test('a quote lands where readers see it, and they are told of it only when they can open it', async () => {
  edit({ id: 'price', kind: 'pricing' }, { id: 'old', kind: 'docs', hidden: true, rows: [] });
  Object.assign(_roomState.pf, { room: { id: 'Room-1', roomToken: 't' } });
  served.answers['/api/room/usage'] = { ok: true, live: false };
  served.answers['/api/documents'] = { ok: true, documents: [{ id: 'd', filename: 'Quote.docx' }] };
  const toldOf = (): unknown[] => served.asked.filter(({ path }) => path === '/api/room/usage');
  await on._rbQuotePick('price');
  // A deal's page has its quote from the account.
  expect(served.asked.findLast(({ path }) => path === '/api/documents')?.query.get('includeRelated')).toBe('true');
  vi.useFakeTimers();
  await on._rbQuoteLink('price', 0);
  vi.runAllTimers();
  const shown = _roomBlocks.find(({ kind, hidden }) => kind === 'docs' && !hidden)?.rows ?? [];
  expect([held('old').rows, shown, toldOf()]).toMatchObject([[], [{ label: 'Quote.docx' }], []]);

  shown[0]!.url = 'https://quill.example/quote';
  await on._rbQuoteLink('price', 0);
  vi.runAllTimers();
  vi.useRealTimers();
  expect(toldOf()).toHaveLength(1);

  // The price still leads to it once it has a name for readers.
  openEditor(_roomBlocks.find(({ rows }) => rows === shown)?.id ?? '');
  on._rbRender();
  const name = [...canvas.querySelectorAll('input')].find((box) => box.value === 'Quote.docx')!;
  for (const typed of ['', 'Your quote']) {
    name.value = typed;
    name.dispatchEvent(new Event('input', { bubbles: true }));
  }
  expect([shown[0]?.label, held('price').quoteLabel]).toEqual(['Your quote', 'Your quote']);
});

test('a figure that is added to a scorecard can be written at once', async () => {
  served.answers['/api/component/list'] = { ok: true, components: [] };
  await on.openAddData('company', 'sea', 'Marsvik');
  on._adList(['scorecard', 0, 'metrics']);
  expect(document.activeElement).toBe([...document.querySelectorAll('#adBody [aria-label=Name]')].at(-1));
  document.querySelector<HTMLDialogElement>('#addDataModal')?.close();
});

test('what is typed while the list of saved data comes stays, with the caret', async () => {
  const list = Promise.withResolvers<object>();
  served.answers['/api/component/list'] = () => list.promise;
  served.answers['/api/component/save'] = { ok: true, id: 'c' };
  const opening = on.openAddData('lead', 'sea', 'Marsvik');
  await vi.waitFor(() => expect(document.querySelector('#adTitle')).not.toBeNull());
  const title = document.querySelector<HTMLInputElement>('#adTitle')!;
  title.value = 'Site scores';
  title.dispatchEvent(new Event('input', { bubbles: true }));
  list.resolve({ ok: true, components: [{ id: 'c', kind: 'summary', title: 'Old', data: {} }] });
  await opening;
  expect([document.activeElement, document.querySelector('#adHeld')?.textContent]).toEqual([title, expect.stringContaining('Old')]);
  on._adImportRead('[{"site":"Bergen"}]', 'my_site-list.JSON');
  on._adImportUse();
  await on._adSave(document.createElement('button'));
  expect(served.asked.find(({ path }) => path === '/api/component/save')?.body).toMatchObject({
    entityType: 'company',
    kind: 'table',
    title: 'Site scores',
    provider: 'Import',
    raw: [{ site: 'Bergen' }],
    rows: [['Bergen']],
  });
  on.closeAddData();
});

test('the rows of a block are moved by their grips, with the keys and with the mouse', () => {
  const labels = (): unknown[] | undefined => held('list').rows?.map(({ label }) => label);
  const grips = (): HTMLElement[] => [...canvas.querySelectorAll<HTMLElement>('.zvRo-grip')];
  for (const kind of ['docs', 'links', 'pricing', 'tasks', 'qa', 'updates', 'schedule', 'cases']) {
    edit({ id: 'list', kind, rows: [{ label: 'a' }, { label: 'b' }, { label: 'c' }] });
    expect([kind, grips().length]).toEqual([kind, 3]);
  }
  edit({ id: 'list', kind: 'links', rows: [{ label: 'a' }, { label: 'b' }, { label: 'c' }] });
  grips()[0]!.focus();
  for (let press = 0; press < 3; press += 1)
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowDown', altKey: true, bubbles: true }));
  expect([labels(), document.activeElement === grips()[2]]).toEqual([['b', 'c', 'a'], true]);

  const row = grips()[0]!.parentElement!;
  const { top } = row.getBoundingClientRect();
  grips()[2]!.dispatchEvent(new DragEvent('dragstart', { bubbles: true, dataTransfer: new DataTransfer() }));
  row.dispatchEvent(new DragEvent('dragover', { bubbles: true, cancelable: true, clientY: top + 1 }));
  row.dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, clientY: top + 1 }));
  expect(labels()).toEqual(['a', 'b', 'c']);
});

test('whoever chooses a block writes it next, and each control says which block it concerns', () => {
  edit({ id: 'why', kind: 'section', title: 'Why now' });
  const opener = document.body.appendChild(document.createElement('button'));
  opener.focus();
  on._rbAddMenu(opener);
  [...document.querySelectorAll<HTMLElement>('#rbAddPop button')].find((one) => one.textContent?.includes('Schedule'))!.click();
  const card = document.activeElement?.closest('.rb-block');
  expect([document.activeElement?.matches('.rb-body input'), card?.querySelector('.rb-handle')?.ariaDescription]).toEqual([
    true,
    '2 of 2, Alt+↑ or Alt+↓ moves it',
  ]);
  expect([...canvas.querySelectorAll('.rb-head button')].map((one) => one.getAttribute('aria-label'))).toEqual([
    'Hide Why now',
    'Remove Why now',
    'Hide Schedule',
    'Remove Schedule',
  ]);
  opener.remove();
});

test('a block or a row that said something comes back to its place with a press', () => {
  const undo = (): void =>
    [...document.querySelectorAll<HTMLElement>('#toasts button')].findLast((one) => one.textContent === 'Undo')!.click();
  edit({ id: 'why', kind: 'section', body: 'A week of work' }, { id: 'prices', kind: 'pricing', rows: [{ item: 'Sensor' }, { item: '' }] });
  on._rbDel('why');
  expect(held('why').kind).toBe('');
  undo();
  expect(on._roomBlocks.map(({ id }) => id)).toEqual(['why', 'prices']);
  on._rbRowDel('prices', 0);
  undo();
  expect(held('prices').rows).toEqual([{ item: 'Sensor' }, { item: '' }]);
  edit({ id: 'log', kind: 'calllog', calls: [{ id: 'c2', summary: 'In my words' }, { id: 'c1' }], callIds: ['c2', 'c1'] });
  on._rbCallDel('log', 0);
  expect(held('log').callIds).toEqual(['c1']);
  undo();
  expect(held('log')).toMatchObject({ calls: [{ summary: 'In my words' }, {}], callIds: ['c2', 'c1'] });
  document.getElementById('toasts')?.replaceChildren();
  on._rbRowDel('prices', 1);
  expect(toasts()).toBe('');
});

test('news stand with the latest on top', () => {
  edit({ id: 'news', kind: 'updates', rows: [{ label: '2026-01-02 · Older' }] });
  on._rbRowAdd('news', { label: '2026-02-03 · Newer' });
  expect(held('news').rows?.map(({ label }) => label)).toEqual(['2026-02-03 · Newer', '2026-01-02 · Older']);
});

test.each([
  ['updates', 'Add an update', 0],
  ['tasks', 'Add a step', 1],
])('a row that is added to %s can be written at once', (kind, label, at) => {
  edit({ id: 'rows', kind, rows: [{ label: 'Before' }] });
  [...canvas.querySelectorAll('button')].find(({ textContent }) => textContent.trim() === label)?.click();
  expect(document.activeElement?.closest('.rb-row')).toBe(canvas.querySelectorAll('.rb-row')[at]);
});

test('of two sections with one title, a press in the preview opens the one that was pressed', () => {
  edit({ id: 'first', kind: 'links', title: 'Links' }, { id: 'second', kind: 'links', title: 'Links' });
  on._rbEditByTitle('Links', 'second');
  expect(canvas.querySelector('.rb-body')?.closest('[data-id]')?.getAttribute('data-id')).toBe('second');
  on._rbEditByTitle('links ');
  expect(canvas.querySelector('.rb-body')?.closest('[data-id]')?.getAttribute('data-id')).toBe('first');
});

test('the buttons over a long text leave it where it was read, and an undo selects no more than they wrote', () => {
  const lines = Array.from({ length: 99 }, (_, at) => `Line ${at}`);
  edit({ id: 'text', kind: 'section', body: lines.join('\n') });
  const box = canvas.querySelector('textarea')!;
  Object.assign(box.style, { height: '60px', overflow: 'auto' });
  const at = box.value.indexOf('Line 50');
  box.focus();
  box.setSelectionRange(at, at + 4);
  box.scrollTop = 500;
  const before = box.scrollTop;
  on._rbFmtWrap(box, 'bold');
  expect([before > 0, box.scrollTop, held('text').body]).toEqual([true, before, lines.join('\n').replace('Line 50', '**Line** 50')]);
  document.execCommand('undo');
  expect(box.value.slice(box.selectionStart, box.selectionEnd).length).toBeLessThan(9);
});
