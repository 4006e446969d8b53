import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const { answers, asked } = serve({
  '/api/config': { userName: 'Elin Hale', avatar: 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7' },
  '/api/entity-types': { ok: true, types: {} },
});
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const { offerLeftNotes } = await import('./window/left.ts');
const { timeOf } = await import('./card/history.ts');

const day = (date: number, hour = 10): string => new Date(2025, 3, date, hour, 5).toISOString();
const notes = [
  { id: 'n1', text: 'Budget is set. Before that nothing moves.', date: day(9), createdBy: 'Elin Hale' },
  {
    id: 'n2',
    companyId: 'co-1',
    text: 'We were there with Dr. Berg. It is cold',
    date: day(9, 8),
    noteType: 'meeting',
    createdBy: 'Idris Kaya',
    mentions: [{ type: 'contact', id: 'c1', label: 'Dana' }],
  },
  { id: 'n3', kind: 'ai_summary', text: 'All is well', date: day(2) },
  {
    id: 'n4',
    text: 'Old one',
    date: new Date(2025, 1, 3).toISOString(),
    previousText: 'Older',
    createdBy: 'Elin Hale',
    sentBy: 'Bea Brand',
  },
  { id: 'n5', text: 'One-off email: The quote', emlPath: 'out/quote.eml', date: day(3), system: true },
];
const activities = [
  { id: 'a1', activityType: 'task', subject: 'Send the quote', status: 'done', completedAt: day(1) },
  { id: 'a2', activityType: 'task', subject: 'Not yet', status: 'open', dueDate: '2025-04-30' },
];
const layout = [{ type: 'notes', enabled: true, x: 1, y: 1, w: 12, h: 6 }];

/** What the card shows: headings, and rows by their headline. */
function shown(): string[] {
  const all = [...document.querySelectorAll<HTMLElement>('[data-ntmonth], [data-ntrow]')].filter((one) => !one.hidden);
  return all.map((one) => one.querySelector('.cut')?.textContent ?? one.textContent.toUpperCase());
}
const chip = (label: string): HTMLElement =>
  [...document.querySelectorAll<HTMLElement>('[data-ntbar] button')].find((one) => one.textContent.includes(label))!;
const toasts = (): string[] => [...document.querySelectorAll('.toast-title')].map(({ textContent }) => textContent);

beforeEach(async () => {
  for (const toast of document.querySelectorAll('.toast')) toast.remove();
  for (const dialog of document.querySelectorAll('dialog')) dialog.remove();
  Object.assign(answers, {
    '/api/entity-layout': { ok: true, layout: structuredClone(layout) },
    '/api/entity-signals': { ok: true },
    '/api/entity/company/co-1': { ok: true, record: { id: 'co-1', companyName: 'Marsvik' } },
    'GET /api/entity/note': () => ({ ok: true, records: structuredClone(notes) }),
    'GET /api/activities': { ok: true, activities },
    '/api/entity-emails/co-1': { emails: [], photos: {} },
    '/api/entity-search': {
      ok: true,
      results: [
        { id: 'c1', entityType: 'contact', entityLabel: 'Contact', name: 'Dana Castell', sub: 'Purchasing', scoped: true, via: 'Marsvik' },
        { id: 'c9', entityType: 'contact', name: 'Dan', sub: '' },
      ],
    },
  });
  await on._openEntityPage('company', 'co-1');
  await vi.waitFor(() => expect(shown()).not.toEqual([]));
  asked.length = 0;
});

test('under its headline a long note goes on with whole words', async () => {
  const long = `They asked for ${'more room in the second hall, '.repeat(5)}and a quote`;
  const texts = [`${long}. We call them next week about the gateway`, `${long} that their board can read before it meets again`];
  answers['GET /api/entity/note'] = { ok: true, records: texts.map((text, at) => ({ id: `long${at}`, text, date: day(9, at) })) };
  await on._entityDetailRefresh();
  const rest = (id: string): string | null | undefined => document.querySelector(`[data-ntrow=${id}] .rest`)?.textContent;
  await expect.poll(() => rest('long0')).toBe('We call them next week about the gateway');
  expect(rest('long1')).toBe('before it meets again');
});

test('under a heading with marks of its own stands what it heads', async () => {
  const text = 'New stage: what next?\nSend Dana the quote. She decides on Friday.';
  answers['GET /api/entity/note'] = { ok: true, records: [{ id: 'asked', kind: 'ai', text, date: day(9) }] };
  await on._entityDetailRefresh();
  const lines = (): (string | null)[] => [...document.querySelectorAll('[data-ntrow=asked] .cut')].map((line) => line.textContent);
  await expect.poll(lines).toEqual(['New stage: what next?', 'Send Dana the quote. She decides on Friday.']);
});

test('a record of which there is only what an AI summed up has no history yet', async () => {
  Object.assign(answers, {
    'GET /api/entity/note': { ok: true, records: notes.filter(({ kind }) => kind === 'ai_summary') },
    'GET /api/activities': { ok: true, activities: [] },
  });
  await on._entityDetailRefresh();
  const told = (): string | undefined => document.querySelector<HTMLElement>('[data-ntnone]:not([hidden])')?.innerText;
  await expect.poll(told).toMatch(/^Nothing has happened here yet\.\s+Write the first note$/);
});

test('a history that lacks the mail says so, and is whole once that can be read', async () => {
  const told = (): string | undefined => document.querySelector<HTMLElement>('[data-ntwrap] [role=alert]')?.innerText;
  expect(told()).toBeUndefined();
  answers['/api/entity-emails/co-1'] = { ok: false, error: 'No connection.' };
  await on._zvCardRefresh(['notes']);
  expect([told(), shown().length]).toEqual([expect.stringMatching(/^The mail could not be read\./), 6]);
  answers['/api/entity-emails/co-1'] = { emails: [], photos: {} };
  document.querySelector<HTMLElement>('[data-ntwrap] [role=alert] button')?.click();
  await expect.poll(told).toBeUndefined();
});

test('notes, what was done and their months stand in one history, without mails that were noted; filters never undo one another', async () => {
  expect(shown()).toEqual(['APRIL 2025', 'Budget is set', 'We were there with Dr. Berg', 'Send the quote', 'FEBRUARY 2025', 'Old one']);
  const withFace = (): unknown[] =>
    [...document.querySelectorAll<HTMLElement>('[data-ntrow]:has(img)')].map(({ dataset }) => dataset['ntrow']);
  await expect.poll(withFace).toEqual(['n1']);
  expect(document.querySelector('[data-ntrow=n4]')?.textContent).toContain('Bea Brand');
  document.querySelector<HTMLElement>('[title=Filter]')?.click();
  chip('Team').click();
  expect(shown()).toEqual(['APRIL 2025', 'We were there with Dr. Berg']);
  chip('AI').click();
  expect([shown(), chip('AI').textContent.trim()]).toEqual([['APRIL 2025', 'We were there with Dr. Berg'], '1 AI summary shown']);
  chip('All').click();
  expect(shown()).toContain('All is well');
  chip('AI').click();
  chip('Notes').click();
  expect(shown()).toEqual(['APRIL 2025', 'Budget is set', 'FEBRUARY 2025', 'Old one']);
  await on._zvCardRefresh(['notes']);
  expect(shown()).toEqual(['APRIL 2025', 'Budget is set', 'FEBRUARY 2025', 'Old one']);
  chip('Notes').click();
  expect(shown()).toHaveLength(6);
});

test('a meeting with several accounts shows on each what was noted, wherever that is filed', async () => {
  const meeting = { id: 'a3', activityType: 'meeting', subject: 'At one table', status: 'done', meetingStart: day(8), companyId: 'co-2' };
  answers['GET /api/activities'] = { ok: true, activities: [...activities, meeting] };
  answers['/api/notes-of-meetings'] = { ok: true, notes: [{ id: 'n9', activityId: 'a3', companyId: 'co-2', text: 'Three want gates' }] };
  await on._zvCardRefresh(['notes']);
  expect(shown()).toContain('Three want gates');
  expect(asked.findLast(({ path }) => path === '/api/notes-of-meetings')?.body).toEqual({ ids: ['a3'] });
});

test('what was promised in a call that was noted by hand goes on the list, too', async () => {
  const text = 'She wants the gates in grey. I will send her samples by Friday.';
  answers['GET /api/entity/note'] = { ok: true, records: [{ id: 'n1', noteType: 'call', date: day(9), text }] };
  await on._zvCardRefresh(['notes']);
  on._zvNoteJumpTo('n1');
  expect(document.querySelector('[data-ntrow=n1] .note-ways')?.textContent).toContain('1 task');
});

test('a transcript that was pasted as a file of cues reads as a conversation', async () => {
  const said = ['<v Dana Castell>Good morning.</v>', '<v Elin Hale>Good morning, Dana.</v>', '<v Dana Castell>We need three.</v>'];
  const text = `WEBVTT\n\n${said.map((line, at) => `${at}\n00:00:0${at}.000 --> 00:00:0${at + 1}.000\n${line}`).join('\n\n')}`;
  answers['GET /api/entity/note'] = { ok: true, records: [{ id: 'n1', isTranscript: true, date: day(9), text }] };
  await on._zvCardRefresh(['notes']);
  on._zvNoteJumpTo('n1');
  expect(document.querySelector('[data-ntrow=n1]')?.textContent).toMatch(/Dana Castell \(0:00\): Good morning\.\s+Elin Hale \(0:01\)/);
  expect(document.querySelector('[data-ntrow=n1]')?.textContent).not.toMatch(/-->|<v/);
});

test('a long history begins with its latest rows; filters and jumps look at all of it', async () => {
  const many = Array.from({ length: 80 }, (_, at) => ({
    id: `m${at}`,
    text: `Note ${at}`,
    date: new Date(2025, 5, 1, 0, 1000 - at).toISOString(),
  }));
  answers['GET /api/entity/note'] = { ok: true, records: many };
  await on._zvCardRefresh(['notes']);
  const rows = (): number => document.querySelectorAll('[data-ntrow]').length;
  expect(rows()).toBeLessThan(50);
  on._zvNoteJumpTo('m50');
  expect([rows(), document.querySelector('[data-ntolder]')?.textContent]).toEqual([60, 'Show 21 older']);
  expect(document.querySelector('[data-ntrow=m50] > .li')?.classList).toContain('same');
  on._zvNoteJumpTo('m79');
  expect([rows(), document.getElementById('ntdet_m79')?.hidden]).toEqual([81, false]);
});

test('an open conversation keeps its mails whole when the history is drawn anew', async () => {
  const mail = { id: 'm1', subject: 'The cold room', sentAt: day(10), direction: 'inbound', from: 'Dana <dana@marsvik.example>' };
  answers['/api/entity-emails/co-1'] = () => ({ emails: [{ ...mail, snippet: 'It hums' }], photos: {} });
  answers['/api/mail-texts'] = { texts: { m1: 'It hums all night, and the door does not close.' } };
  await on._zvCardRefresh(['notes']);
  const conversation = (): string => document.querySelector('[data-ntrow^=mail-] .thread-box')?.textContent ?? '';
  document.querySelector<HTMLElement>('[data-ntrow^=mail-] [aria-expanded]')?.click();
  await vi.waitFor(() => expect(conversation()).toContain('the door does not close'));
  await on._zvCardRefresh(['notes']);
  await vi.waitFor(() => expect(conversation()).toContain('the door does not close'));
});

test('a jump opens one row, also one that is filtered out', () => {
  on._zvNoteJumpTo('n3');
  expect(shown()).toContain('All is well');
  expect(document.getElementById('ntdet_n3')?.textContent).toContain('All is well');
  on._zvNoteJumpTo('gone');
  expect(toasts()).toEqual(['That note is not in this view']);
});

test('an edit that is refused keeps what was typed; a saved one is shown', async () => {
  on._zvNoteJumpTo('n1');
  on._zvNoteEditOpen('n1');
  const text = document.querySelector<HTMLTextAreaElement>('#ntEditTxt_n1')!;
  const save = [...document.querySelectorAll<HTMLButtonElement>('#ntdet_n1 button')].at(-1)!;
  const said = (): string => document.getElementById('ntEditMsg_n1')?.textContent ?? '';
  text.value = '  ';
  save.click();
  expect([said(), asked.filter(({ path }) => path === '/api/note-edit')]).toEqual(['A note cannot be emptied — use Delete.', []]);
  text.value = 'Budget is tight';
  text.dispatchEvent(new Event('input'));
  answers['/api/note-edit'] = { ok: false, error: 'The disk is full.' };
  save.click();
  await vi.waitFor(() => expect([said(), save.textContent, text.value]).toEqual(['The disk is full.', 'Save', 'Budget is tight']));
  // As after a look at another record.
  on._zvNoteEditOpen('n1');
  expect(document.querySelector<HTMLTextAreaElement>('#ntEditTxt_n1')?.value).toBe('Budget is tight');
  answers['/api/note-edit'] = { ok: true, note: { text: 'Budget is tight', canUndo: true } };
  [...document.querySelectorAll<HTMLButtonElement>('#ntdet_n1 button')].at(-1)!.click();
  await vi.waitFor(() => expect(toasts()).toEqual(['Note updated']));
  expect(on._ceNotesCache['n1']).not.toHaveProperty('content');
});

test('an edit tells what the note says since another window changed it, and takes its place only when saved again', async () => {
  on._zvNoteJumpTo('n1');
  on._zvNoteEditOpen('n1');
  const text = document.querySelector<HTMLTextAreaElement>('#ntEditTxt_n1')!;
  text.value = 'Budget is tight';
  text.dispatchEvent(new Event('input'));
  const save = [...document.querySelectorAll<HTMLButtonElement>('#ntdet_n1 button')].at(-1)!;
  answers['/api/note-edit'] = { ok: false, error: 'This note was changed meanwhile.', text: 'Budget is 40k' };
  save.click();
  await vi.waitFor(() => expect(document.getElementById('ntEditMsg_n1')?.textContent).toContain('“Budget is 40k”'));
  answers['/api/note-edit'] = { ok: true, note: { text: 'Budget is tight', canUndo: true } };
  save.click();
  await vi.waitFor(() => expect(toasts()).toEqual(['Note updated']));
  const sent = asked.filter(({ path }) => path === '/api/note-edit').map(({ body }) => (body as { was: string }).was);
  expect(sent).toEqual([notes[0]!.text, 'Budget is 40k']);
});

async function type(box: HTMLTextAreaElement, text: string): Promise<void> {
  box.focus();
  box.setRangeText(text, box.selectionStart, box.selectionEnd, 'end');
  box.dispatchEvent(new Event('input'));
  await vi.waitFor(() => expect(document.querySelector('#mentionDD:popover-open')).not.toBeNull());
}
const press = (box: Element, key: string): boolean =>
  box.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));

