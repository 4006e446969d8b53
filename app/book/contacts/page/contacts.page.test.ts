import { beforeEach, expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { Member } from '../shared/people-routes.ts';

const redraw = vi.fn(async () => {});
const reread = vi.fn(async () => redraw());
const page = { type: 'company', id: 'c1', record: { id: 'c1', primaryContactId: 'p1' } as Record<string, unknown> };
const served = serve({});
const reviewed: string[] = [];
let mode = 'work';
const queued: { entityId: string }[] = [];
expose({
  _ccStatusBadge: () => '',
  _entityDetailRefresh: redraw,
  _entityReloadRecord: reread,
  _entityOpenContact: () => {},
  _ccmOpen: (_: string, id: string) => void reviewed.push(id),
  _ccmQueue: queued,
  _isMirror: () => false,
  openCompanyById: redraw,
  _pruneRecentlyViewed: () => {},
  _zvUiMode: () => mode,
});
await import('./second-half.ts');

const member = (id: string, name: string, email = `${id}@x.example`): object => ({
  id,
  entityId: id,
  entityType: 'contact',
  name,
  record: { id, name, email },
});

/** Draws the card of a company with these people. */
async function drawCard(...links: object[]): Promise<HTMLElement> {
  Object.assign(served.answers, { '/api/company-contacts': { ok: true, links }, '/api/sequences': { ok: true, sequences: [] } });
  const section = SECTION_REGISTRY['contacts']!;
  const context = { mode: 'entity', scope: 'company', docs: [], ...page } as unknown as CardContext;
  Object.assign(context, await section.loadEntity?.(context));
  document.body.insertAdjacentHTML(
    'beforeend',
    `<section class="card"><header></header>${String(section.renderEntity?.(context))}</section>`,
  );
  return document.body.lastElementChild as HTMLElement;
}
const toasts = (): string => document.getElementById('toasts')?.textContent?.replace(/\s+/g, ' ').trim() ?? '';
const answerQuestion = async (): Promise<void> => (await vi.waitFor(() => document.querySelector<HTMLElement>('#confirmOkBtn')!)).click();

beforeEach(() => {
  openFrame();
  Object.assign(window, { _entityDetailState: page });
  served.asked.length = 0;
  redraw.mockClear();
});

test('a person of two records shows once, and ticks outlive a redraw but not the record', async () => {
  const card = await drawCard(member('p1', 'Ann Lee (import)'), member('p2', 'Ann Lee'), member('p3', 'Bo Kay'));
  const boxes = (): HTMLInputElement[] => [...document.querySelectorAll<HTMLInputElement>('.entity-contact-chk')];
  expect(boxes().map(({ dataset }) => dataset['cid'])).toEqual(['p2', 'p3']);
  boxes()[1]?.click();
  expect([card.querySelector('#entityContactsSelCount')?.textContent, on._entitySelectedContactEmails()]).toEqual([
    '1 selected',
    ['p3@x.example'],
  ]);
  card.remove();
  await drawCard(member('p2', 'Ann Lee'), member('p3', 'Bo Kay'));
  expect(boxes().map(({ checked }) => checked)).toEqual([false, true]);
  Object.assign(window, { _entityDetailState: { ...page, id: 'c2' } });
  expect([on._zvCselHas('p3@x.example'), on._zvCselLabel()]).toEqual([false, 'all']);
});

test('people are picked by one search after another', async () => {
  const people = [member('p1', 'Ann Lee'), member('p2', 'Bo Kay'), member('p3', 'Cem Öz')];
  Object.assign(window, { _entityDetailState: { ...page, id: 'c7' }, _zvCardRefresh: () => Promise.resolve(true) });
  const context = { ...page, id: 'c7', mode: 'entity' } as unknown as CardContext;
  await on._contactsNarrowToggle('c7');
  const section = SECTION_REGISTRY['contacts']!;
  document.body.insertAdjacentHTML('beforeend', String(section.renderEntity?.({ ...context, contacts: people as never })));
  const search = (words: string): void => {
    document.querySelector<HTMLInputElement>('#contactListSearch')!.value = words;
    on.filterContactList();
  };
  for (const name of ['Ann', 'Cem']) {
    search(name);
    document.querySelector<HTMLInputElement>('.entity-contact-chk:not(:checked)')!.click();
  }
  search('');
  expect(on._entitySelectedContactEmails()).toEqual(['p1@x.example', 'p3@x.example']);
});

test('a record without a card of its people knows its colleagues, and nobody from the page before', async () => {
  await drawCard(member('p1', 'Ann Lee'));
  const { fillDirectory } = await import('./card/directory.ts');
  fillDirectory({ type: 'partner', id: 'a1' }, [member('p5', 'Eve Roy') as Member]);
  const known = [
    page,
    { type: 'contact', id: 'p2', record: { id: 'p2', companyId: 'c1' } },
    { type: 'contact', id: 'p3', record: { id: 'p3', companyId: 'c2' } },
    { type: 'lead', id: 'l1', record: { id: 'l1' } },
    { type: 'contact', id: 'p6', record: { id: 'p6', partnerId: 'a1' } },
  ].map((open) => {
    Object.assign(window, { _entityDetailState: open });
    return Object.keys(on._entityContactObjs);
  });
  expect(known).toEqual([['p1@x.example'], ['p1@x.example'], [], [], ['p5@x.example']]);
});

test('who is ticked and has no address is told of, and nobody else gets their mail', async () => {
  const written = vi.fn();
  Object.assign(window, { _openEntityEngageModal: written });
  await drawCard(member('p1', 'Ann Lee', ''), member('p2', 'Bo Kay'), member('p3', 'Cy Dunn', ''), member('p4', 'Cy Dunn'));
  const boxes = [...document.querySelectorAll<HTMLInputElement>('.entity-contact-chk')];
  boxes[0]!.click();
  on._entityEngageCard('email');
  expect([written.mock.calls, toasts()]).toEqual([[], expect.stringContaining('has no email address')]);
  // Of two records of one person, the one that stands for them may lack the address.
  boxes[2]!.click();
  on._entityEngageCard('email');
  expect(written.mock.calls).toEqual([['email', ['p4@x.example'], undefined]]);
});

test('a redraw ticks nobody who shares an address, and deleting takes those further down the card as well', async () => {
  const people = Array.from({ length: 30 }, (_, at) => member(`p${at}`, `Ann Lee${at}`, 'family@x.example'));
  const card = await drawCard(...people);
  on._entityContactsTickAll(false);
  for (const id of ['p1', 'p29']) document.querySelector<HTMLInputElement>(`[data-cid=${id}]`)!.click();
  card.remove();
  await drawCard(...people);
  served.answers['POST /api/entity/contact'] = { ok: true };
  served.asked.length = 0;
  const deleting = on._entityContactsDeleteSelected();
  await answerQuestion();
  await deleting;
  expect(served.asked.map(({ body }) => (body as { id: string }).id)).toEqual(['p1', 'p29']);
});

test('a card whose people can’t be read says so', async () => {
  const card = await drawCard();
  expect(card.textContent).toContain('Nobody here yet.');
  served.answers['/api/company-contacts'] = { ok: false, error: 'broken' };
  const section = SECTION_REGISTRY['contacts']!;
  const loaded = await section.loadEntity?.({ ...page } as unknown as CardContext);
  expect(String(section.renderEntity?.({ ...page, ...loaded } as unknown as CardContext))).toContain('could not be read');
});

test('deleting the ticked people counts those that went', async () => {
  await drawCard(member('p1', 'Ann'), member('p2', 'Bo'), member('p3', 'Cy'));
  on._entityContactsTickAll(true);
  served.answers['POST /api/entity/contact'] = ({ id }: { id: string }) => (id === 'p2' ? { ok: false, error: 'gone' } : { ok: true });
  const deleting = on._entityContactsDeleteSelected();
  await answerQuestion();
  await deleting;
  expect(toasts()).toContain('Deleted 2 contacts');
});

test.each([
  [{ ok: true }, 'Created Marsvik The contact is linked to it now.'],
  [
    { ok: false, error: 'That contact is not on file.' },
    'Created Marsvik The contact could not be linked to it: That contact is not on file.',
  ],
])('an account made for a contact tells whether the two are linked', async (moved, told) => {
  Object.assign(served.answers, { 'POST /api/entity/company': { ok: true, record: { id: 'c9' } }, '/api/contact-move': moved });
  on._edCoCreatePend = { name: '  ' };
  await on._edCoCreateGo();
  on._edCoCreatePend = { name: ' Marsvik ', contactId: 'p1' };
  await Promise.all([on._edCoCreateGo(), on._edCoCreateGo()]);
  expect(served.asked.map(({ path }) => path)).toEqual(['/api/entity/company', '/api/contact-move']);
  expect(toasts()).toContain(told);
});

test('the primary contact is set, and taken away by the same press', async () => {
  served.answers['/api/company-primary-contact'] = { ok: true };
  await on._setPrimaryContact('c1', 'p1');
  await on._setPrimaryContact('c1', 'p1');
  expect(served.asked.map(({ body }) => body)).toEqual([
    { companyId: 'c1', contactId: '' },
    { companyId: 'c1', contactId: 'p1' },
  ]);
});

test('a half typed address is not sent; a full one is, in lower case', async () => {
  served.answers['/api/entity/contact/p1'] = {
    ok: true,
    record: { id: 'p1', email: 'b@x.io', emailCandidates: [{ address: 'a@x.io', deliverable: 'bounced' }, { address: 'c@x.io' }] },
  };
  served.answers['/api/contact-email-status'] = { ok: true };
  await on._contactEmailsModal('p1');
  await on._contactEmailsModal('p1');
  expect(document.querySelectorAll('#contactEmails')).toHaveLength(1);
  expect([...document.querySelectorAll('#contactEmails .li .cut')].map(({ textContent }) => textContent)).toEqual([
    'b@x.io',
    'c@x.io',
    'a@x.io',
  ]);
  const typed = document.querySelector<HTMLInputElement>('#contactEmailNew')!;
  for (const text of ['ann@x', '@x.io', ' Ann Moe <Ann@X.io> ']) {
    typed.value = text;
    await on._contactEmailAdd('p1');
  }
  expect(served.asked.filter(({ path }) => path.endsWith('status')).map(({ body }) => body)).toEqual([
    { contactId: 'p1', address: 'ann@x.io', add: true },
  ]);
  reread.mockClear();
  on._contactEmailsClose();
  // The page behind it shows the address that is now in use.
  await vi.waitFor(() => expect(reread).toHaveBeenCalled());
});

test('contacts on file are found once typing pauses, and put on a company by moving them', async () => {
  const contacts = [
    { id: 'p1', firstName: 'Ann' },
    { id: 'p2', firstName: 'Bo', company: 'Birch', companyId: 'c9' },
  ];
  Object.assign(served.answers, {
    '/api/allcontacts': { contacts },
    '/api/company-contacts': { ok: true, links: [member('p1', 'Ann')] },
    '/api/contact-move': { ok: true },
  });
  await on._entityAddContact('company', 'c1');
  const states = (): (string | null)[] => [...document.querySelectorAll('.ec-pick-state')].map(({ textContent }) => textContent);
  await vi.waitFor(() => expect(states()).toEqual(['✓ on here', '+ Add']));
  served.answers['/api/allcontacts'] = { contacts: [contacts[0], { ...contacts[1], firstName: 'Boris' }] };
  for (const typed of ['b', 'bo', 'bo ']) on._ecPickSearch('company', 'c1', typed);
  await vi.waitFor(() => expect(document.getElementById('ecPickList')?.textContent).toContain('Boris'));
  expect(served.asked.filter(({ path }) => path === '/api/allcontacts').map(({ query }) => query.get('q'))).toEqual(['', 'bo']);
  for (const row of document.querySelectorAll('#ecPickList .two'))
    await Promise.all([on._ecPickLink('company', 'c1', row), on._ecPickLink('company', 'c1', row)]);
  expect(served.asked.filter(({ path }) => path === '/api/contact-move').map(({ body }) => body)).toEqual([
    { contactId: 'p2', toCompanyId: 'c1' },
  ]);
  expect(states()).toEqual(['✓ on here', '✓ added']);
  const undo = [...document.querySelectorAll<HTMLElement>('.toast button')].find(({ textContent }) => textContent === 'Undo')!;
  undo.click();
  await vi.waitFor(() => expect(states()).toEqual(['✓ on here', '+ Add']));
  expect(served.asked.findLast(({ path }) => path === '/api/contact-move')?.body).toEqual({ contactId: 'p2', toCompanyId: 'c9' });

  served.answers['/api/allcontacts'] = { contacts: [{ id: 'p3', firstName: 'Cy', company: 'Alder', partnerId: 'a1' }] };
  on._ecPickSearch('company', 'c1', '');
  await vi.waitFor(() => expect(document.getElementById('ecPickList')?.textContent).toContain('Cy'));
  await on._ecPickLink('company', 'c1', document.querySelector('#ecPickList .two')!);
  expect(toasts()).toContain('Cy was moved here');
});

test('for a customer’s rental, the customer’s people are offered first', async () => {
  Object.assign(window, { _entityDetailState: { type: 'rental', id: 'r1', record: { id: 'r1', companyId: 'c9' } } });
  Object.assign(served.answers, {
    '/api/allcontacts': { contacts: ['p1', 'p2'].map((id) => ({ id, firstName: id })) },
    '/api/company-contacts': { ok: true, links: [member('p7', 'Zoe'), member('p2', 'Bo')] },
    '/api/entity-links/r1': { ok: true, links: [], dangling: 0 },
  });
  await on._entityAddContact('rental', 'r1');
  const offered = (): unknown[] =>
    [...document.querySelectorAll<HTMLElement>('#ecPickList [data-cid]')].map(({ dataset }) => dataset['cid']);
  await vi.waitFor(() => expect(offered()).toEqual(['p7', 'p2', 'p1']));
});

test('somebody new on a partner’s deal works for the partner, by the name and address that a mail shows', async () => {
  served.answers['/api/entity/opportunity/d2'] = { ok: true, record: { id: 'd2', partnerId: 'a1', partnerName: 'Alder' } };
  served.answers['/api/entity/contact'] = { ok: true, id: 'p9', record: { id: 'p9' } };
  await on._entityAddContact('opportunity', 'd2');
  const address = document.querySelector<HTMLInputElement>('dialog[open] #ecEmail')!;
  address.focus();
  address.value = 'Cy Moe <cy@alder.example>';
  document.querySelector<HTMLFormElement>('dialog[open] form')!.requestSubmit();
  const made = (): unknown => served.asked.find(({ path }) => path === '/api/entity/contact')?.body;
  await vi.waitFor(() =>
    expect(made()).toMatchObject({
      record: { firstName: 'Cy', lastName: 'Moe', email: 'cy@alder.example', partnerId: 'a1', company: 'Alder' },
    }),
  );
});

test('a search begun before it is known who is on the record stays, and whom a deal names is on it', async () => {
  served.answers['/api/allcontacts'] = { contacts: [{ id: 'p1', firstName: 'Ann' }] };
  served.answers['/api/entity-links/d1'] = () => {
    for (const search of document.querySelectorAll<HTMLInputElement>('dialog [type=search]')) search.value = 'ann';
    return { ok: true, links: [] };
  };
  served.answers['/api/entity/opportunity/d1'] = { ok: true, record: { id: 'd1', contactId: 'p1' } };
  served.asked.length = 0;
  await on._entityAddContact('opportunity', 'd1');
  await vi.waitFor(() => expect(document.querySelector('.ec-pick-state')?.textContent).toBe('✓ on here'));
  expect(served.asked.flatMap(({ path, query }) => (path === '/api/allcontacts' ? query.get('q') : []))).toEqual(['ann']);
});

test('people found in a note are shown one after another; a scan that failed is never silent', async () => {
  const path = '/api/extract-contacts';
  const sent = (): unknown[] => served.asked.flatMap((one) => (one.path === path ? [(one.body as { text: string }).text] : []));
  served.answers[path] = {
    ok: true,
    staged: ['p1', 'p2', 'p3'].map((entityId) => ({ entityType: 'contact', entityId, record: {}, duplicates: [] })),
  };
  for (const text of ['met Dana.', '(Al O’Dea)', 'call with dana']) await on._autoExtractContactsFromNote(text, 'c1', '');
  expect(sent()).toEqual(['(Al O’Dea)', 'call with dana']);
  expect([reviewed, queued.slice(0, 2).map(({ entityId }) => entityId)]).toEqual([
    ['p1', 'p1'],
    ['p2', 'p3'],
  ]);

  served.answers[path] = { ok: true, staged: [] };
  await on._autoExtractContactsFromNote('call with dana', 'c1', '');
  expect(toasts()).toBe('');
  await on._autoExtractContactsFromNote('call with dana', 'c1', '', { notify: true });
  expect(toasts()).toContain('No new contacts found in this note');
  served.answers[path] = { ok: false, error: 'No AI provider configured' };
  await on._autoExtractContactsFromNote('call with dana', 'c1', '');
  expect(toasts()).not.toContain('Contact scan failed');
  served.answers[path] = { ok: false, error: 'The AI did not answer.' };
  await on._autoExtractContactsFromNote('call with dana', 'c1', '');
  expect(toasts()).toContain('Contact scan failed The AI did not answer.');

  await on._zvFindContacts('c1');
  await on._zvFcTab('claude');
  const pasted = document.querySelector<HTMLTextAreaElement>('#fcPaste')!;
  pasted.value = 'Dana Reed, buyer';
  await on._zvFcTyped('pasted', pasted.value);
  await on._zvFcAddFrom('fcPaste');
  expect(document.querySelector<HTMLTextAreaElement>('#zvFc[open] #fcPaste')?.value).toBe('Dana Reed, buyer');
});

test('people who were ticked in Apollo’s list are added from each of its pages', async () => {
  served.answers['/api/apollo/people-search'] = ({ page }: { page: number }) => ({
    ok: true,
    people: [{ id: `a${page}`, name: `Person ${page}` }],
    totalPages: 2,
  });
  served.answers['/api/apollo/import-people'] = { ok: true, created: [{}, {}], skipped: [] };
  await on._zvFindContacts('c1');
  for (const page of [1, 2]) {
    await on._zvFcSearch(page);
    document.querySelector<HTMLInputElement>('#zvFc .fcPick')!.checked = true;
  }
  await on._zvFcImport();
  expect(served.asked.findLast(({ path }) => path === '/api/apollo/import-people')?.body).toMatchObject({
    people: [{ id: 'a1' }, { id: 'a2' }],
  });
});

test('while people are enrolled nobody is enrolled again, and another record’s card says nothing of it', async () => {
  const ann = { type: 'contact', id: 'p1', record: { id: 'p1', email: 'ann@x.example' } };
  const shown = { ...ann, mountEl: document.body };
  Object.assign(window, { _entityDetailState: shown });
  expose({ _zvCfgEnsure: async () => ({}), loadEntity: redraw });
  document.body.insertAdjacentHTML('beforeend', '<div id="viewEntityDetail">Ann</div>');
  const enrolled = Promise.withResolvers<object>();
  Object.assign(served.answers, {
    '/api/sequences': { ok: true, sequences: [{ id: 's1', name: 'First steps' }] },
    '/api/scheduled-emails': { ok: true, scheduled: [] },
    '/api/enroll-sequence': () => enrolled.promise,
  });
  const draw = async (open: typeof ann): Promise<void> => {
    const section = SECTION_REGISTRY['outreach']!;
    const context = { mode: 'entity', scope: 'contact', docs: [], ...open } as unknown as CardContext;
    Object.assign(context, await section.loadEntity?.(context));
    const place = document.getElementById('outreachHere') ?? document.body.appendChild(document.createElement('div'));
    place.id = 'outreachHere';
    place.innerHTML = String(section.renderEntity?.(context));
    section.afterRender?.(context, place);
  };
  const button = (): HTMLButtonElement => document.querySelector('#companyEnrollBtn')!;
  const said = (): string => document.querySelector('#companyEnrollStatus')?.textContent ?? '';
  await draw(ann);
  document.querySelector<HTMLSelectElement>('#companyEnrollSeq')!.value = 's1';
  on.onContactCheckChange();
  expect(button().disabled).toBe(false);
  button().click();
  await draw(ann);
  expect([button().disabled, said()]).toEqual([true, 'Enrolling...']);

  const bo = { type: 'contact', id: 'p2', record: { id: 'p2', email: 'bo@x.example' } };
  Object.assign(window, { _entityDetailState: { ...shown, ...bo } });
  await draw(bo);
  enrolled.resolve({ ok: true });
  await vi.waitFor(() => expect(button().disabled).toBe(false));
  expect(said()).toBe('');
});

test('an account is found by its id, else by its name, be it a company or a partner', async () => {
  Object.assign(served.answers, {
    '/api/entity/company/fitter': { ok: false, error: 'gone' },
    '/api/entity/partner/fitter': { ok: true, record: { id: 'fitter', name: 'Fitter' } },
    '/api/ref-search': { ok: true, results: [{ type: 'partner', id: 'fitter', name: 'Fitter' }] },
  });
  expect(await on._resolveCompanyRef({ companyId: 'fitter' })).toMatchObject({ name: 'Fitter' });
  expect(await on._resolveCompanyRef({ name: 'fitter' })).toMatchObject({ id: 'fitter' });
  expect(served.asked.at(-1)?.query.get('types')).toBe('company,partner');
});

test('a new person without an account is kept from colleagues in life mode, and the form says so', async () => {
  document.body.insertAdjacentHTML('beforeend', '<input id="newContactCompany" />');
  const hints: string[] = [];
  expose({ _newEntitySuggest: (_: string, hint: string) => void hints.push(hint) });
  for (mode of ['life', 'work']) await on._newContactCompanyAutocomplete();
  expect(hints).toEqual([expect.stringContaining('only you'), '']);
});

test('of two accounts with one name, a new person works for the one that was picked', async () => {
  const saved: object[] = [];
  let save = (): Promise<unknown> => Promise.resolve();
  expose({
    _newEntityOpen: (form: { save: typeof save }) => void (save = form.save),
    _newEntityAccounts: async () => ({ matches: [], exact: { type: 'company', id: 'linz', name: 'Harlow' } }),
    _newEntityPicker: () => html``,
    _newEntitySave: async (_type: string, _inputs: object, at: object = {}) => {
      saved.push(at);
      return { ok: false, error: '' };
    },
  });
  document.body.innerHTML = '<input id="newContactFirst" value="Ann" /><input id="newContactCompany" />';
  served.answers['/api/entity/company/graz'] = { ok: true, record: { id: 'graz' } };
  await on.openNewContactModal('Harlow');
  await save();
  on._pickNewContactCompany('Harlow', 'graz');
  await save();
  expect(saved).toEqual([
    { company: 'Harlow', companyId: 'linz' },
    { company: 'Harlow', companyId: 'graz' },
  ]);
});
