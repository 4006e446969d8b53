import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const { answers, asked } = serve({ '/api/config': { userEmail: 'me@quill.example' }, '/api/entity-types': { ok: true, types: {} } });
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const { widthsFor } = await import('./screen/columns.ts');

const rows = [
  { id: 'c1', name: 'Marsvik "Ice"', count: 3, lastActivityAt: '2026-03-05T10:00:00Z' },
  { id: 'c2', name: 'Harlow Vets', count: 0, lastActivityAt: '2026-03-04T10:00:00Z' },
  { id: 'c3', name: 'äpple works', count: 9 },
];
const mail = (id: string, more: object): object => {
  const from = 'Dana Castell <dana@marsvik.example>';
  return { id, subject: 'Ice', sentAt: `2026-03-0${id}T10:00:00Z`, direction: 'inbound', dir: 'in', from, to: 'me@quill.example', ...more };
};
const listed = (): string[] =>
  [...document.querySelectorAll('#ddRecords .two > :first-child > .cut')].map(({ textContent }) => textContent);
const toasts = (): string[] => [...document.querySelectorAll('.toast-title')].map(({ textContent }) => textContent);
const column = (at: number): string => document.getElementById(`ddCol${at}`)?.textContent ?? '';
const sent = (path: string): unknown => asked.findLast((one) => one.path === path && one.body)?.body;

beforeEach(async () => {
  for (const left of document.querySelectorAll('.toast, dialog, .dd-form.editing')) left.remove();
  Object.assign(answers, {
    '/api/dd-list': () => Response.json({ ok: true, companies: rows }),
    'GET /api/config': { userEmail: 'me@quill.example', starredCompanies: ['Elsewhere', 'HARLOW VETS'] },
    'POST /api/config': { ok: true },
    'GET /api/opportunities': { ok: true, opps: [{ id: 'o', companyId: 'c3', contactId: 'c2' }] },
    'GET /api/entity/company/c1': { ok: true, record: { id: 'c1', companyName: 'Marsvik "Ice"', companyCity: 'Astoria', rating: 4 } },
    'GET /api/entity/company/c2': { ok: true, record: { id: 'c2', companyName: 'Harlow Vets' } },
    '/api/inbox/thread-summary': { ok: true, summary: 'They want ice.', stale: false },
    'GET /api/entity-emails/c1': {
      emails: [mail('1', {}), mail('2', { messageId: '<2@x>', subject: 'Boats' })],
      total: 2,
      contactCount: 1,
      photos: {},
    },
  });
  Object.assign(on._ddState, { companyId: undefined, section: 'details', filter: 'active', threadSel: -1 });
  await on.goPanel('deepdive');
  await expect.poll(() => column(3)).toContain('Details');
});

test('records are filtered and ordered with the starred ones on top, and a star leaves the others alone', async () => {
  expect(listed()).toEqual(['Harlow Vets', 'Marsvik "Ice"', 'äpple works']);
  const orders = {
    all: ['Harlow Vets', 'äpple works', 'Marsvik "Ice"'],
    opps: ['Harlow Vets', 'äpple works'],
    fav: ['Harlow Vets'],
    mostcontacts: ['Harlow Vets', 'äpple works', 'Marsvik "Ice"'],
  };
  for (const [filter, names] of Object.entries(orders)) {
    on._ddSetFilter(filter);
    expect(listed(), filter).toEqual(names);
  }
  await on._ddToggleStar('Marsvik "Ice"');
  expect(sent('/api/config')).toEqual({ starredCompanies: ['Elsewhere', 'HARLOW VETS', 'Marsvik "Ice"'] });
  await on._ddToggleStar('harlow vets');
  expect(sent('/api/config')).toEqual({ starredCompanies: ['Elsewhere'] });
});

test.each([
  ['all fit: the last takes the rest', 1500, -1, [200, 150, 300, 300, 550]],
  ['the last one is held: the one before takes the rest', 1500, 4, [200, 150, 300, 570, 280]],
  ['too narrow: each gives way by what it has above its floor', 980, -1, [160, 125, 240, 240, 215]],
  ['not even the floors fit', 500, -1, [120, 100, 180, 180, 150]],
])('widths: %s', (_, room, held, widths) => {
  expect(widthsFor(room, [200, 150, 300, 300, 280], [120, 100, 180, 180, 150], held)).toEqual(widths);
});