test('a note begun in the card’s head tags who is picked, and is filed on the open record', async () => {
  const line = document.querySelector<HTMLInputElement>('.note-box input')!;
  line.value = 'Follow up on Tuesday with';
  press(line, 'Enter');
  const box = document.querySelector<HTMLTextAreaElement>('#entityNoteText')!;
  expect([box.value, line.value]).toEqual(['Follow up on Tuesday with', '']);
  await type(box, ' @');
  expect(document.querySelector('#mentionDD')?.textContent).toMatch(
    /On this account and its records.*Dana Castell.*via Marsvik.*Everywhere else.*Dan/,
  );
  // What Enter would take, as a screen reader hears it.
  const told = (): string | undefined => document.getElementById(box.getAttribute('aria-activedescendant') ?? '')?.textContent;
  expect(told()).toContain('Dana Castell');
  press(box, 'Escape');
  expect([document.querySelector('#mentionDD:popover-open'), document.getElementById('zvNoteOv')?.isConnected]).toEqual([null, true]);
  expect(told()).toBeUndefined();
  await type(box, 'd');
  press(box, 'Enter');
  expect(box.value).toBe('Follow up on Tuesday with @Dana Castell ');

  const save = [...document.querySelectorAll<HTMLButtonElement>('#zvNoteOv footer button')].at(-1)!;
  answers['POST /api/entity/note'] = { ok: false, error: 'The disk is full.' };
  save.click();
  await vi.waitFor(() => expect(toasts()).toEqual(['Could not save note']));
  expect(box.value).toContain('@Dana');
  answers['POST /api/entity/note'] = { ok: true, id: 'n9', record: {} };
  const share = vi.fn();
  vi.stubGlobal('_maybeShare', share);
  save.click();
  await vi.waitFor(() => expect(document.getElementById('zvNoteOv')).toBeNull());
  expect(share).toHaveBeenCalledWith(expect.objectContaining({ accountId: 'co-1', kind: 'notes', auto: true }));
  vi.unstubAllGlobals();
  const sent = asked.filter(({ path, body }) => path === '/api/entity/note' && body).at(-1)?.body;
  const mentions = [{ type: 'contact', id: 'c1', label: 'Dana Castell' }];
  expect(sent).toMatchObject({ record: { entityType: 'company', entityId: 'co-1', companyId: 'co-1', mentions } });
});

