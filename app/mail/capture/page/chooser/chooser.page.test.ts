import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { copyText } from '#core/page/copy-text.ts';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';

let served: Served;
const accounts: Record<string, object> = { c1: {} };
let waiting: { id: string; text: string }[] = [];
const modal = (): HTMLDialogElement | null => document.querySelector<HTMLDialogElement>('#zvSelCapModal[open]');
const texts = (): string => document.getElementById('toasts')?.textContent ?? '';
const sent = (path: string): unknown[] => served.asked.filter((one) => one.path === path).map(({ body }) => body);
const person = { name: 'Ann Lee', email: 'ann@tarn.example', jobTitle: 'Buyer' };
const newCompany = { name: 'Tarn Ice', domain: 'tarn.example', url: 'tarn.example', phone: '', address: '1 Pier' };
const field = { key: 'companyUrl', label: 'Website', value: 'tarn.example', current: '' };

beforeAll(async () => {
  openFrame();
  served = serve({
    '/api/capture/pending': () => ({ ok: true, captures: waiting, count: waiting.length }),
    '/api/capture/resolve': ({ id }: { id: string }) => {
      waiting = waiting.filter((one) => one.id !== id);
      return { ok: true };
    },
    '/api/capture/ai': {
      ok: true,
      companyFields: [
        { ...field, value: 'other.example' },
        { key: 'companyCity', label: 'City', value: 'Astoria' },
      ],
      dealFields: [],
      facts: ['New plant'],
    },
  });
  Object.assign(window, {
    _zvMeetKeepReset: () => {},
    _zvMeetKeepApply: () => {},
    _zvCapAfterMeeting: () => {},
    _zvClipOffer: () => {},
    _activityTypes: [],
    _inboxOpenMsgObj: null,
    _resolveCompanyRef: ({ id }: { id: string }) => accounts[id],
    _entityDetailState: null,
    _zvUiMode: () => 'work',
  });
  await import('../second-half.ts');
});
beforeEach(() => {
  modal()?.remove();
  openFrame();
  served.asked.length = 0;
  served.answers['/api/capture/suggest'] = { ok: true, newCompany, fields: [field], people: [person], dealFields: [] };
});

test('somebody whose profile names another employer is not filed at the account in view', async () => {
  const linkedin = { displayName: 'Ann Lee', nameGuess: '', headline: 'Buyer at Tarn Ice', profileUrl: 'https://l.example/in/ann' };
  served.answers['/api/capture/suggest'] = { ok: true, newCompany, fields: [], people: [], dealFields: [], linkedin };
  served.answers['POST /api/entity/contact'] = { ok: true, id: 'ann', record: { id: 'ann' } };
  const mountEl = document.body.appendChild(document.createElement('div'));
  mountEl.textContent = 'Vesper Ice';
  Object.assign(window, { _entityDetailState: { type: 'company', id: 'vesper', record: { companyName: 'Vesper Ice' }, mountEl } });
  on._zvSelCapShow({ text: 'Ann Lee' });
  await vi.waitFor(() => expect(modal()?.textContent).toContain('Add Ann Lee as a contact'));
  await on._zvSelCapFile();
  expect(sent('/api/entity/contact')).toMatchObject([{ record: { lastName: 'Lee', company: 'Tarn Ice' } }]);
  expect(sent('/api/entity/contact')).not.toMatchObject([{ record: { companyId: 'vesper' } }]);
  Object.assign(window, { _entityDetailState: null });
  mountEl.remove();
});

