import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { on } from '#core/page/handlers.ts';
import { openMenus, serve } from '../testing.ts';

const dana = {
  id: 'p1',
  contactId: 'p1',
  firstName: 'Dana',
  lastName: 'Castell',
  email: 'dana@marsvik.example',
  company: 'Marsvik Seafood',
  companyId: 'c1',
  url: 'https://www.Marsvik.example/en',
};
const served = serve({
  '/api/config': {},
  '/api/allcontacts': { contacts: [dana] },
  '/api/company-list': { companies: [{ id: 'c1', name: 'Marsvik Seafood', domain: 'marsvik.example', url: '' }] },
  '/api/opportunities': { opps: [{ id: 'o1', name: 'Renewal', companyId: 'c1' }] },
});
const elsewhere = {
  _openEntityPage: vi.fn(),
  _briefMatchEmail: vi.fn(),
  _entityEnsureTemplates: vi.fn(),
  _entityEngageLoadTemplate: vi.fn(),
  openEntity: vi.fn(),
  switchConfigTab: vi.fn(),
  _cfgSub: vi.fn(),
  _updateClearFiltersBtn: vi.fn(),
};
const { _openEntityPage, _briefMatchEmail, _entityEngageLoadTemplate, openEntity, switchConfigTab, _cfgSub, _updateClearFiltersBtn } =
  Object.assign(window, elsewhere);
vi.spyOn(console, 'debug').mockReturnValue();
await openMenus(['summary', 'companies', 'opportunities', 'config']);
await vi.waitFor(() => expect(on._activePanel).toBe('summary'));

const input = (): HTMLInputElement => document.querySelector('#cmdInput') as HTMLInputElement;
const lines = (): string[] => [...document.querySelectorAll('#cmdResults > *')].map((line) => line.textContent);
function type(text: string): void {
  input().value = text;
  input().dispatchEvent(new Event('input'));
}

beforeEach(async () => {
  vi.clearAllMocks();
  served.asked.length = 0;
  await on._cmdBarShow();
  return () => on.closeCmdBar();
});

test('hints follow the first words, and stop where a name begins', () => {
  type('a');
  expect(lines().map((line) => line.split(' ').slice(0, 2).join(' '))).toEqual(['add contact', 'add company', 'add opp', 'activity @Name']);
  type('note @Ann');
  type('add contact Anna Maria Long');
  expect(lines()).toHaveLength(4);
});

test('a name chosen after an @ is taken as it was chosen', async () => {
  type('note @Da');
  await vi.waitFor(() => expect(document.querySelectorAll('#cmdMentionList [role=option]')).toHaveLength(1));
  await userEvent.keyboard('{ArrowDown}{Tab}');
  expect(input().value).toBe('note @Dana Castell ');
  served.asked.length = 0;
  expect(await on.findEntity('DANA CASTELL')).toEqual({
    type: 'contact',
    key: dana.email,
    name: 'Dana Castell',
    contactId: 'p1',
    companyId: 'c1',
    email: dana.email,
  });
  expect(served.asked).toEqual([]);
  served.answers['POST /api/entity/note'] = { ok: true, id: 'n1', record: {} };
  type('note @Dana Castell wants a spare probe');
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(lines()).toEqual(['Noted on Dana Castell.']));
  expect(served.asked.find(({ body }) => body)?.body).toMatchObject({
    record: { entityType: 'contact', entityId: 'p1', text: 'wants a spare probe' },
  });
  type('note @Dana Castell update stage');
  expect(document.getElementById('cmdMentionList')?.hidden).toBe(true);
});

test('a company that was just added can be named, though nobody works there', async () => {
  const [before, people] = [served.answers['/api/company-list'], served.answers['/api/allcontacts']];
  served.answers['POST /api/entity/company'] = { ok: true, id: 'c9', record: {} };
  served.answers['POST /api/entity/note'] = { ok: true, id: 'n1', record: {} };
  served.answers['/api/company-list'] = { companies: [{ id: 'c9', name: 'Lone Firm', domain: 'lone.example', url: '' }] };
  served.answers['/api/allcontacts'] = { contacts: [] };
  type('add company Lone Firm lone.example');
  await on.execCmd();
  await vi.waitFor(async () => expect(await on.findEntity('lone firm')).toMatchObject({ type: 'company', companyId: 'c9' }));
  type('note Lone Firm they want a demo');
  await on.execCmd();
  expect(served.asked.findLast(({ body }) => body)?.body).toMatchObject({ record: { entityId: 'c9', text: 'they want a demo' } });
  Object.assign(served.answers, { '/api/company-list': before, '/api/allcontacts': people });
});