test('a note on a record that was deleted meanwhile stays in its window until it is filed elsewhere', async () => {
  on._zvNoteOpen();
  const box = document.querySelector<HTMLTextAreaElement>('#entityNoteText')!;
  box.value = 'Wants three loggers';
  const before = answers['/api/entity/company/co-1'];
  for (const type of ['company', 'partner'])
    answers[`/api/entity/${type}/co-1`] = { ok: false, error: 'This record is not there any more.' };
  [...document.querySelectorAll<HTMLButtonElement>('#zvNoteOv footer button')].at(-1)!.click();
  await vi.waitFor(() => expect(document.querySelector('.toast')?.textContent).toContain('was deleted meanwhile'));
  expect([box.isConnected, box.value, asked.filter(({ path, body }) => path === '/api/entity/note' && body)]).toEqual([
    true,
    'Wants three loggers',
    [],
  ]);
  answers['/api/entity/company/co-1'] = before;
});

test('a line begun on one record waits there, and shows on no other', async () => {
  const { historyHead } = await import('./card/note-box.ts');
  const drawn = (id: string): HTMLInputElement => {
    const place = document.createElement('div');
    place.innerHTML = historyHead({ type: 'company', id, record: { id } } as never).text;
    return place.querySelector('input')!;
  };
  const type = (line: HTMLInputElement, text: string): void => {
    line.value = text;
    line.dispatchEvent(new Event('input'));
  };
  type(drawn('co-8'), 'They want “two” more');
  expect([drawn('co-8').value, drawn('co-9').value]).toEqual(['They want “two” more', '']);
  type(drawn('co-8'), '');
  expect(drawn('co-8').value).toBe('');
});