test('only the changed fields of a record are saved; a refusal keeps what was typed, and leaving asks', async () => {
  await on._ddSelectCompany('c1');
  const city = document.querySelector<HTMLInputElement>('[data-fk=companyCity]')!;
  city.value = 'Ilwaco';
  city.dispatchEvent(new Event('input', { bubbles: true }));
  // As at the end of an enrichment that ran meanwhile.
  await on._ddLoadSection('details');
  expect(city.isConnected).toBe(true);
  answers['POST /api/entity/company'] = { ok: false, error: 'That city is locked.' };
  const save = [...document.querySelectorAll<HTMLButtonElement>('#ddCol4 .btn.primary')].at(-1)!;
  await on._ddDetailsSave(save);
  expect(sent('/api/entity/company')).toEqual({ record: { id: 'c1', companyCity: 'Ilwaco' }, existing: true });
  expect([toasts(), city.value, save.disabled]).toEqual([['That city is locked.'], 'Ilwaco', false]);

  const leaving = on._ddSelectCompany('c2');
  await expect.poll(() => document.querySelector('#confirmModal')?.textContent).toContain('Discard what you typed?');
  document.querySelector<HTMLDialogElement>('#confirmModal')!.close();
  await leaving;
  expect([on._ddState.companyId, city.isConnected]).toEqual(['c1', true]);

  // The account's own page leads back to what is being written, and another's asks, too.
  await on._ddOpenFor('company', 'c1');
  expect([on._ddState.record?.['companyName'], city.isConnected]).toEqual(['Marsvik "Ice"', true]);
  const opening = on._ddOpenFor('company', 'c2');
  await expect.poll(() => document.querySelector('#confirmModal[open]')?.textContent).toContain('Discard what you typed?');
  document.querySelector<HTMLDialogElement>('#confirmModal')!.close();
  await opening;
  expect([on._ddState.companyId, city.isConnected]).toEqual(['c1', true]);

  answers['POST /api/entity/company'] = { ok: true, id: 'c1', record: { id: 'c1', companyName: 'Marsvik Ice', companyCity: 'Ilwaco' } };
  await on._ddDetailsSave(save);
  expect([column(3).includes('Ilwaco'), listed().includes('Marsvik Ice')]).toEqual([true, true]);

  const name = document.querySelector<HTMLInputElement>('#ddDetailsFields input')!;
  for (const typed of ['Marsvik', name.defaultValue]) {
    name.value = typed;
    name.dispatchEvent(new Event('input', { bubbles: true }));
    expect(document.querySelector('#ddCol4 .editing') !== null).toBe(typed === 'Marsvik');
  }
  name.value = 'Marsvik';
  name.dispatchEvent(new Event('input', { bubbles: true }));
  const left = on._ddOpenFor('company', 'c2');
  await expect.poll(() => document.querySelector('#confirmModal[open] #confirmOkBtn')).not.toBeNull();
  document.querySelector<HTMLElement>('#confirmOkBtn')!.click();
  await left;
  expect([on._ddState.companyId, document.querySelector('#ddHeader h1')?.textContent]).toEqual(['c2', 'Harlow Vets']);
});

test('a card is offered where it has something to say; another kind of records leaves the order of sections alone', async () => {
  const offered = on._ddOfferableSections().map(({ key }) => key);
  expect(['org_map', 'listing_showings', 'account'].map((key) => offered.includes(key))).toEqual([true, false, false]);
  const move = (key: string, before: string): void => {
    on._ddSecDrag(key);
    on._ddSecDrop(new Event('drop'), before);
  };
  move('opportunities', 'brief');
  await on._ddSetEntityType('contact');
  move('notes', 'details');
  await on._ddSetEntityType('company');
  const order = on._ddOrderedSections().map(({ key }) => key);
  localStorage.removeItem('zovira_dd_sectionOrder');
  expect([order[0], order.indexOf('notes') < order.indexOf('details')]).toEqual(['opportunities', true]);
});

