import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { PeopleGroup } from '../../shared/target-list.ts';

const company = (name: string): object => ({ name, domain: `${name}.example`, existingId: '', existingName: '' });
const people = { waits: Promise.withResolvers<void>(), titles: [] as string[][] };
const companies = Promise.withResolvers<object>();
openFrame();
const { answers, asked } = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  '/api/start/target-list': {
    ok: true,
    provider: { ok: true, label: 'Finder' },
    ai: false,
    icp: { targetCustomer: '', industry: 'Dairy', contacts: '', valueProp: '' },
    last: null,
    sequences: [],
    limits: { own: false },
  },
  '/api/start/target-list/companies': () => companies.promise,
  '/api/start/target-list/people': async ({ titles }: { titles: string[] }) => {
    people.titles.push(titles);
    await people.waits.promise;
    const found = { name: `Ida, ${titles[0]}`, title: '', inCrm: false };
    const groups = [{ company: 'polar', domain: 'polar.example', existingId: '', error: '', people: [found] }] as unknown as PeopleGroup[];
    return { ok: true, groups };
  },
});
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const stage = (): string => document.getElementById('zvStartStage')?.innerText ?? '';

test('a search goes on while the user is elsewhere, and finds for what they ask when they are back', async () => {
  await on._zvsWizOpen('target_list');
  on._zvsTl('titles', 'owner');
  void on._zvsTlStep(2);
  expect(stage()).toContain('Searching for companies…');
  const context = on._zvsWizCtx();
  const left = context.ST.cur!;
  context.done({ view: 'home' });
  companies.resolve({ ok: true, companies: [company('polar')], error: '' });
  await vi.waitFor(() => expect(left).toHaveProperty('o.coBusy', false));
  context.done(left);
  expect(stage()).toContain('polar');

  void on._zvsTlStep(3);
  await vi.waitFor(() => expect(people.titles).toHaveLength(1));
  void on._zvsTlStep(1);
  on._zvsTl('titles', 'buyer');
  void on._zvsTlStep(3);
  people.waits.resolve();
  await vi.waitFor(() => expect(stage()).toContain('Ida, buyer'));
  expect(people.titles).toEqual([['owner'], ['buyer']]);
});

test('a new company that a rule has rated by now is not rated again', async () => {
  const rated: string[] = [];
  const found = ['polar', 'harlow'].map(company);
  Object.assign(answers, {
    '/api/start/target-list': { ...Object(answers['/api/start/target-list']), ai: true },
    '/api/start/target-list/companies': { ok: true, companies: found, error: '' },
    '/api/start/target-list/run': { ok: true, parts: [], listId: 'l', companyIds: ['polar', 'harlow'], newCompanyIds: ['polar', 'harlow'] },
    'GET /api/company-analysis': () => ({ ok: true, ...(asked.at(-1)?.query.get('companyId') === 'polar' && { icpGrade: 'B' }) }),
    'POST /api/company-analysis': ({ companyId }: { companyId: string }) => {
      rated.push(companyId);
      return { ok: true, icpGrade: 'B' };
    },
  });
  await on._zvsWizOpen('target_list');
  on._zvsTl('titles', 'owner');
  await on._zvsTlStep(2);
  await on._zvsTlGo();
  expect(stage()).toContain('ICP fit scored for 2 companies');
  expect(rated).toEqual(['harlow']);
});

test('a search for executives that failed can be made again', async () => {
  const account = { id: 'polar', name: 'Polar', domain: 'polar.example', industry: '', contacts: 0, hot: false, deals: 0 };
  const people = [{ entityId: 'liv', record: { firstName: 'Liv', lastName: 'Moe' }, duplicates: [] }];
  const error = 'The AI’s answer could not be read. Try again.';
  Object.assign(answers, {
    '/api/start/find-execs': { ok: true, companies: [account], empty: 1 },
    '/api/company/find-executives': { ok: false, error },
  });
  await on._zvsWizOpen('find_execs', { companyId: 'polar' });
  await on._zvsFxStep(2);
  expect(stage()).toContain(error);
  answers['/api/company/find-executives'] = { ok: true, staged: people, webSearchUsed: true, searchUnavailable: false, skipped: 0 };
  [...document.querySelectorAll<HTMLElement>('#zvStartStage button')].find(({ textContent }) => textContent === 'Search again')?.click();
  await vi.waitFor(() => expect(stage()).toContain('Liv Moe'));
  expect(stage()).not.toContain(error);
});