test('of two people with one name, the one who is chosen after an @ gets the note', async () => {
  served.answers['POST /api/entity/note'] = { ok: true, id: 'n1', record: {} };
  const clara = { firstName: 'Clara', lastName: 'Strand', companyId: '', email: '' };
  served.answers['/api/allcontacts'] = {
    contacts: [
      { ...clara, id: 'p8', company: 'Dunstead' },
      { ...clara, id: 'p9', company: 'Tilbourne' },
    ],
  };
  type('note Clara Strand has moved');
  await on.execCmd();
  expect(lines()).toEqual(['More than one contact is called “Clara Strand”. Choose one after an @.']);
  type('note @Clara');
  await vi.waitFor(() => expect(document.getElementById('cmdMentionList')?.textContent).toMatch(/Dunstead.*Tilbourne/s));
  on.selectCmdMention(1);
  type(`${input().value}has moved`);
  await on.execCmd();
  expect(served.asked.flatMap(({ body }) => body ?? [])).toMatchObject([{ record: { contactId: 'p9', text: 'has moved' } }]);
  served.answers['/api/allcontacts'] = { contacts: [dana] };
});

test('a note is filed on whom it names by whole words, and on nobody where it names none or several', async () => {
  served.answers['POST /api/entity/note'] = { ok: true, id: 'n1', record: {} };
  const people = ['Tobias Scholz', 'Tomas Berg', 'Tom Miller', 'Dana Castell', 'Dana Lee'].map((name, at) => {
    const [firstName, lastName] = name.split(' ');
    return { id: `p${at}`, firstName, lastName, company: '', email: '' };
  });
  served.answers['/api/allcontacts'] = { contacts: people };
  for (const [typed, line] of Object.entries({
    'to self: check the prices': 'Nobody of this name was found. Choose one after an @.',
    'renew the passport': 'Nobody of this name was found. Choose one after an @.',
    'Dana has moved': 'More than one contact is called “Dana”. Choose one after an @.',
    'Tom wants samples': 'Noted on Tom Miller.',
    'Renewal is signed': 'Noted on Renewal.',
  })) {
    type(`note ${typed}`);
    await on.execCmd();
    expect(lines(), typed).toEqual([line]);
  }
  served.answers['/api/allcontacts'] = { contacts: [dana] };
});

test('a name alone is no note, and the whole of a long one is no part of it', async () => {
  served.answers['POST /api/entity/note'] = { ok: true, id: 'n1', record: {} };
  const before = served.answers['/api/opportunities'];
  served.answers['/api/opportunities'] = { opps: [{ id: 'o2', name: 'Truck and dock sensors' }] };
  for (const name of ['Dana Castell', 'Truck and dock sensors']) {
    type(`note ${name}`);
    await on.execCmd();
    expect(lines(), name).toEqual(['Write it as: note @Name your note text']);
  }
  type('note truck and dock sensors have come');
  await on.execCmd();
  type('note Dana Castell: wants samples: two');
  await on.execCmd();
  const texts = [
    { opportunityId: 'o2', text: 'have come' },
    { contactId: 'p1', text: 'wants samples: two' },
  ];
  expect(served.asked.flatMap(({ body }) => body ?? [])).toMatchObject(texts.map((record) => ({ record })));
  served.answers['/api/opportunities'] = before;
});