test('a description by AI is kept as if it had been typed, while the record changes elsewhere', async () => {
  await on._ddSelectCompany('c1');
  answers['POST /api/company-describe'] = { ok: true, description: 'Keeps fish cold.', fetched: true };
  await on._ddAiDescribe(document.createElement('button'));
  answers['GET /api/entity/company/c1'] = { ok: true, record: { id: 'c1', companyName: 'Marsvik "Ice"', companyCity: 'Ilwaco' } };
  await on._ddRefresh(new Set(['company']));
  expect(document.querySelector<HTMLTextAreaElement>('#ddDescInput')?.value).toBe('Keeps fish cold.');
});

test('a deal and a mail from a partner’s story are the partner’s', async () => {
  answers['GET /api/entity/partner/c1'] = { ok: true, record: { id: 'c1', name: 'Harbor' } };
  const person = { id: 'p', entityId: 'p', entityType: 'contact', record: { id: 'p', email: 'petra@harbor.example' } };
  answers['GET /api/entity-links/c1'] = { ok: true, links: [person, { entityId: 'c9', entityType: 'company', record: {} }] };
  answers['POST /api/opportunities'] = { ok: true, id: 'o', opp: {} };
  await on._ddSetEntityType('partner');
  await on._ddSelectCompany('c1');
  on._ddAddOpp();
  document.getElementById('ddOppName')!.focus();
  await userEvent.keyboard('Cold room{Enter}');
  await vi.waitFor(() => expect(document.getElementById('ddOppName')).toBeNull());
  expect(sent('/api/opportunities')).toMatchObject({ opp: { name: 'Cold room', partnerId: 'c1', partnerName: 'Harbor' } });
  const compose = vi.spyOn(on, '_mailCompose').mockResolvedValue(undefined);
  await on._ddWriteEmailEngine();
  expect(compose.mock.lastCall?.[0]).toMatchObject({ mode: 'new', to: 'petra@harbor.example' });
  compose.mockRestore();
  await on._ddSetEntityType('company');
});

test('a new field takes the place of none that the app keeps', async () => {
  await on._ddSelectCompany('c1');
  for (const label of ['Space', 'Dock doors']) {
    document.querySelector<HTMLInputElement>('#ddNewFieldName')!.value = label;
    on._ddAddField();
  }
  const fields = [...document.querySelectorAll<HTMLElement>('#ddDetailsFields [data-fk]')].map(({ dataset }) => dataset['fk']);
  expect([fields.includes('space'), fields.at(-1)]).toEqual([false, 'dock_doors']);
});

test('a colleague’s account shows its details, and none of what the app keeps of its way here', () => {
  const shown = on._ddDetailsView({ companyName: 'Harlow', territory: 'North', syncedFromInstall: 'inst_1', shareWith: 'org' }).text;
  expect(shown).toContain('North');
  expect(shown).not.toMatch(/inst_1|Share with/);
  const stored = { nextReview: '2052-02-03T09:00:00.000Z', isPartner: true, yearlyBudget: 50000 };
  expect(on._ddDetailsView(stored).text).toMatch(/Feb 3, 2052.*Yes.*\$50,000/s);
  const owned = on._ddDetailsView({ companyName: 'Harlow', nam: 'Ana Berg', accountOwner: 'Ana Berg' }).text;
  expect(owned.split('Ana Berg')).toHaveLength(2);
});

test('what is a user’s own shows its money as money, and its fields in the order of its type', () => {
  const definition = { type: 'company', fields: ['name', 'Serial no.', 'Day rate', 'Color'], fieldTypes: { 'Day rate': 'currency' } };
  const known = vi.spyOn(on, '_edtDef').mockReturnValue(definition);
  const kinds = vi.spyOn(on, '_fmKindOf').mockImplementation((_, field) => (field === 'Day rate' ? 'currency' : undefined));
  const shown = on._ddDetailsView({ name: 'Digger', Left: 'worn', Color: 'red', 'Day rate': 560, 'Serial no.': 'SN-1' }).text;
  expect(shown).toMatch(/SN-1.*\$560.*red.*worn/s);
  known.mockRestore();
  kinds.mockRestore();
});