test('an account that is made by a double click is made once, with its town', async () => {
  const stored = Promise.withResolvers<unknown>();
  served.answers['/api/entity/company'] = stored.promise;
  const town = { key: 'companyCity', label: 'City', value: 'Duluth', current: '' };
  served.answers['/api/capture/suggest'] = { ok: true, newCompany, fields: [field, town], people: [], dealFields: [] };
  on._zvSelCapShow({ text: 'Tarn Ice' });
  await expect.poll(() => document.querySelector('#zvSelCapAcctCreate')).not.toBeNull();
  for (const _ of [1, 2]) document.querySelector<HTMLElement>('#zvSelCapAcctCreate')!.click();
  stored.resolve({ ok: true, id: 'c', record: { id: 'c' } });
  await expect.poll(() => on._zvSelCapAcct?.id).toBe('c');
  expect(sent('/api/entity/company')).toMatchObject([{ record: { companyAddress: '1 Pier', companyCity: 'Duluth' } }]);
  on._zvSelCapDismiss();
});

test('a text that was filed elsewhere closes here, and the next one shows; one from inside the app stays', async () => {
  waiting = [
    { id: 'a', text: 'one' },
    { id: 'b', text: 'two' },
  ];
  await on._zvSelCapPoll();
  expect(modal()?.dataset['capid']).toBe('a');
  await on._zvSelCapPoll();
  expect(document.querySelectorAll('#zvSelCapModal[open]')).toHaveLength(1);
  waiting = [{ id: 'b', text: 'two' }];
  await on._zvSelCapPoll();
  expect([modal()?.dataset['capid'], sent('/api/capture/resolve')]).toEqual(['b', []]);
  on._zvSelCapShow({ text: 'mine' });
  await on._zvSelCapPoll();
  expect([modal()?.dataset['capid'], waiting.length]).toEqual(['', 1]);
  waiting = [];
});

test('Escape asks before it drops a text that was edited, and the text waits until then', async () => {
  waiting = [{ id: 'e', text: 'Ann' }];
  await on._zvSelCapPoll();
  const text = modal()!.querySelector<HTMLTextAreaElement>('#zvSelCapText')!;
  text.focus();
  await userEvent.keyboard(' Lee{Escape}');
  await expect.poll(() => document.querySelector('#confirmModal')?.textContent).toContain('Discard what you typed?');
  expect([modal()?.dataset['capid'], waiting.length]).toEqual(['e', 1]);
  document.querySelector<HTMLElement>('#confirmOkBtn')!.click();
  await expect.poll(() => waiting.length).toBe(0);
});

test('the company that a text names is made, and its fields leave the suggestions; the model adds only what is new', async () => {
  on._zvSelCapShow({ text: 'Ann Lee' });
  await expect.poll(() => on._zvSelCapSugg?.ai).toBeTruthy();
  expect(on._zvSelCapSugg?.fields.map(({ key, value }) => [key, value])).toEqual([
    ['companyUrl', 'tarn.example'],
    ['companyCity', 'Astoria'],
  ]);
  expect(modal()?.textContent).toContain('Tarn Ice isn’t an account yet (tarn.example)');
  served.answers['/api/entity/company'] = { ok: false, error: 'full' };
  expect(await on._zvSelCapCreateCompany(newCompany, true)).toBe('');
  expect([on._zvSelCapAcct, texts().includes('Could not create Tarn Ice')]).toEqual([undefined, true]);
  served.answers['/api/entity/company'] = { ok: true, id: 'c1', record: { id: 'c1' } };
  await on._zvSelCapCreateCompany(newCompany, true);
  expect([on._zvSelCapAcct, on._zvSelCapSugg?.fields.map(({ key }) => key)]).toEqual([{ id: 'c1', name: 'Tarn Ice' }, ['companyCity']]);
});