test('a transcript that is pasted into the card’s head keeps its lines, and is known as one', () => {
  const line = document.querySelector<HTMLInputElement>('.note-box input')!;
  const paste = (text: string): boolean => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', text);
    return line.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }));
  };
  expect([paste('One line\n'), document.getElementById('zvNoteOv')]).toEqual([true, null]);
  const talk = Array.from({ length: 12 }, (_, at) => `Dana Castell: [00:0${at % 10}:10] we need, you know, three loggers\n`)
    .join('')
    .trim();
  expect(paste(talk)).toBe(false);
  const [text, mark] = ['entityNoteText', 'entityNoteTranscript'].map((id) => document.getElementById(id) as HTMLInputElement);
  expect([text?.value, mark?.checked, line.value]).toEqual([talk, true, '']);
});

const people = (...records: { id: string; name: string; email?: string }[]): object => ({
  ok: true,
  links: records.map((record) => ({ id: record.id, entityId: record.id, entityType: 'contact', name: record.name, record })),
});

test('a new note tags whom it names at its account, also who has no address, and neither of two who share the name', async () => {
  answers['/api/company-contacts'] = people(
    { id: 'c1', name: 'Jörg Müller' },
    { id: 'c2', name: 'Anna O’Brien', email: 'anna@marsvik.example' },
    { id: 'c3', name: 'Anna Weber' },
  );
  answers['POST /api/entity/note'] = { ok: true, record: { id: 'new' } };
  on._zvNoteOpen();
  document.querySelector<HTMLTextAreaElement>('#entityNoteText')!.value = 'Jörg and Anna want a quote';
  [...document.querySelectorAll<HTMLButtonElement>('#zvNoteOv footer button')].at(-1)?.click();
  const saved = (): unknown => asked.find(({ path, body }) => path === '/api/entity/note' && body)?.body;
  await vi.waitFor(() => expect(saved()).toMatchObject({ record: { mentions: [{ type: 'contact', id: 'c1', label: 'Jörg Müller' }] } }));
});