test('a person goes by their own name; their phone and what they lack can be typed, and nothing that the app keeps', async () => {
  const person = {
    firstName: 'Dana',
    companyName: 'Marsvik',
    title: 'Buyer',
    jobTitle: 'Buyer',
    phone: '555-0173',
    currentSequence: 'sequence-1',
  };
  answers['GET /api/entity/contact/c1'] = { ok: true, record: { id: 'c1', ...person } };
  await on._ddSetEntityType('contact');
  await on._ddSelectCompany('c1');
  expect(document.querySelector('#ddHeader h1')?.textContent).toBe('Dana');
  expect([column(3).split('Buyer').length, column(3).includes('sequence-1')]).toEqual([2, false]);
  const typed = (key: string): string | undefined => document.querySelector<HTMLInputElement>(`#ddDetailsFields [data-fk=${key}]`)?.value;
  expect(['phone', 'email', 'currentSequence'].map(typed)).toEqual(['555-0173', '', undefined]);
  await on._ddSetEntityType('company');
});

test('while the next record is read, nothing can be written for the one before; a note goes where it was written, once', async () => {
  await on._ddSelectCompany('c1');
  const record = Promise.withResolvers<unknown>();
  answers['GET /api/entity/company/c2'] = record.promise;
  const chosen = on._ddSelectCompany('c2');
  await expect.poll(() => on._ddState.companyId).toBe('c2');
  expect(document.querySelector('#ddDetailsFields')).toBeNull();
  record.resolve({ ok: true, record: { id: 'c2', companyName: 'Harlow Vets' } });
  await chosen;

  await on._ddSelectSection('notes');
  document.querySelector<HTMLTextAreaElement>('#ddNoteText2')!.value = 'The cold room hums';
  const people = Promise.withResolvers<unknown>();
  answers['/api/company-contacts'] = people.promise;
  answers['POST /api/entity/note'] = { ok: true, id: 'n', record: {} };
  const save = document.querySelector<HTMLButtonElement>('#ddCol4 .btn.primary')!;
  const saved = [on._ddAddNoteSave2(save), on._ddAddNoteSave2(save)];
  await on._ddSelectCompany('c1');
  people.resolve({ ok: true, links: [] });
  await Promise.all(saved);
  const written = asked.filter(({ path, body }) => path === '/api/entity/note' && body);
  expect(written.map(({ body }) => body)).toEqual([
    { record: expect.objectContaining({ text: 'The cold room hums', entityType: 'company', entityId: 'c2' }) },
  ]);
});

test('what a section reads for another record is dropped, and one that can’t be read says so', async () => {
  const late = Promise.withResolvers<unknown>();
  answers['GET /api/record-files/c1'] = late.promise;
  answers['GET /api/record-files/c2'] = { ok: false, error: 'The disk is gone.' };
  void on._ddSelectCompany('c1').then(() => on._ddSelectSection('documents'));
  await expect.poll(() => asked.some(({ path }) => path === '/api/record-files/c1')).toBe(true);
  await on._ddSelectCompany('c2');
  await expect.poll(() => column(3)).toContain('The disk is gone.');
  late.resolve({ ok: true, files: [{ name: 'Late.pdf', mime: '', at: '' }] });
  await new Promise((done) => setTimeout(done, 30));
  expect(column(3)).toContain('The disk is gone.');
});

test('nothing more is offered for a record that was deleted elsewhere', async () => {
  await on._ddSelectCompany('c2');
  answers['/api/dd-list'] = () => Response.json({ ok: true, companies: rows.filter(({ id }) => id !== 'c2') });
  answers['GET /api/entity/company/c2'] = { ok: false, error: 'That record is not there any more.' };
  await on._ddRefresh(new Set(['company']));
  expect([on._ddState.companyId, column(3), column(5)]).toEqual([undefined, 'Pick a record on the left.', '']);
});