test('what an account says is replaced only by a tick, also by the model and after another account is chosen', async () => {
  Object.assign(accounts, {
    tarn: { companyUrl: 'https://www.tarn.example/', companyCity: 'Duluth', companyState: 'Oregon' },
    orme: { companyUrl: 'orme.example' },
  });
  served.answers['/api/capture/suggest'] = {
    ok: true,
    account: { id: 'tarn', name: 'Tarn Ice' },
    fields: [field, { key: 'companyState', label: 'State', value: 'OR', current: '' }],
    people: [],
    dealFields: [],
  };
  on._zvSelCapShow({ text: 'Tarn Ice moves to Astoria' });
  const rows = (): string[] =>
    [...(modal()?.querySelectorAll<HTMLInputElement>('#zvSelCapSugg input') ?? [])].map(
      (box) => `${box.checked ? 'x' : '-'} ${box.closest('label')?.textContent?.trim()}`,
    );
  await expect.poll(rows).toEqual(['- City: Astoria (now Duluth) ✦']);
  Object.assign(window, { _zvCompanyPick: () => ({ id: 'orme', name: 'Orme' }) });
  await on._zvSelCapAcctEdit();
  await expect.poll(rows).toEqual(['- Website: tarn.example (now orme.example)', 'x State: OR', 'x City: Astoria ✦']);
  on._zvSelCapDismiss();
});

test('people are filed once; where all fail, the text waits on', async () => {
  waiting = [{ id: 'p', text: 'Ann' }];
  await on._zvSelCapPoll();
  await expect.poll(() => modal()?.querySelector('.zvSelCapPick')).toBeTruthy();
  served.answers['/api/inbox/add-contact'] = { ok: false, error: 'no' };
  await on._zvSelCapFile();
  expect([texts().includes('Contacts: 1 failed'), waiting.length, modal()]).toEqual([true, 1, null]);
  await on._zvSelCapPoll();
  await expect.poll(() => modal()?.querySelector('.zvSelCapPick')).toBeTruthy();
  served.answers['/api/inbox/add-contact'] = { ok: true, already: true };
  await on._zvSelCapFile();
  expect([texts().includes('1 already in zovira'), waiting.length, modal()]).toEqual([true, 0, null]);
});

test('people of a firm that is no account yet are not filed at the account in view, unless the user says so', async () => {
  served.answers['/api/inbox/add-contact'] = { ok: true, already: false };
  const added = async (pick?: object): Promise<unknown> => {
    const page = { type: 'company', id: 'sea', record: { companyName: 'Marsvik' }, mountEl: document.body };
    Object.assign(window, { _entityDetailState: page, _zvCompanyPick: () => pick });
    on._zvSelCapShow({ text: 'Ann' });
    await expect.poll(() => on._zvSelCapSugg?.ai).toBeTruthy();
    if (pick) await on._zvSelCapAcctEdit();
    await on._zvSelCapFile();
    return sent('/api/inbox/add-contact').at(-1);
  };
  const alone = await added();
  expect(alone).toMatchObject({ source: 'Quick capture' });
  expect(alone).not.toHaveProperty('companyId');
  expect(await added({ id: 'sea', name: 'Marsvik' })).toMatchObject({ companyId: 'sea', explicitHint: true });
  Object.assign(window, { _entityDetailState: null });
});

test('an internal meeting needs no account', async () => {
  on._zvSelCapShow({ text: 'Standup' });
  await expect.poll(() => on._zvSelCapSugg?.ai).toBeTruthy();
  on._zvSelCapDestSet('meeting');
  await on._zvSelCapFile();
  expect(texts()).toContain('Which account is this for?');
  const type = modal()!.querySelector<HTMLSelectElement>('#zvMeetType')!;
  type.value = 'internal_meeting';
  on._zvMeetTypeSync('zvMeetType');
  expect(document.getElementById('zvMeetTypeHint')?.textContent).toContain('no account');
  served.answers['/api/entity/activity'] = { ok: true, id: 'm', record: { id: 'm' } };
  await on._zvSelCapFile();
  expect(sent('/api/entity/activity')).toMatchObject([{ record: { activityType: 'internal_meeting', notes: 'Standup' } }]);
  expect(modal()).toBeNull();
});