test('a saved note is given its people and its deal, and the effects are told', async () => {
  answers['/api/entity-search'] = { ok: true, results: [{ id: 'd1', name: 'Renewal' }] };
  answers['/api/company-contacts'] = people({ id: 'c1', name: 'Dana Castell' }, { id: 'c2', name: 'Tomas' });
  on._zvNoteJumpTo('n2');
  await on._noteRelateOpen('n2');
  const boxes = [...document.querySelectorAll<HTMLInputElement>('.nrC')];
  expect(boxes.map(({ value, checked }) => [value, checked])).toEqual([
    ['c1', true],
    ['c2', false],
  ]);
  boxes[1]?.click();
  document.querySelector<HTMLSelectElement>('#nrOpp')!.value = 'd1';
  answers['/api/note-relate'] = {
    ok: true,
    note: { id: 'n2', opportunityName: 'Renewal' },
    backfilled: 3,
    joinedDeal: [{ id: 'c2', name: 'Tomas' }],
  };
  [...document.querySelectorAll<HTMLButtonElement>('#noteRelate footer button')].at(-1)?.click();
  await vi.waitFor(() => expect(toasts()).toEqual(['Note related']));
  expect(document.querySelector('.toast')?.textContent).toContain(
    '2 tagged · related to Renewal · 3 activity rows updated · Tomas added to the deal',
  );
  expect(asked.find(({ path }) => path === '/api/note-relate')?.body).toMatchObject({
    id: 'n2',
    mentions: [{ id: 'c1' }, { id: 'c2', label: 'Tomas' }],
    opportunityId: 'd1',
  });
});