test('executives of an account that was ticked off again are not added', async () => {
  const accounts = ['polar', 'harlow'].map((id) => ({ id, name: id, domain: '', industry: '', contacts: 0, hot: false, deals: 0 }));
  Object.assign(answers, {
    '/api/start/find-execs': { ok: true, companies: accounts, empty: 2 },
    '/api/company/find-executives': ({ companyId }: { companyId: string }) => {
      const staged = [{ entityId: `of-${companyId}`, record: { firstName: 'Liv' }, duplicates: [] }];
      return { ok: true, staged, webSearchUsed: true, searchUnavailable: false, skipped: 0 };
    },
    '/api/start/find-execs/import': { ok: true, parts: [], added: 1, failed: 0 },
  });
  await on._zvsWizOpen('find_execs', { companyIds: ['polar', 'harlow'] });
  await on._zvsFxStep(2);
  await on._zvsFxStep(1);
  on._zvsFxPick('harlow', false);
  await on._zvsFxStep(3);
  expect(stage()).toContain('1 person added');
  await on._zvsFxGo();
  // Other parts of the page may ask for something at the same time.
  const sent = asked.findLast(({ path }) => path === '/api/start/find-execs/import')?.body;
  expect(sent).toMatchObject({ people: [{ entityId: 'of-polar' }] });
  expect(sent).not.toHaveProperty('people.1');
});

test('a search for executives that ended when the user left goes on with the next account', async () => {
  const first = Promise.withResolvers<object>();
  const none = { ok: true, staged: [], webSearchUsed: true, searchUnavailable: false, skipped: 0 };
  answers['/api/company/find-executives'] = () => first.promise;
  await on._zvsWizOpen('find_execs', { companyIds: ['polar', 'harlow'] });
  void on._zvsFxStep(2);
  const context = on._zvsWizCtx();
  const left = context.ST.cur!;
  context.done({ view: 'home' });
  first.resolve(none);
  await vi.waitFor(() => expect(left).toHaveProperty('o.running', false));
  context.done(left);
  const press = [...document.querySelectorAll<HTMLElement>('#zvStartStage button')].find(({ textContent }) => textContent === 'Search');
  press?.click();
  await vi.waitFor(() => expect(left).toHaveProperty('o.status.harlow', 'done'));
});

test('during a search Back leads to the accounts and Continue to the search, which leaves out whoever was unticked', async () => {
  const first = Promise.withResolvers<object>();
  answers['/api/company/find-executives'] = () => first.promise;
  await on._zvsWizOpen('find_execs', { companyIds: ['polar', 'harlow'] });
  const before = asked.length;
  document.querySelector<HTMLElement>('.wiz-nav .btn.primary')!.click();
  on._zvsBack();
  on._zvsFxPick('harlow', false);
  await on._zvsFxStep(2);
  expect(stage()).toContain('Searching…');
  first.resolve({ ok: true, staged: [], webSearchUsed: true, searchUnavailable: false, skipped: 0 });
  await vi.waitFor(() => expect(stage()).toContain('Nobody new was found.'));
  const searched = asked.slice(before).filter(({ path }) => path === '/api/company/find-executives');
  expect(searched).toMatchObject([{ body: { companyId: 'polar' } }]);
});

test('an account that is typed is found among all, and Enter goes no step further', async () => {
  const account = (id: string): object => ({ id, name: id, domain: '', industry: '', contacts: 0, hot: false, deals: 0 });
  answers['/api/start/find-execs'] = () => ({
    ok: true,
    companies: asked.at(-1)?.query.has('q') ? [account('northfrost')] : [account('polar')],
    empty: 1,
  });
  await on._zvsWizOpen('find_execs', { companyId: 'polar' });
  const filter = document.querySelector<HTMLInputElement>('#zvsFxQ')!;
  filter.value = 'northf';
  filter.dispatchEvent(new InputEvent('input', { bubbles: true }));
  await vi.waitFor(() => expect(stage()).toContain('northfrost'));
  document.querySelector('#zvsFxQ')?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  await new Promise((done) => setTimeout(done, 20));
  expect(stage()).toContain('Which accounts\n');
});