test('who reads an account’s brief stays where they are when mail comes in, and what is being read says so until the end', async () => {
  const reading = Promise.withResolvers<unknown>();
  const digest = {
    summary: 'Ice. '.repeat(400),
    points: [],
    rows: [{ need: 'Ice', status: 'fit', how: '' }],
    counts: { fit: 1, partial: 0, gap: 0, unknown: 0 },
    total: 1,
  };
  const file = (id: string, more: object): object => ({
    id,
    name: id,
    ext: '',
    at: '',
    readable: true,
    stale: false,
    hidden: false,
    ...more,
  });
  Object.assign(answers, {
    '/api/account/brief': { ok: true, brief: { id: 'brief_c1', companyId: 'c1', summary: 'They sell ice.' } },
    'GET /api/entity-opportunities/c1': { ok: true, links: [] },
    '/api/doc-digest/list': { ok: true, ai: true, docs: [file('Plan.pdf', { digest }), file('New.pdf', { digest: null })] },
    '/api/doc-digest/build': reading.promise,
  });
  await on._ddSelectCompany('c1');
  await on._ddSelectSection('brief');
  const press = (): HTMLButtonElement | null => document.querySelector('#ddCol3 #zvDocDgBtn');
  await expect.poll(() => press()?.textContent).toBe('Read the document');
  press()!.click();
  await expect.poll(() => press()?.disabled).toBe(true);
  const place = document.getElementById('ddCol3')!;
  place.querySelector('details')!.open = true;
  place.style.height = '200px';
  place.scrollTop = 300;
  const stands = (): unknown[] => [place.scrollTop, place.querySelector('details')?.open, press()?.textContent];
  const before = stands();
  expect(before).toEqual([300, true, 'Reading…']);
  await on._ddRefresh(new Set(['email']));
  await new Promise((done) => setTimeout(done, 60));
  expect(stands()).toEqual(before);

  reading.resolve({ ok: true, read: 4, left: 1, failed: 0 });
  await expect.poll(() => column(3)).toContain('4 read, 1 still to read — press again');
  await on._ddRefresh(new Set(['document']));
  await new Promise((done) => setTimeout(done, 60));
  expect(column(3)).toContain('1 still to read — press again');
  place.style.height = '';
});

test('a picked deal stays picked and says what is new; a person opens with a section that people have', async () => {
  const deal = (id: string, stage: string): object => ({ entityId: id, record: { id, name: id, stage } });
  answers['GET /api/entity-opportunities/c1'] = { ok: true, links: [deal('Trucks', 'Proposal')] };
  await on._ddSelectCompany('c1');
  await on._ddSelectSection('opportunities');
  expect(document.querySelector('#ddCol3 .li.on')).toBeNull();
  await on._ddPick('opportunities', 0);
  expect(document.querySelector('#ddCol3 .li.on')?.textContent).toContain('Trucks');
  answers['GET /api/entity-opportunities/c1'] = { ok: true, links: [deal('Boats', 'Prospecting'), deal('Trucks', 'Negotiation')] };
  await on._ddRefresh(new Set(['opportunity']));
  expect([document.querySelector('#ddCol3 .on')?.textContent, column(4)]).toEqual([
    expect.stringContaining('Trucks'),
    expect.stringContaining('Negotiation'),
  ]);

  answers['GET /api/entity/contact/c1'] = { ok: true, record: { id: 'c1', firstName: 'Dana' } };
  await on._ddSetEntityType('contact');
  await on._ddSelectCompany('c1');
  expect([on._ddState.section, document.querySelector('#ddCol2 .on')?.textContent]).toEqual(['details', 'Details']);
  await on._ddSetEntityType('company');
});