test('without a record the note window asks where the note goes', async () => {
  await on.goPanel('summary');
  answers['/api/company-list'] = {
    companies: [
      { id: 'co-1', name: 'Marsvik' },
      { id: 'co-2', name: 'Harlow' },
    ],
  };
  answers['/api/allcontacts'] = { contacts: [{ id: 'c1', firstName: 'Mar', lastName: 'Tell', company: 'Harlow' }] };
  answers['/api/entity-search'] = { ok: true, results: [{ id: 'p1', entityType: 'partner', name: 'Marsden Cooling', sub: '' }] };
  on._zvNoteOpen();
  document.querySelector<HTMLTextAreaElement>('#entityNoteText')!.value = 'x';
  [...document.querySelectorAll<HTMLButtonElement>('#zvNoteOv footer button')].at(-1)?.click();
  expect([toasts(), document.activeElement?.id]).toEqual([['Where should this go?'], 'zvNoteFileQ']);
  const search = document.querySelector<HTMLInputElement>('#zvNoteFileQ')!;
  search.value = 'mar';
  await on._zvNoteFileSearch();
  expect(on._zvNoteFileHits.map(({ label, sub }) => [label, sub])).toEqual([
    ['Marsvik', 'Account'],
    ['Marsden Cooling', 'Partner'],
    ['Mar Tell', 'Harlow'],
  ]);
  on._zvNoteFilePick(2);
  expect(on._zvNoteTgt).toMatchObject({ type: 'contact', id: 'c1' });
  // Whoever the note names is looked for there, and not on the page that was open before.
  on._zvNoteFileHits = [{ type: 'company', id: 'co-2', label: 'Harlow', sub: '', record: {} }];
  on._zvNoteFilePick(0);
  answers['/api/extract-contacts'] = { ok: true, staged: [] };
  document.querySelector<HTMLTextAreaElement>('#entityNoteText')!.value = 'Met Dana Castell today';
  await on._entityPullNoteContacts();
  expect(asked.findLast(({ path }) => path === '/api/extract-contacts')?.body).toMatchObject({ companyId: 'co-2' });
});

test.each([
  ['Call @Da', 8, { at: 5, query: 'Da' }],
  ['@', 1, { at: 0, query: '' }],
  ['dana@marsvik', 12, null],
  ['@Dana said', 10, null],
  ['no', 2, null],
])('“%s” at %i completes %j', (text, caret, found) => expect(on._mentionParseAt(text, caret)).toEqual(found));

test('who was tagged in a note that was put away is not tagged in the next one', () => {
  const open = (value = ''): void => {
    const box = Object.assign(document.createElement('textarea'), { id: 'anyBox', value });
    document.getElementById('anyBox')?.remove();
    document.body.append(box);
    on._mentionAttach('anyBox', 'anyBox');
  };
  open();
  on._mentionGet('anyBox').push({ type: 'contact', id: 'c1', label: 'Dana' });
  open('@Dana wants');
  expect(on._mentionGet('anyBox')).toHaveLength(1);
  open();
  expect(on._mentionGet('anyBox')).toEqual([]);
});