test('a meeting whose note could not be stored waits with its text, and is logged once', async () => {
  served.answers['/api/capture/suggest'] = { ok: true, account: { id: 'c1', name: 'Tarn Ice' }, fields: [], people: [], dealFields: [] };
  served.answers['/api/entity/activity'] = { ok: true, id: 'm', record: { id: 'm' } };
  served.answers['/api/entity/note'] = { ok: false, error: 'full' };
  on._zvSelCapShow({ text: 'They want ten.' });
  await expect.poll(() => on._zvSelCapAcct?.id).toBe('c1');
  on._zvSelCapDestSet('meeting');
  await on._zvSelCapFile();
  expect(modal()).not.toBeNull();
  served.answers['/api/entity/note'] = { ok: true, id: 'n', record: { id: 'n' } };
  await on._zvSelCapFile();
  expect(modal()).toBeNull();
  const [first, second] = sent('/api/entity/activity') as { record: { id: string } }[];
  expect(second?.record.id).toBe(first?.record.id);
  expect(sent('/api/entity/note').at(-1)).toMatchObject({ record: { text: 'They want ten.', activityId: first?.record.id } });
});

test('a text of a meeting that is on the books already becomes its note, and makes no second one', async () => {
  served.answers['/api/capture/suggest'] = { ok: true, account: { id: 'c1', name: 'Tarn Ice' }, fields: [], people: [], dealFields: [] };
  served.answers['/api/meetings/on-day'] = { ok: true, meeting: { id: 'booked', subject: 'Demo' } };
  served.answers['/api/entity/activity'] = { ok: true, id: 'booked', record: { id: 'booked' } };
  served.answers['/api/entity/note'] = { ok: true, id: 'n', record: { id: 'n' } };
  on._zvSelCapShow({ text: 'They want twenty.' });
  await expect.poll(() => on._zvSelCapAcct?.id).toBe('c1');
  on._zvSelCapDestSet('meeting');
  await on._zvSelCapFile();
  delete served.answers['/api/meetings/on-day'];
  const { record } = sent('/api/entity/activity').at(-1) as { record: object };
  expect(record).toEqual({ id: 'booked', status: 'done', outcome: 'held', heldVia: 'user' });
  expect(sent('/api/entity/note').at(-1)).toMatchObject({ record: { text: 'They want twenty.', activityId: 'booked' } });
});

test('the proposed subject of a meeting names whichever account is chosen, also one made just now', async () => {
  served.answers['/api/entity/company'] = { ok: true, id: 'c2', record: { id: 'c2' } };
  on._zvSelCapShow({ text: 'Ann Lee' });
  await expect.poll(() => on._zvSelCapSugg?.ai).toBeTruthy();
  on._zvSelCapDestSet('meeting');
  const subject = (): string | undefined => modal()?.querySelector<HTMLInputElement>('#zvMeetSubj')?.value;
  expect(subject()).toBe('Meeting');
  await on._zvSelCapCreateCompany(newCompany, true);
  expect(subject()).toBe('Meeting with Tarn Ice');
  expect(document.getElementById('zvMeetTypeHint')?.textContent).toBe('on Tarn Ice');
});

test('a mail that was copied whole is offered as a note', async () => {
  on._zvSelCapShow({ text: 'From: Ann Lee <ann@harlow.example>\nTo: me@quill.example\nSubject: RE: Pricing\n\nHow much is it?' });
  await expect.poll(() => on._zvSelCapDest).toBe('note');
});

