import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const record = {
  id: 'c1',
  companyName: 'Marsvik',
  companyState: 'Bavaria',
  companyRevenue: 100_000_000,
  companyUrl: 'marsvik.example',
  companyPhone: '5035550148',
  region: 'North',
  revenue: 1,
  fleet: '',
  crew: null,
};
const config = { hiddenCardFields: { contact: ['phone'], company: ['companyZip'] } };
const served = serve({
  'GET /api/config': config,
  'GET /api/entity-layout': { ok: true, layout: [{ type: 'company_details', enabled: true, x: 1, y: 1, w: 4, h: 6 }] },
  '/api/entity-types': { ok: true, types: {} },
  '/api/entity/company/c1': { ok: true, record },
  '/api/company-family': { ok: true, divisions: [{ id: 'c2', name: 'Harlow' }] },
});
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const card = (): HTMLElement => document.querySelector<HTMLElement>('.card[data-edkey=company_details]')!;
const input = (name: string): HTMLInputElement => card().querySelector<HTMLInputElement>(`[name="${name}"]`)!;
const press = (name: string): void =>
  [...card().querySelectorAll<HTMLElement>('header button')].find(({ textContent }) => textContent === name)!.click();
const sent = (path: string): unknown => served.asked.findLast((one) => one.path === path && one.body)?.body;
const status = (): string | undefined => card().querySelector('header [role=status]')?.textContent ?? undefined;

beforeEach(async () => {
  served.asked.length = 0;
  on._hiddenCardFields = structuredClone(config.hiddenCardFields);
  await on._openEntityPage('company', 'c1', structuredClone(record));
});

test('whoever is on the account’s team is made its owner, or taken off it, at their name', async () => {
  const accountTeam = [
    { name: 'Ann Lee', isOwner: true },
    { name: 'Ben Roth', email: 'Ben@quill.example' },
  ];
  served.answers['/api/entity/company/c1'] = { ok: true, record: { ...record, accountTeam } };
  await on._openEntityPage('company', 'c1');
  await vi.waitFor(() => expect(card().textContent).toContain('Ben Roth'));
  served.answers['/api/account-team'] = { ok: true, accountTeam };
  const choose = async (name: string, choice: string): Promise<unknown> => {
    card().querySelector<HTMLElement>(`[data-team-name="${name}"]`)!.click();
    const items = [...document.querySelectorAll<HTMLElement>('.menu:popover-open button')];
    items.find(({ textContent }) => textContent.trim() === choice)!.click();
    await vi.waitFor(() => expect(sent('/api/account-team')).toBeDefined());
    return sent('/api/account-team');
  };
  const of = { entityType: 'company', entityId: 'c1' };
  expect(await choose('Ben Roth', 'Make the owner')).toEqual({ ...of, op: 'owner', memberId: 'ben@quill.example' });
  served.asked.length = 0;
  expect(await choose('Ann Lee', 'Remove from the team')).toEqual({ ...of, op: 'remove', memberId: 'Ann Lee' });
  served.answers['/api/entity/company/c1'] = { ok: true, record };
});

test('the form sends what was changed, in the form in which it is stored', async () => {
  on._edEditFields();
  await vi.waitFor(() =>
    expect([on._coEdit, input('companyRevenue').value, input('companyPhone').value, input('companyState').value]).toEqual([
      true,
      '$100,000,000',
      '(503) 555-0148',
      'Bavaria',
    ]),
  );
  input('companyRevenue').value = 'Over $1.5 B a year';
  input('companyUrl').value = ' ';
  input('region').value = 'South ';
  served.answers['/api/company-core'] = { ok: false, error: 'Locked by a colleague.' };
  press('Save');
  await vi.waitFor(() => expect([status(), input('region').value]).toEqual(['Locked by a colleague.', 'South ']));
  expect(sent('/api/company-core')).toEqual({
    id: 'c1',
    fields: { companyRevenue: 1_500_000_000, companyUrl: '' },
    extraFields: { region: 'South' },
  });
  served.answers['/api/company-core'] = { ok: true, record: { ...record, companyRevenue: 7 } };
  press('Save');
  await vi.waitFor(() => expect([on._coEdit, card().textContent]).toEqual([false, expect.stringContaining('$7')]));
});

test('fields are hidden on every company, and the lists of other types stay', async () => {
  const keys = on._coFieldsCandidates(record).map(({ key }) => key);
  expect(keys.slice(-3)).toEqual(['region', 'fleet', 'account_team']);
  for (const form of ['fields', 'choice'] as const) {
    on._cardEditExpand(['company_details'], form);
    await on._entityDetailRefresh();
  }
  expect([input('companyZip').checked, input('region').checked]).toEqual([false, true]);
  input('region').checked = false;
  served.answers['GET /api/config'] = { ok: false, error: 'The disk is full.' };
  press('Save');
  await vi.waitFor(() => expect(status()).toBe('Save failed'));
  expect(sent('/api/config')).toBeUndefined();
  served.answers['GET /api/config'] = config;
  served.answers['POST /api/config'] = { ok: true };
  press('Save');
  await vi.waitFor(() => expect(on._coFieldsManage).toBe(false));
  expect(sent('/api/config')).toEqual({ hiddenCardFields: { contact: ['phone'], company: ['companyZip', 'region'] } });
  expect(card().textContent).not.toContain('North');
});

test('the description is written by AI only for a company with a name', async () => {
  on._edEditFields();
  await vi.waitFor(() => expect(on._coEdit).toBe(true));
  await vi.waitFor(() => expect(input('companyDescription')).toBeTruthy());
  const button = card().querySelector<HTMLButtonElement>('.ai')!;
  input('companyName').value = '';
  await on._coAiDescribe();
  expect([button.textContent, sent('/api/company-brief')]).toEqual(['Enter a company name first', undefined]);
  await vi.waitFor(() => expect(button.textContent).toBe('Populate via AI'));
  input('companyName').value = 'Marsvik';
  served.answers['/api/company-brief'] = { ok: true, text: 'Freezes fish.' };
  await on._coAiDescribe();
  expect([input('companyDescription').value, document.activeElement]).toEqual(['Freezes fish.', input('companyDescription')]);
});

test('a company is looked for once the typing pauses, and never among itself', async () => {
  on._coOrgPick('parent', 'c1', 'Marsvik');
  const box = document.querySelector<HTMLInputElement>('#coOrgPickText')!;
  const list = document.querySelector('#coOrgPickList')!;
  served.answers['/api/entity-search'] = {
    ok: true,
    results: [
      { id: 'c1', name: 'Marsvik' },
      { id: 'c3', name: 'Harlow', sub: 'Astoria' },
    ],
  };
  const type = (text: string): void => {
    box.value = text;
    box.dispatchEvent(new InputEvent('input', { bubbles: true }));
  };
  type('h');
  expect(list.textContent).toBe('Type at least 2 characters to search…');
  for (const text of ['ha', 'har']) type(text);
  await vi.waitFor(() => expect(list.querySelectorAll('.li')).toHaveLength(1));
  expect(served.asked.filter(({ path }) => path === '/api/entity-search').map(({ query }) => query.get('q'))).toEqual(['har']);
  served.answers['/api/company-link'] = { ok: false, error: 'A company can’t stand above itself.' };
  list.querySelector<HTMLElement>('.li button')!.click();
  await vi.waitFor(() => expect(document.querySelector('.toast-title')?.textContent).toBe('A company can’t stand above itself.'));
  expect([sent('/api/company-link'), box.isConnected]).toEqual([{ action: 'setParent', companyId: 'c1', otherId: 'c3' }, true]);
  box.closest('dialog')?.close();
});