test('contacts whom a text names are tagged, but never one of two who share the name', () => {
  const people = [
    { id: '1', name: 'Dana Castell' },
    { id: '2', firstName: 'Dana', lastName: 'Moe' },
    { id: '3', name: 'Tomas Whitlock' },
    { id: '4', name: 'J Lee' },
    { id: '5', name: 'Анна-Мария Иванова' },
    { id: '6', name: 'Will Berger' },
    { id: '7', name: 'May Long' },
    { id: '8', name: 'José Prieto' },
  ];
  const tagged = (text: string): string[] => on._autoTagContactsFromText(text, people).map(({ id }) => id);
  const texts = [
    'Dana and tomas agree',
    'Met Dana (Moe)',
    'J Lee',
    'Звонила Анна-Мария.',
    'I will call',
    'Will call',
    'Call in May',
    'Met Will',
    'Jose called',
  ];
  expect(texts.map(tagged)).toEqual([['3'], ['2'], [], ['5'], [], [], [], ['6'], ['8']]);
});

test('tables in a note are drawn whole, its text is cut at a word', () => {
  const read = (text: string): HTMLElement =>
    Object.assign(document.createElement('div'), { innerHTML: on._noteBodyHtml(text, 'n1').text });
  const table = read('Prices\n| item | each |\n|---|---|\n| a \\| b | $1,200 |\n| c | n/a |\n| d | 1.200,00 € |');
  expect(table.querySelector('.note-collapsed')?.textContent).toBe('Prices — table…');
  expect([...table.querySelectorAll('td')].map((cell) => [cell.textContent, cell.className])).toEqual([
    ['a | b', ''],
    ['$1,200', 'num'],
    ['c', ''],
    ['n/a', ''],
    ['d', ''],
    ['1.200,00 €', 'num'],
  ]);
  const cut = (space: number): number =>
    read(`${'x'.repeat(space)} ${'x'.repeat(110 - space)}`).querySelector('.note-collapsed')?.textContent.length ?? 0;
  expect([cut(50), cut(70)]).toEqual([113, 73]);
  expect(read('x'.repeat(110)).querySelector('.note-collapsed')).toBeNull();
});

test('a note that was being written as its window went is offered by the next, once the app is unlocked', async () => {
  const box = (): HTMLTextAreaElement | null => document.querySelector('#zvNoteOv #entityNoteText');
  on._zvNoteOpen({ type: 'company', id: 'co-1', label: 'Marsvik' });
  box()!.value = 'Wants three loggers';
  dispatchEvent(new Event('pagehide'));
  on._zvNoteClose();
  await vi.waitFor(() => expect(box()).toBeNull());
  const offer = (): HTMLElement | undefined =>
    [...document.querySelectorAll<HTMLElement>('.toast button')].find((one) => one.textContent === 'Back to it');
  answers['/api/lock/state'] = { ok: true, hasPassphrase: true, locked: true };
  await offerLeftNotes();
  expect(offer()).toBeUndefined();
  answers['/api/lock/state'] = { ok: true, hasPassphrase: true, locked: false };
  await offerLeftNotes();
  offer()!.click();
  expect([box()?.value, on._zvNoteTgt]).toMatchObject(['Wants three loggers', { id: 'co-1', label: 'Marsvik' }]);
  // Whoever is tagged is looked for near that record first, whatever page was open before.
  expect(box()?.dataset['mentionScope']).toBe('company:co-1');
  on._zvNoteClose();
});

test('what was done on no day that is known stands where it was written down', () => {
  expect(timeOf({ id: 'a9', _act: { id: 'a9', activityType: 'note', createdAt: day(5) } })).toBe(Date.parse(day(5)));
});

test('a meeting for a whole day stands on that day, wherever it was written down', () => {
  const _act = { id: 'm', activityType: 'visit', allDay: true, dueDate: '2026-03-05', meetingStart: '2026-03-04T13:00:00.000Z' };
  expect(timeOf({ id: 'm', _act })).toBe(Date.parse('2026-03-05T00:00'));
});

test('a record that is picked in a note counts as typed', () => {
  document.body.innerHTML = '<textarea id="entityNoteText">Met @To</textarea>';
  const box = document.querySelector('textarea')!;
  const typed: string[] = [];
  box.addEventListener('input', () => typed.push(box.value));
  box.setSelectionRange(7, 7);
  on._mentionActive = { elementId: box.id, key: box.id, at: 4, scope: '' };
  on._mentionSelect('contact', 'p1', 'Tom Berg');
  expect(typed).toEqual(['Met @Tom Berg ']);
});
