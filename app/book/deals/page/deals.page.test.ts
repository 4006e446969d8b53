import { beforeEach, expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';
import { html } from '#core/page/html.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { inOrder } from './card/deal-row.ts';

const redraw = vi.fn(async () => {});
const served = serve({});
expose({
  _entityDetailRefresh: redraw,
  _entityOpenLinked: () => {},
  _isMirror: () => false,
  _edtDef: () => undefined,
  _zvContactPicture: () => '',
});
await import('./second-half.ts');

const page = { type: 'company', id: 'c1', record: { id: 'c1' } };
const section = SECTION_REGISTRY['opportunities']!;
const link = (record: { id: string }): object => ({ entityType: 'opportunity', entityId: record.id, record });
async function draw(given: object): Promise<HTMLElement> {
  const context = { mode: 'entity', ...page, ...given } as unknown as CardContext;
  Object.assign(context, context.mode === 'room' ? {} : await section.loadEntity?.(context));
  document.body.innerHTML = String(section.renderEntity?.(context));
  return document.body;
}
const toasts = (): string => document.getElementById('toasts')?.textContent?.replace(/\s+/g, ' ').trim() ?? '';

beforeEach(() => {
  openFrame();
  Object.assign(window, { _entityDetailState: page });
  served.asked.length = 0;
});

test('the next deal to close stands first, closed ones last, the latest first', () => {
  const deals = [
    { id: 'old', stage: 'Closed Won', closeDate: '2026-03-14' },
    { id: 'whenever', stage: 'Proposal' },
    { id: 'later', closeDate: '2027-02-26' },
    { id: 'lost', stage: 'Closed Lost', closeDate: '2026-08-07' },
    { id: 'early', stage: 'Closed Won', closeDate: '2026-12-31', stageEnteredAt: '2026-07-02T12:00:00Z' },
    { id: 'next', stage: 'Qualified', closeDate: '2027-01-07' },
  ];
  expect(inOrder(deals).map(({ id }) => id)).toEqual(['next', 'later', 'whenever', 'lost', 'early', 'old']);
});

test('an account’s deals show also when their ratings can’t be read; other records list those linked to them', async () => {
  Object.assign(served.answers, {
    '/api/entity-opportunities/c1': { ok: true, links: [link({ id: 'o1', name: 'Loggers', amount: '48600', stage: 'Proposal' } as never)] },
    '/api/entity-links/b1': { ok: true, links: [link({ id: 'o2' }), { entityType: 'contact', record: { id: 'p1' } }] },
  });
  expect((await draw({})).querySelector('.li')?.textContent).toMatch(/Loggers\s*\$48,600\s*Proposal/);
  expect((await draw({ type: 'boat', id: 'b1' })).querySelectorAll('.li')).toHaveLength(1);
  expect(served.asked.filter(({ path }) => path.endsWith('ratings'))).toHaveLength(1);
  served.answers['/api/entity-links/b1'] = { ok: true, links: [] };
  expect((await draw({ type: 'boat', id: 'b1' })).textContent).toContain('No opportunities linked yet.');
});

test('Enter saves a deal that is edited on its account, and Escape leaves it', async () => {
  Object.assign(window, { _zvCardRefresh: () => draw({}) });
  Object.assign(served.answers, {
    '/api/entity-opportunities/c1': { ok: true, links: [link({ id: 'o1', name: 'Loggers', amount: '48600', stage: 'Proposal' } as never)] },
    'POST /api/opportunities': { ok: true, opp: { id: 'o1' } },
  });
  const form = (): Element | null => document.querySelector('.form[data-opp-id]');
  const type = (key: string, amount?: string): void => {
    const line = document.querySelector<HTMLInputElement>('[name=amount]')!;
    if (amount) line.value = amount;
    line.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  };
  await on._oppEditInline('o1');
  type('Escape');
  await expect.poll(form).toBeNull();
  await on._oppEditInline('o1');
  type('Enter', '52000');
  await expect.poll(form).toBeNull();
  expect(served.asked.findLast(({ path }) => path === '/api/opportunities')?.body).toMatchObject({ updates: { amount: '52000' } });
});

test('in a shared view the deals are those shared, without the money strip', async () => {
  const room = { room: { id: 'r1' }, shared: [] as object[], mode: 'room' };
  expect((await draw(room)).textContent).toContain('No opportunities shared yet.');
  // An amount that may be eighteen or eighteen thousand stands as it was written.
  room.shared.push({ entityType: 'opportunity', label: 'Label', payload: { name: 'Loggers', value: '18.500 €' } }, { entityType: 'note' });
  const body = await draw(room);
  expect([body.querySelectorAll('.li').length, body.querySelector('#edArrSum')]).toEqual([1, null]);
  expect(body.textContent).toMatch(/Loggers\s*18\.500 €/);
});

test('a summary that was pulled fills the form, and overrides neither the chosen risk nor what it has nothing for', async () => {
  Object.assign(served.answers, {
    '/api/opportunity-rating': { ok: true, grade: 'B', score: 70, factors: [], riskPenalty: 0, note: '' },
    '/api/entity/opportunity/o1': { ok: true, record: { id: 'o1', dealSummary: { riskLevel: 'High', risks: 'Typed', objections: 'Old' } } },
    '/api/opp-extract-summary': {
      ok: true,
      extracted: { riskLevel: 'Low', risks: '', objections: 'New', nextSteps: 'A demo', budget: 'Likely', why: { budget: 'They said so' } },
      counts: { notes: 2 },
    },
    'POST /api/opportunity-summary': { ok: false, error: 'broken' },
  });
  await on._oppDealModal('o1');
  const [pull, save] = [...document.querySelectorAll<HTMLButtonElement>('#oppDealOverlay footer button')].filter(({ textContent }) =>
    /Pull|Save/.test(textContent ?? ''),
  );
  const pulling = on._oppDealPull(pull!);
  const { q } = await on._dsfScope();
  // Typed while the AI still read.
  (q('nextSteps') as HTMLTextAreaElement).value = 'Call Ann';
  await pulling;
  const value = (key: string): string | undefined => q(key)?.value;
  expect(['riskLevel', 'risks', 'objections', 'budget', 'nextSteps'].map(value)).toEqual(['High', 'Typed', 'New', 'Likely', 'Call Ann']);
  expect(toasts()).toContain('2 notes · 0 activities · 0 docs');
  await on._oppDealSave(save!);
  expect([save?.disabled, save?.textContent, value('objections')]).toEqual([false, 'Save & rescore', 'New']);
  // What stands as it was read may have been changed elsewhere since.
  const sent = served.asked.findLast(({ path }) => path === '/api/opportunity-summary')?.body;
  expect(sent).toEqual({ oppId: 'o1', summary: { objections: 'New', budget: 'Likely', nextSteps: 'Call Ann' } });
  on._oppDealClose();
});

test('a planned visit stands with the day on which it is to be, not the one on which it was written down', () => {
  const visit = { id: 'a1', activityType: 'onsite', subject: 'Quarter visit', date: '2026-12-31T17:18:00', dueDate: '2027-01-07' };
  const ofDeal = (more: object): string =>
    String(
      SECTION_REGISTRY['opp_activity']?.renderEntity?.({ ...page, dealActivities: [{ ...visit, ...more }] } as unknown as CardContext),
    );
  expect(ofDeal({ status: 'open', meetingStart: '2027-01-07T09:00:00' })).toContain('Jan 7, 9:00');
  expect(ofDeal({ status: 'open' })).toContain('Jan 7');
  expect(ofDeal({ status: 'done', completedAt: '2027-01-05T11:00:00' })).toContain('Jan 5, 11:00');
});

test('who deletes a deal reads which one', async () => {
  void on.deleteOpportunity('o1', 'Loggers');
  await expect.poll(() => document.querySelector('#confirmModal')?.textContent).toContain('Loggers');
  Object.assign(window, { _entityDetailState: { type: 'opportunity', id: 'o2', record: { id: 'o2', name: 'Sensors' } } });
  void on.deleteOppDetail();
  await expect.poll(() => document.querySelector('#confirmModal')?.textContent).toContain('Sensors');
  document.querySelector<HTMLDialogElement>('#confirmModal')!.close();
});

test('the contract of a won deal can be ended on its own page, once', () => {
  const actionsOf = (record: object): string[] => {
    Object.assign(window, { _entityDetailState: { type: 'opportunity', id: 'o1', record: { id: 'o1', name: 'Pilot', ...record } } });
    on._oppDetailsMenu(document.body);
    const shown = [...document.querySelectorAll('[role=menu]')].at(-1)!;
    return [...shown.querySelectorAll('[role=menuitem]')].map(({ textContent }) => textContent.trim());
  };
  expect(actionsOf({ stage: 'Closed Won' })).toEqual(['End the contract', 'Delete this opportunity']);
  expect(actionsOf({ stage: 'Closed Won', contractEndDate: '2026-12-29' })).toEqual(['Delete this opportunity']);
});

test('an ended contract tells of the renewal that was closed with it', async () => {
  served.answers['POST /api/opportunities'] = { ok: true, renewalClosed: true };
  const ending = on._oppEndContract('o1', 'Pilot');
  (await vi.waitFor(() => document.querySelector<HTMLElement>('#confirmOkBtn')!)).click();
  await ending;
  expect(toasts()).toContain('Pilot — ARR removed from the rollup. Pending renewal closed.');
});

test('a product that a won deal names, and the book does not have, is owned by a press of Save', async () => {
  Object.assign(served.answers, {
    '/api/entity/product': { ok: true, records: [] },
    'POST /api/products': { ok: true, product: { id: 'p1', name: 'Alarm' } },
    'POST /api/ownership': { ok: true },
  });
  await on._productLinkModal({ companyId: '', opp: { id: 'o2', partnerId: 'p1' } });
  expect(document.body.textContent).not.toContain('on no account');
  await on._productLinkModal({ companyId: 'c1', companyName: 'Marsvik', opp: { id: 'o1', product: 'Alarm' } });
  await on._productLinkSave();
  expect(served.asked.at(-1)).toMatchObject({ path: '/api/ownership', body: { add: [{ productId: 'p1', name: 'Alarm' }] } });
  // In a long catalog, what is ticked must be in sight.
  served.answers['/api/entity/product'] = { ok: true, records: ['Probe', 'Alarm', 'Visit'].map((name) => ({ id: name, name })) };
  await on._productLinkModal({ companyId: 'c1', opp: { id: 'o1', product: 'Visit' } });
  const boxes = [...document.querySelectorAll<HTMLInputElement>('[open] #prodLinkList input')].map(({ value, checked }) => [
    value,
    checked,
  ]);
  expect(boxes).toEqual([
    ['Visit', true],
    ['Probe', false],
    ['Alarm', false],
  ]);
});

test('who has left is offered for a new deal as such, and two of one name can be told apart', async () => {
  const person = (id: string, name: string, more: object = {}): object => ({
    entityId: id,
    entityType: 'contact',
    name,
    record: { id, ...more },
  });
  const boss = person('p3', 'Sara Moe', { jobTitle: 'Owner' });
  Object.assign(served.answers, {
    '/api/company-contacts': {
      ok: true,
      links: [person('p1', 'Sara Moe', { email: 's@moe.example' }), person('p2', 'Ingrid Moe', { status: 'inactive' }), boss],
    },
    'GET /api/entity/product': { records: [] },
    'POST /api/opportunities': { ok: true, id: 'o9', opp: { id: 'o9', name: 'Renewal' } },
  });
  await on._entityAddOpp('company', 'c1');
  const choose = document.querySelector<HTMLSelectElement>('[name=contactId]')!;
  expect([...choose.options].map(({ text }) => text)).toEqual([
    'Nobody yet',
    'Sara Moe · s@moe.example',
    'Ingrid Moe · No longer there',
    'Sara Moe · Owner',
  ]);
  choose.value = 'p2';
  document.querySelector<HTMLInputElement>('#newOppName')!.value = 'Renewal';
  const submit = document.querySelector<HTMLButtonElement>('dialog [type=submit]')!;
  // A double click.
  submit.click();
  submit.click();
  const sent = (): unknown => served.asked.find(({ path }) => path === '/api/opportunities')?.body;
  await expect.poll(sent).toMatchObject({ opp: { contactId: 'p2' } });
  await expect.poll(() => document.querySelector('dialog [type=submit]')).toBeNull();
  expect(toasts().match(/Renewal was added/g)).toHaveLength(1);
});

test('a deal that a partner brings names who buys, or nobody yet', async () => {
  Object.assign(served.answers, {
    'GET /api/entity/product': { records: [] },
    'POST /api/opportunities': { ok: true, id: 'o9', opp: { id: 'o9' } },
  });
  const fir = { id: 'c7', name: 'Fir Foods' };
  expose({
    _newEntityPicker: (_: string, id: string) => html`<input id="${id}" />`,
    _newEntitySuggest: () => {},
    _newEntityAccounts: async (words: string) => ({ matches: [fir], exact: words === fir.name ? fir : undefined }),
  });
  Object.assign(window, { _entityDetailState: { type: 'partner', id: 'p1', record: { id: 'p1', name: 'Corvane' } } });
  const add = async (company: string): Promise<void> => {
    await on._entityAddOpp('partner', 'p1');
    document.querySelector<HTMLInputElement>('#newOppName')!.value = 'Docks';
    document.querySelector<HTMLInputElement>('#newOppModalCompany')!.value = company;
    document.querySelector<HTMLButtonElement>('dialog [type=submit]')!.click();
  };
  const sent = (): unknown => served.asked.findLast(({ path }) => path === '/api/opportunities')?.body;
  await add('Fir Foods');
  await expect.poll(sent).toMatchObject({ opp: { partnerId: 'p1', companyId: 'c7', company: 'Fir Foods' } });
  await expect.poll(() => document.querySelector('dialog')).toBeNull();
  await add('');
  await expect.poll(sent).not.toHaveProperty('opp.companyId');
  await expect.poll(() => document.querySelector('dialog')).toBeNull();
  await add('Nobody');
  await expect.poll(() => document.querySelector('#oppWhy')?.textContent).toContain('Pick the company');
  document.querySelector('dialog')?.remove();
});

test('a deal that was begun by mistake can go again as its form is cancelled; one that has a name stays', async () => {
  const deal = { id: 'o9', name: 'New Opportunity' };
  Object.assign(served.answers, { '/api/opportunities': { ok: true, id: 'o9', opp: deal } });
  const back = vi.fn();
  expose({
    _openEntityPage: async () => void Object.assign(window, { _entityDetailState: { type: 'opportunity', id: 'o9', record: deal } }),
    toggleOppDetailEdit: async () => {},
    _pruneRecentlyViewed: () => {},
    _edGoBack: back,
  });
  await on.createOppFromList();
  deal.name = 'Loggers';
  on._oppFormLeft();
  expect(toasts()).not.toContain('stays among');

  deal.name = 'New Opportunity';
  await on.createOppFromList();
  on._oppFormLeft();
  [...document.querySelectorAll<HTMLElement>('#toasts button')].find((one) => one.textContent === 'Delete it')!.click();
  await vi.waitFor(() => expect(back).toHaveBeenCalled());
  expect(served.asked.at(-1)?.body).toMatchObject({ action: 'delete', oppId: 'o9' });
});

test('a deal can be linked to the products of the catalog, beside the records of own types', async () => {
  Object.assign(window, { _entityDetailState: { type: 'opportunity', id: 'o1', record: { id: 'o1' } } });
  served.answers['GET /api/entity/product'] = {
    records: [{ id: 'p1', name: 'Gateway' }, { id: 'p2' }, { id: 'p3', name: 'Old', deleted: true }],
  };
  const offered = vi.fn();
  expose({
    _etGatherEntityRecordOptions: async () => [{ type: 'job', id: 'j1', label: 'Roof', group: 'Jobs' }],
    _etShowPickerModal: offered,
  });
  await on._oppLinkToRecord();
  expect(offered.mock.lastCall?.[2].map(({ label }: { label: string }) => label)).toEqual(['Gateway', 'Roof']);
});

test('quota and commission are read as people write them', async () => {
  const { openQuota } = await import('./quota-card.ts');
  const _cfgSave = vi.fn(() => Promise.resolve(true));
  Object.assign(window, { _cfgSave, _cfgShown: () => {}, _cfgRead: () => Promise.resolve({ commissionRate: 7.5 }) });
  await openQuota(document.body.appendChild(document.createElement('div')));
  const type = (id: string, value: string): unknown => Object.assign(document.getElementById(id)!, { value });
  type('cfgQuotaAmount', '62.500');
  type('cfgCommAccel', '12,5 %');
  await on._saveQuota();
  const saved = { quotaAmount: 62_500, commissionRate: 7.5, commissionAccel: 12.5 };
  expect(_cfgSave).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(saved), expect.anything(), expect.anything());
  type('cfgCommRate', 'a lot');
  await on._saveQuota();
  expect([_cfgSave.mock.calls.length, document.getElementById('cfgQuotaStatus')?.textContent]).toEqual([
    1,
    expect.stringContaining('“a lot”'),
  ]);
});

test('two people who are added at once are both on the deal, beside whom a colleague added meanwhile', async () => {
  let people: { contactId: string; name?: string }[] = [{ contactId: 'p1', name: 'Ada Berg' }];
  served.answers['/api/deal-people'] = (sent?: { people?: typeof people }) => {
    people = sent?.people ?? people;
    return { ok: true, people, set: true, deal: {} };
  };
  const card = SECTION_REGISTRY['deal_people']!;
  const context = { mode: 'entity', type: 'opportunity', id: 'd1', record: { id: 'd1' } } as unknown as CardContext;
  card.renderEntity?.(Object.assign(context, await card.loadEntity?.(context)));
  people = [...people, { contactId: 'colleague' }];
  await Promise.all([on._zvDealPeopleAdd('p2'), on._zvDealPeopleAdd('p3')]);
  expect(people.map(({ contactId }) => contactId)).toEqual(['p1', 'colleague', 'p2', 'p3']);
});