test('a deal’s amount is read whole, or refused', async () => {
  served.answers['POST /api/opportunities'] = { ok: true, id: 'o2', opp: {} };
  type('add opp Big one $5k');
  await on.execCmd();
  expect(served.asked.findLast(({ body }) => body)?.body).toMatchObject({ action: 'create', opp: { name: 'Big one', amount: 5000 } });
  served.asked.length = 0;
  type('add opp Once');
  await Promise.all([on.execCmd(), on.execCmd()]);
  await on.execCmd();
  expect([served.asked.filter(({ body }) => body).length, lines(), input().value]).toEqual([1, ['Added Once.'], '']);
  for (const [typed, opp] of Object.entries({
    'Roof 48k': { name: 'Roof', amount: 48_000 },
    'Roof 2027 at Marsvik Seafood $48k': { name: 'Roof 2027', amount: 48_000, companyId: 'c1' },
    'Cold room for 12,500 at Marsvik Seafood': { name: 'Cold room', amount: 12_500, companyId: 'c1' },
    '10k race': { name: '10k race' },
    'Toit 12 500 € at Marsvik Seafood': { name: 'Toit', amount: 12_500, companyId: 'c1' },
    'Dach 1.250,00 € at Marsvik Seafood': { name: 'Dach', amount: 1250, companyId: 'c1' },
  })) {
    type(`add deal ${typed}`);
    await on.execCmd();
    expect(served.asked.findLast(({ body }) => body)?.body, typed).toMatchObject({ opp });
  }
  type('add opp Big one $312,00O');
  await on.execCmd();
  expect(lines()[0]).toContain('“$312,00O” is no amount');
});

test('a contact is read whole from what was typed or pasted', async () => {
  served.answers['POST /api/entity/contact'] = { ok: true, id: 'p2', record: {} };
  type('add contact Dr. Lena Park <lena@marsvik.example> (415) 555-0134 at Marsvik Seafood');
  await on.execCmd();
  expect(lines()).toEqual(['Added Dr. Lena Park.']);
  expect(served.asked.findLast(({ body }) => body)?.body).toMatchObject({
    record: { firstName: 'Dr. Lena', lastName: 'Park', email: 'lena@marsvik.example', phone: '(415) 555-0134', companyId: 'c1' },
  });
});

test('who is on file already is added again only by another Enter', async () => {
  served.answers['POST /api/entity/contact'] = { ok: true, id: 'p2', record: {} };
  served.answers['POST /api/entity/pre-check'] = { ok: true, duplicates: [{ id: 'p1', name: 'dana castell', score: 97, record: dana }] };
  const added = (): object[] => served.asked.filter(({ path }) => path === '/api/entity/contact');
  type('add contact Dana Castell at Marsvik');
  await on.execCmd();
  expect([lines(), added()]).toEqual([['Dana Castell is on file already. Press Enter again to add another.'], []]);
  await on.execCmd();
  expect(lines()).toEqual(['Added Dana Castell at Marsvik Seafood.']);
  expect(added()).toMatchObject([{ body: { record: { companyId: 'c1' } } }]);
  delete served.answers['POST /api/entity/pre-check'];
});

test('a person is put into a sequence, or written to from a template, by name', async () => {
  served.answers['/api/sequences'] = {
    ok: true,
    sequences: [
      { id: 's1', name: 'Welcome' },
      { id: 's2', name: 'Welcome back' },
    ],
  };
  served.answers['/api/sequence/enroll'] = { ok: true, enrolled: 1, blocked: 0 };
  type('enroll @Dana Castell in welcome');
  await on.execCmd();
  expect([lines(), served.asked.findLast(({ body }) => body)?.body]).toEqual([
    ['Dana Castell is in Welcome.'],
    { contactIds: ['p1'], sequenceId: 's1' },
  ]);
  type('enroll @Dana Castell in wel');
  await on.execCmd();
  expect(lines()).toEqual(['More than one sequence matches “wel”. Write its whole name.']);
  served.answers['/api/followup-templates'] = { ok: true, followups: [{ id: 't1', name: 'After the visit' }] };
  type('send @Dana Castell visit');
  await on.execCmd();
  expect([_briefMatchEmail.mock.lastCall, _entityEngageLoadTemplate.mock.lastCall]).toEqual([[dana.email, 'Dana Castell', 'p1'], ['t1']]);
});

test('a name is a contact, else a deal, else the company of a contact', async () => {
  expect(await on.findEntity('renew')).toEqual({ type: 'opportunity', id: 'o1', name: 'Renewal', companyId: 'c1' });
  expect(await on.findEntity('seafood')).toEqual({ type: 'company', key: 'marsvik.example', name: 'Marsvik Seafood', companyId: 'c1' });
  expect(await on.findEntity('nobody')).toBeUndefined();
  // Somebody of the user's own life is none of those whom work means.
  const searches = served.asked.filter(({ path }) => path === '/api/allcontacts');
  expect(searches.map(({ query }) => query.get('mode'))).toEqual(searches.map(() => 'work'));
});