test('follow-ups run on the accounts of a list only when ticked, and never on none', async () => {
  served.answers['/api/capture/suggest'] = { ok: true, fields: [], people: [], dealFields: [], list: { rows: 2, people: false } };
  served.answers['/api/lists'] = { ok: true, lists: [{ id: 'l', name: '' }], views: [] };
  served.answers['/api/report/fields'] = { ok: true, types: { company: ['id', 'tech_stack', 'nam', 'companyIndustry', 'accountOwner'] } };
  on._zvSelCapShow({ text: 'Company,Website' });
  await expect.poll(() => modal()?.querySelector('#zvListActFieldName option')).toBeTruthy();
  const box = (id: string): HTMLInputElement => modal()!.querySelector<HTMLInputElement>(`#${id}`)!;
  expect([...box('zvListActFieldName').querySelectorAll('option')].map(({ label }) => label)).toEqual([
    'Account Owner',
    'Industry',
    'Tech stack',
    'Account manager',
  ]);
  const none = { matchedIds: [], companyIds: ['new'] };
  expect(await on._zvListActRun(none)).toBeUndefined();
  box('zvListActList').checked = true;
  box('zvListOnlyKnown').checked = true;
  on._zvListOnlyKnownSync();
  expect([box('zvListCos').disabled, box('zvListActNew').checked]).toEqual([true, false]);
  await on._zvListActRun(none);
  expect([texts().includes('Nothing to act on'), sent('/api/capture/list-actions')]).toEqual([true, []]);
  served.answers['/api/capture/list-actions'] = { ok: true, ids: 1, linked: 1, listCreated: true, listId: 'n' };
  await on._zvListActRun({ matchedIds: ['one'], companyIds: [] });
  expect(sent('/api/capture/list-actions')).toEqual([{ companyIds: ['one'], listName: 'Imported list' }]);
  expect(texts()).toContain('1 put on the list (new)');
  box('zvListActList').checked = false;
  for (const [typed, ticked] of [
    ['zvListActListName', 'zvListActList'],
    ['zvListActFieldVal', 'zvListActField'],
    ['zvListActReportTitle', 'zvListActReport'],
  ] as const) {
    expect(box(ticked).checked).toBe(false);
    box(typed).value = 'Fair';
    box(typed).dispatchEvent(new Event('input', { bubbles: true }));
    expect(box(ticked).checked).toBe(true);
  }
});

test('what was copied in another program is offered by one window, and what was copied in here by none', async () => {
  const { lookAtCopied } = await import('./copied.ts');
  // Another window has the module anew.
  const inOther = (await import(/* @vite-ignore */ new URL('./copied.ts?other', import.meta.url).href)) as typeof import('./copied.ts');
  let copied = '';
  vi.spyOn(navigator.permissions, 'query').mockResolvedValue({ state: 'granted' } as PermissionStatus);
  const read = vi.spyOn(navigator.clipboard, 'readText').mockImplementation(async () => copied);
  const offered: string[] = [];
  vi.stubGlobal('_zvClipOffer', ({ text }: { text: string }) => offered.push(text));
  // Whoever listens last hears last: then all windows know.
  const [windows, say] = [new BroadcastChannel('zovira-copied'), vi.spyOn(BroadcastChannel.prototype, 'postMessage')];
  let received = 0;
  windows.onmessage = () => (received += 1);
  const said = (): number => say.mock.contexts.filter((one) => (one as BroadcastChannel).name === windows.name).length;
  async function heard(): Promise<void> {
    await new Promise((done) => setTimeout(done));
    await expect.poll(() => received).toBe(said());
  }
  await lookAtCopied();
  await inOther.lookAtCopied();
  await heard();

  copied = 'Ann Lee, Buyer, ann@tarn.example';
  await lookAtCopied();
  await heard();
  await inOther.lookAtCopied();
  expect(offered).toEqual([copied]);

  // A window that is not in use may not read it, and knows nothing new.
  read.mockRejectedValueOnce(new Error('Document is not focused.'));
  await inOther.lookAtCopied();
  await heard();
  await lookAtCopied();
  expect(offered).toEqual([copied]);

  vi.spyOn(navigator.clipboard, 'writeText').mockImplementation(async (text) => void (copied = text));
  read.mockClear();
  await copyText('Bo Moe, Buyer, bo@tarn.example');
  await expect.poll(() => read.mock.calls.length).toBe(1);
  await heard();
  await inOther.lookAtCopied();
  copied = 'Cy Dahl, Buyer, cy@tarn.example';
  await lookAtCopied();
  expect(offered.slice(1)).toEqual([copied]);
  windows.close();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});