test('a thread shows each message in its own words and the stored summary, with no call of the AI', async () => {
  const segments = [
    { text: ' ', who: 'Dana Castell', email: '', date: '' },
    { text: 'How much is the ice?', who: 'Bo Kay', email: 'bo@marsvik.example', date: '' },
  ];
  const whole = {
    id: '2',
    dir: 'in',
    from: 'Dana Castell <dana@marsvik.example>',
    to: 'me@quill.example',
    at: '2026-03-02T10:00:00Z',
    subject: 'Boats',
  };
  answers['GET /api/inbox/conversation'] = { ok: true, messages: [{ ...whole, segments }] };
  await on._ddSelectCompany('c1');
  await on._ddSelectSection('emails');
  await expect.poll(() => column(4)).toContain('How much is the ice?');
  expect(document.querySelector('#ddCol4 .bub header b')?.textContent).toBe('Bo Kay');
  await expect.poll(() => column(4)).toContain('They want ice.');
  expect(asked.filter(({ path, body }) => path === '/api/inbox/thread-summary' && (body as { generate?: boolean }).generate)).toEqual([]);
  expect(on._ddThreadPeople(on._ddState.threads[0]!)).toEqual([
    { email: 'dana@marsvik.example', name: 'Dana Castell' },
    { email: 'me@quill.example', name: '' },
    { email: 'bo@marsvik.example', name: '' },
  ]);
  expect(on._ddEmailToTurn({ id: 'x', subject: '', sentAt: '', at: '', direction: 'outbound', dir: 'out', kind: 'sequence' }).text).toBe(
    '(sent · sequence — no preview available)',
  );

  // A report that was opened beside the thread stays when mail comes in, until a thread is picked.
  answers['/api/deal-reports'] = { ok: true, reports: [] };
  await on._ddSavedReports();
  expect(column(5)).toContain('Saved deal reports');
  const more = mail('3', { messageId: '<3@x>', inReplyTo: '<2@x>', subject: 'Re: Boats', snippet: 'And salt?' });
  const { emails = [] } = answers['GET /api/entity-emails/c1'] as { emails?: object[] };
  answers['GET /api/entity-emails/c1'] = { emails: [...emails, more], total: 3, contactCount: 1, photos: {} };
  await on._ddRefresh(new Set(['email']));
  await expect.poll(() => column(4)).toContain('And salt?');
  expect(column(5)).toContain('Saved deal reports');
  await on._ddPickThread(0);
  expect(column(5)).toContain('Reply all');

  answers['GET /api/mail-texts'] = { texts: { '1': 'Le congélateur est cassé', '2': '' } };
  on._ddEmailSearchInput('CONGELATEUR');
  await expect.poll(() => on._ddState.threads.map(({ title }) => title)).toEqual(['Ice']);
  await on._ddRefresh(new Set(['email']));
  expect(on._ddState.threads.map(({ title }) => title)).toEqual(['Ice']);
  on._ddEmailSearchInput('nothing like it');
  await expect.poll(() => column(4)).toContain('No emails match this search.');
  expect(column(5)).not.toContain('Reply all');
  on._ddEmailSearchInput('');
  await expect.poll(() => column(5)).toContain('Reply all');

  // What the list of a tab doesn't hold is not opened beside it.
  await on._ddThreadTab('sent');
  on._ddEmailSearchInput('CONGELATEUR');
  await expect.poll(() => on._ddState.threadSel).toBe(-1);
  await expect.poll(() => column(4)).toContain('No emails match this search.');
  on._ddEmailSearchInput('');
  await on._ddThreadTab('all');
});

test.each([
  ['Can we meet on Tuesday at 2pm?', true, { date: '2026-03-10', time: '14:00' }],
  ['Could we set up a call tomorrow, 9:30?', true, { date: '2026-03-06', time: '09:30' }],
  ['The ice came at noon.', false, { date: '', time: '12:00' }],
  ['We met 12 people.', false, { date: '', time: '' }],
  ['Thanks for the call on Monday at 9:15. Could we meet on Friday, March 20 at 2pm?', true, { date: '2026-03-20', time: '14:00' }],
  ['Friday at 2pm suits me. Shall we talk then?', true, { date: '2026-03-06', time: '14:00' }],
  ['Any questions? Feel free to call me at (360) 555-0123, I’m available if you need help.', false, { date: '', time: '' }],
  ['Could we meet on Tuesday at 3?', true, { date: '2026-03-10', time: '15:00' }],
  ['Could we meet on Tuesday at 2:30?', true, { date: '2026-03-10', time: '14:30' }],
  ['Are you free on Tuesday, 2:00 - 3:00 PM?', true, { date: '2026-03-10', time: '14:00' }],
  ['Shall we talk on Tuesday between 11 and 1pm?', true, { date: '2026-03-10', time: '11:00' }],
  ['Can the 5 to 10 of you meet on Tuesday, 2-3 p.m.?', true, { date: '2026-03-10', time: '14:00' }],
  ['Let’s meet at 12 Quay Road.', true, { date: '', time: '' }],
  ['You can also call us.', false, { date: '', time: '' }],
  ['Thank you for taking the time to meet with me. The quote is attached.', false, { date: '', time: '' }],
  ['Thanks for the call on Monday. Could we meet on Tuesday at 2.30pm?', true, { date: '2026-03-10', time: '14:30' }],
  ['Thanks for your reply. When can we meet to discuss the price?', true, { date: '', time: '' }],
  ['Sorry I missed your call on Friday. We can meet your price.', false, { date: '2026-03-06', time: '' }],
  ['It would be great to meet on Tuesday at 10 at your office.', true, { date: '2026-03-10', time: '10:00' }],
  ['Does Tuesday at 14.30 work for a quick call?', true, { date: '2026-03-10', time: '14:30' }],
  ['Können wir morgen um 10 telefonieren?', false, { date: '2026-03-06', time: '10:00' }],
  ['Die Preise steigen am Freitag um 10 Prozent.', false, { date: '2026-03-06', time: '' }],
  ['Pouvons-nous nous parler demain à 14h ?', false, { date: '2026-03-06', time: '14:00' }],
  ['¿Podemos hablar mañana a las 16?', false, { date: '2026-03-06', time: '16:00' }],
  ['来週３月１０日（火）の午後２時に打ち合わせは可能でしょうか。', false, { date: '2026-03-10', time: '14:00' }],
  ['明日の10時半はいかがでしょうか。', false, { date: '2026-03-06', time: '10:30' }],
  ['火曜日14時30分から1時間ほどお願いします。', false, { date: '2026-03-10', time: '14:30' }],
])('%s', (text, isAsked, when) => {
  expect([on._ddMeetingIntent(text), on._ddExtractDateTime(text, '2026-03-05T10:00:00')]).toEqual([isAsked, when]);
});