test('a note on a partner is filed there, and one on an account that is not on file is refused', async () => {
  served.answers['POST /api/entity/note'] = { ok: true, id: 'n2', record: {} };
  for (const partnerId of ['k1', '']) {
    served.answers['/api/allcontacts'] = { contacts: [{ ...dana, company: 'Harlow', companyId: '', partnerId }] };
    type('note @Harlow wants a quote');
    await on.execCmd();
  }
  served.answers['/api/allcontacts'] = { contacts: [dana] };
  expect(served.asked.flatMap(({ body }) => body ?? [])).toMatchObject([{ record: { entityId: 'k1', text: 'wants a quote' } }]);
  expect(lines()).toEqual(['Nobody of this name was found. Choose one after an @.']);
});

test('what a command finds opens the record and closes the bar', async () => {
  type('find mars');
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(lines()).toEqual(['Marsvik Seafoodmarsvik.example', 'Dana CastellMarsvik Seafood']));
  document.querySelector<HTMLElement>('.cmd-result:last-child')?.click();
  expect(openEntity).toHaveBeenCalledWith('contact', {
    contactId: 'p1',
    firstName: 'Dana',
    lastName: 'Castell',
    email: dana.email,
    company: dana.company,
    companyId: 'c1',
  });
  expect([input(), on._activePanel]).toEqual([null, 'companies']);
});

test('Enter carries out the command alone, and does not press the button that gets the focus back', async () => {
  on.closeCmdBar();
  document.querySelector<HTMLElement>('.nav-item[data-panel=companies]')?.focus();
  await on._cmdBarShow();
  type('show deals in Proposal');
  await userEvent.keyboard('{Enter}');
  expect([input(), on._activePanel]).toEqual([null, 'opportunities']);
});

test('people of a state are found by its name and by its letters', async () => {
  type('show contacts in oregon');
  await on.execCmd();
  expect(Reflect.get(window, '_pendingNavFilters')).toEqual({ page: 'contact', filters: { personState: { vals: ['OR', 'Oregon'] } } });
});

test('record rows name everyone, and open people by their record', async () => {
  const holder = document.createElement('div');
  const records = [
    { ...dana, type: 'contact', jobTitle: 'Buyer' },
    { type: 'opportunity', id: 'o1', name: 'Renewal' },
    {},
    { email: 'a@b.example' },
    ...Array(5).fill({ name: 'x' }),
  ];
  holder.innerHTML = on._buildRecordHtml(records).text;
  const rows = [...holder.querySelectorAll<HTMLElement>('[data-rec-type]')];
  expect(rows.slice(0, 4).map((row) => [row.dataset['recType'], row.querySelector('.cut')?.textContent])).toEqual([
    ['contact', 'Dana Castell · Buyer @ Marsvik Seafood'],
    ['opportunity', 'Renewal'],
    ['company', '(unnamed record)'],
    ['contact', 'a@b.example'],
  ]);
  expect([rows.length, on._buildRecordHtml([]).text]).toEqual([8, '']);
  await on._openCmdRecord(rows[1] as HTMLElement);
  expect(_openEntityPage).toHaveBeenCalledWith('opportunity', 'o1');
  served.answers['/api/allcontacts'] = undefined;
  await on._openCmdRecord(rows[3] as HTMLElement);
  expect(openEntity).toHaveBeenLastCalledWith('contact', {
    contactId: '',
    firstName: '',
    lastName: '',
    email: 'a@b.example',
    company: '',
    companyId: '',
  });
  served.answers['/api/allcontacts'] = { contacts: [dana] };
});

test('an instruction leads to a page, a filtered grid or a tab of the settings', () => {
  vi.useFakeTimers();
  on._handleCmdNavigation({ page: 'opportunities', filters: { stage: 'Won' } });
  expect([on._activePanel, Reflect.get(window, '_oppColFilters')]).toEqual(['opportunities', { stage: 'Won' }]);
  on._handleCmdNavigation({ page: 'accounts' });
  on._handleCmdNavigation({ page: 'config', tab: 'mail' });
  on._handleCmdNavigation({ page: 'config', tab: 'mail', sub: 'rules' });
  on._handleCmdNavigation({});
  vi.advanceTimersByTime(1000);
  vi.useRealTimers();
  expect([on._activePanel, switchConfigTab.mock.calls, _cfgSub.mock.calls]).toEqual(['config', [['mail']], [['mail', 'rules']]]);
  expect(_updateClearFiltersBtn.mock.calls).toEqual([['opportunity']]);
});
