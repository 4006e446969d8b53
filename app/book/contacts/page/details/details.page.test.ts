import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const linkedIn = 'https://www.linkedin.com/in/ada';
const emailCandidates = [
  { address: 'ada@x.example', deliverable: 'bounced' },
  { address: 'a.berg@x.example' },
  { address: 'aberg@x.example' },
];
let record: Record<string, unknown> = {};
const served = serve({
  'GET /api/config': {},
  'GET /api/entity-layout': { ok: true, layout: [{ type: 'contact_details', enabled: true, x: 1, y: 1, w: 4, h: 6 }] },
  '/api/entity-types': { ok: true, types: {} },
  '/api/entity/contact/p1': () => ({ ok: true, record }),
});
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const card = (): HTMLElement => document.querySelector<HTMLElement>('.card[data-edkey=contact_details]')!;
const reach = (): string[] => [...card().querySelectorAll('.reach > *')].map(({ textContent }) => textContent);
const sent = (path: string): unknown => served.asked.findLast((one) => one.path === path && one.body)?.body;
const toasts = (): string[] => [...document.querySelectorAll('.toast:not(.out)')].map((one) => one.textContent.trim().replace(/\s+/g, ' '));

async function open(given: object): Promise<void> {
  record = { id: 'p1', ...given };
  served.asked.length = 0;
  document.querySelector('#toasts')?.replaceChildren();
  await on._openEntityPage('contact', 'p1', { ...record });
}

beforeEach(() =>
  open({
    firstName: 'Ada',
    lastName: 'Berg',
    email: 'ada@x.example',
    emailCandidates,
    mobile: '5035550148',
    url: 'marsvik.example/team',
    linkedin_url: linkedIn,
  }),
);

test('every way to reach a person is a press away', async () => {
  expect(reach()).toEqual(['ada@x.example+2', '(503) 555-0148', 'Texts: not asked', 'www.marsvik.example ↗', 'in ↗']);
  expect([card().querySelector('.bounced') !== null, card().querySelector<HTMLElement>('.reach .chip')?.title]).toEqual([
    true,
    '3 addresses on file — manage',
  ]);
  await open({ emailCandidates: emailCandidates.slice(1, 2) });
  expect(reach()).toEqual(['a.berg@x.example']);
  on._hiddenCardFields = { contact: ['email'] };
  await open({ emailCandidates });
  expect(reach()).toEqual([]);
  on._hiddenCardFields = {};
});

test('the form sends what was changed beside the address that was typed', async () => {
  on._edEditFields();
  await vi.waitFor(() => expect(on._ctEdit).toBe(true));
  const input = (name: string): HTMLInputElement => card().querySelector<HTMLInputElement>(`[name=${name}]`)!;
  await vi.waitFor(() => expect(input('linkedinProfile').value).toBe(linkedIn));
  input('linkedinProfile').value = '';
  input('email').value = '';
  input('phone').value = '(503) 555-0100';
  served.answers['/api/update-contact'] = { ok: true };
  served.answers['/api/contact-by-id'] = { ok: true, contact: { id: 'p1', firstName: 'Ada', phone: '5035550100' } };
  await on._ctDetailsSave();
  expect(sent('/api/update-contact')).toEqual({
    contactId: 'p1',
    email: 'ada@x.example',
    updates: { email: '', phone: '5035550100', linkedinProfile: '' },
  });
  expect([on._ctEdit, reach()]).toEqual([false, ['(503) 555-0100', 'Texts: not asked', 'in? ↗']]);
});

test('what is hidden is offered also where the record no longer holds it', () => {
  on._hiddenCardFields = { contact: ['shoeSize', 'ct_tone'] };
  const keys = on._ctFieldsCandidates({ region: 'North' }).map(({ key }) => key);
  expect([keys.slice(-2), keys.filter((key) => key === 'ct_tone').length]).toEqual([['shoeSize', 'region'], 1]);
  on._hiddenCardFields = {};
});

test('what one contact hides is pressed on its card, and the choice outlasts a refused save', async () => {
  const path = '/api/entity/field-value';
  const field = (name: string): HTMLElement => card().querySelector<HTMLElement>(`[role=checkbox][data-hide-key=${name}]`)!;
  await on.toggleHideFields('contact');
  field('url').click();
  field('email').dispatchEvent(new KeyboardEvent('keydown', { key: ' ' }));
  field('email').click();
  expect([field('url').title, field('email').title]).toEqual(['Hidden — click to show', 'Click to hide']);
  await on.saveHiddenFields();
  expect([card().querySelector('header')?.textContent, field('url').ariaChecked]).toEqual([expect.stringContaining('not here'), 'false']);

  served.answers[path] = (edit: { value: string[] }) => ((record = { ...record, hiddenFields: edit.value }), { ok: true });
  await on.saveHiddenFields();
  expect(sent(path)).toEqual({ entityType: 'contact', entityId: 'p1', key: 'hiddenFields', value: ['url'] });
  await vi.waitFor(() => expect(reach()).toEqual(['ada@x.example+2', '(503) 555-0148', 'Texts: not asked', 'in ↗']));
});

test.each([
  [0, 'Moved to Harlow'],
  [1, 'Moved to Harlow · 1 note moved'],
  [3, 'Moved to Harlow · 3 notes moved'],
])('a person is moved with %i notes', async (notesMoved, said) => {
  served.answers['/api/contact-move'] = { ok: true, company: { id: 'c2', name: 'Harlow' }, notesMoved };
  await on._ctMoveDo('p1', 'c2');
  expect([sent('/api/contact-move'), toasts()]).toEqual([{ contactId: 'p1', toCompanyId: 'c2' }, [said]]);
});

test('a company made of the address gets its website, one named by hand doesn’t', async () => {
  served.answers['/api/contact-move'] = { ok: false, error: 'Locked.' };
  served.answers['/api/entity/company'] = { ok: true, id: 'c9' };
  on._ctMoveOpen('p1');
  await on._ctMoveCreateFromDomain('p1');
  expect(sent('/api/entity/company')).toEqual({
    record: { name: 'X', companyName: 'X', companyUrl: 'https://x.example', url: 'https://x.example', _namedBySite: true },
  });
  await on._ctMoveCreateFromDomain('p1', 'Harlow');
  expect(sent('/api/entity/company')).toEqual({ record: { name: 'Harlow', companyName: 'Harlow' } });
  expect([document.querySelector('#ctMove') !== null, toasts()]).toEqual([
    true,
    ['Created X Website set to x.example', 'Created Harlow', 'Locked.'],
  ]);
  document.querySelector<HTMLDialogElement>('#ctMove')?.close();
});

test('a field of one’s own can’t take the name of one that is there, or that the app keeps, such as the company of a person', async () => {
  const add = async (name: string): Promise<void> => {
    const [line] = await vi.waitUntil(() => {
      const lines = document.querySelectorAll<HTMLInputElement>('dialog[open] input');
      return lines.length ? lines : undefined;
    });
    line!.value = name;
    [...document.querySelectorAll<HTMLElement>('dialog[open] button')].find(({ textContent }) => textContent === 'Add')!.click();
  };
  void on.addCustomField();
  await add('companyId');
  await vi.waitFor(() => expect(toasts().join()).toContain('zovira keeps “companyId” itself'));
  await add('Job Title');
  await vi.waitFor(() => expect(toasts().join()).toContain('That field is already here'));
  expect(sent('/api/update-contact')).toBeUndefined();
  await add('Shoe size');
  await vi.waitFor(() => expect(sent('/api/update-contact')).toMatchObject({ updates: { 'Shoe size': '' } }));
});