test('one dialog takes the place of the other; Enter never closes it over what is typed', () => {
  on._ddCloseModal();
  on._ddModal('First', html`one`);
  on._ddModal('A & <b>B</b>', html`<input id="typed" />`);
  expect([...document.querySelectorAll('dialog[open] h2')].map(({ textContent }) => textContent)).toEqual(['A & <b>B</b>']);
  document.querySelector<HTMLFormElement>('#ddModalOverlay form')!.requestSubmit();
  expect(document.getElementById('typed')).not.toBeNull();
  document.getElementById('typed')!.click();
  expect(document.getElementById('typed')).not.toBeNull();
  document.getElementById('ddModalOverlay')!.click();
  expect(document.querySelector('dialog[open]')).toBeNull();
});

test('a meeting stands in the timeline on its own day, whenever it was written down', () => {
  const meeting = { id: 'm', activityType: 'meeting', subject: 'Walk the plant', date: '2026-03-05T10:00:00Z' };
  const shown = on._ddTimelineHtml([{ ...meeting, meetingStart: '2020-01-08T14:00:00Z' }], []);
  expect(String(shown)).toContain('Jan 8, 2020');
});

test('a weekly call that is planned for months ahead leaves the timeline to what happened', () => {
  const inDays = (days: number): string => new Date(Date.now() + days * 86_400_000).toISOString();
  const weeks = Array.from({ length: 26 }, (_, at) => ({
    id: `w${at}`,
    activityType: 'meeting',
    subject: 'Weekly call',
    meetingStart: inDays(7 * at + 2),
  }));
  const note = { id: 'n', entityType: 'company', entityId: 'c1', text: 'They chose us', createdAt: inDays(-1) };
  const shown = String(on._ddTimelineHtml(weeks, [note]));
  expect([shown.includes('They chose us'), shown.includes('Weekly call')]).toEqual([true, false]);
});

test('everyone who was ticked is not everyone who was enrolled', async () => {
  answers['/api/sequences'] = { ok: true, sequences: [{ id: 's', name: 'Ice' }] };
  answers['/api/company-contacts'] = {
    ok: true,
    links: ['p1', 'p2'].map((id) => ({ entityId: id, entityType: 'contact', record: { id, name: id } })),
  };
  answers['/api/sequence/enroll'] = { ok: true, enrolled: 1, blocked: 1, reasons: ['already in a sequence'] };
  await on._ddSelectCompany('c1');
  await on._ddEnrollSeq();
  const status = (): string => document.getElementById('ddEnrollStatus')!.textContent;
  await on._ddEnrollSubmit();
  expect(status()).toBe('Pick a sequence');
  document.querySelector<HTMLSelectElement>('#ddEnrollSeqSel')!.value = 's';
  await on._ddEnrollSubmit();
  expect(status()).toBe('Pick at least one contact');
  for (const box of document.querySelectorAll<HTMLInputElement>('.ddEnrollCb')) box.checked = true;
  await on._ddEnrollSubmit();
  expect(status()).toBe('✓ Enrolled 1 · 1 held back: already in a sequence');
});
