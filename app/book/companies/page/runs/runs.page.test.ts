import { beforeEach, expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { AnyRecord } from '#core/shared/records.ts';

openFrame();
const rows: AnyRecord[] = [
  { id: 'a', companyId: 'a', companyName: 'Marsvik', companyUrl: 'sea.example', companyIndustry: 'Seafood' },
  { id: 'b', companyId: 'b', name: 'Corvane', url: ' ' },
  { id: 'c', companyId: 'c', companyName: 'Halden', url: 'halden.example' },
];
const hidden: AnyRecord = { id: 'd', companyId: 'd', companyName: 'Orlick', companyUrl: 'orlick.example' };
let ticked: string[] = [];
const left: object[] = [];
const cleared = vi.fn<(type: string, done: readonly string[]) => void>();
const { answers, asked } = serve({});
expose({
  _getSelectionForType: () => ({ ids: ticked, items: [...rows, hidden].filter(({ id }) => ticked.includes(id)) }),
  _entityRows: { company: rows },
  _etClearSelection: cleared,
  _etWhichFailed: (failures: object[]) => (left.push(...failures), {}),
  filterCompanyList() {},
  loadCompanyList() {},
});
await import('./index.ts');

const sent = (path: string): unknown[] => asked.filter((one) => one.path === path).map(({ body }) => body);
const toast = (): string | undefined => document.querySelector('#toasts > :last-child')?.textContent.replace(/\s+/g, ' ').trim();
const confirmed = vi.spyOn(on, 'showConfirm').mockResolvedValue(true);

beforeEach(() => {
  asked.length = 0;
  ticked = [];
  cleared.mockClear();
  confirmed.mockClear();
});

test('a saved prompt runs over every company after asking, over ticked ones at once; one that fails stops no other', async () => {
  const prompt = { name: 'Fit', prompt: '{{company}} ({{industry}}) {{notes}}: {{contact}}? {{other}}', webSearch: true };
  answers['/api/ai/run-prompt'] = ({ entityId }: { entityId: string }) =>
    entityId === 'b' ? { ok: false, error: 'Too long' } : { ok: true };
  await on._etAiPromptSelected('contact', prompt);
  expect(asked).toEqual([]);
  await on._etAiPromptSelected('company', prompt);
  expect([toast(), confirmed.mock.calls.length]).toEqual(['Fit: 2 accounts done, 1 failed — saved as notes Too long', 1]);
  const userPrompt = 'Marsvik (Seafood) : the primary external contact at the company? {{other}}';
  expect(sent('/api/ai/run-prompt')[0]).toEqual({
    entityType: 'company',
    entityId: 'a',
    promptName: 'Fit',
    noteLabel: 'Fit',
    userPrompt,
    webSearch: true,
    saveAsNote: true,
  });
  expect(left).toEqual([{ name: 'Corvane', error: 'Too long' }]);
  ticked = ['c'];
  await on._etAiPromptSelected('company', prompt);
  expect([toast(), confirmed.mock.calls.length, cleared.mock.calls.length]).toEqual(['Fit: 1 account done — saved as notes', 1, 2]);
  // What the user ticked while it ran stays.
  expect(cleared).toHaveBeenLastCalledWith('company', ['c']);
  // It was ticked before the list was filtered.
  ticked = ['d'];
  await on._etAiPromptSelected('company', prompt);
  expect(sent('/api/ai/run-prompt').at(-1)).toMatchObject({ userPrompt: expect.stringMatching(/^Orlick /) });
});

test('Apollo is asked no more once it refuses the key', async () => {
  answers['/api/apollo/company-enrich'] = ({ companyId }: { companyId: string }) =>
    companyId === 'a' ? { ok: true, matched: true, filled: { companyCity: 'Astoria' } } : { ok: false, error: 'Apollo answered 401' };
  await on._etApolloSelected('company');
  expect([sent('/api/apollo/company-enrich').length, toast()]).toEqual([
    2,
    'Apollo Matched 1 of 3 · 1 field filled · Apollo answered 401. Each changed record has an “Enriched from Apollo” note.',
  ]);
  expect(cleared).not.toHaveBeenCalled();
});

test('websites are audited until the user stops it; companies without one are passed over', async () => {
  answers['/api/entity-lighthouse'] = { ok: true };
  await on._etLighthouseSelected('company');
  expect([toast(), document.getElementById('zvBulkBar')]).toEqual(['Lighthouse: 2 audited, 1 skipped (no URL)', null]);
  answers['/api/entity-lighthouse'] = () => (void on._zvBulkStop(), { ok: true });
  await on._etLighthouseSelected('company');
  expect(toast()).toBe('Lighthouse: 1 audited, stopped');
  const error = 'Lighthouse is at its limit with Google for now. Try again later.';
  answers['/api/entity-lighthouse'] = { ok: false, error };
  await on._etLighthouseSelected('company');
  expect(toast()).toContain(`Lighthouse: 0 audited, 1 failed ${error}`);
  ticked = ['b'];
  await on._etLighthouseSelected('company');
  expect([toast(), document.getElementById('footerStatus')?.textContent ?? '']).toEqual([
    'Lighthouse: 0 audited, 1 skipped (no URL)',
    expect.anything(),
  ]);
});

test('what a new company’s website gave can be looked at and undone', async () => {
  answers['/api/config'] = {};
  await on._coFillNew('a', 'Marsvik', 'sea.example');
  expect(sent('/api/company-enrich')).toEqual([]);
  answers['/api/config'] = { aiProvider: 'ollama' };
  answers['/api/company-enrich'] = { ok: true, filled: { companyCity: 'Astoria' }, fetched: false };
  await on._coFillNew('a', 'Marsvik', 'sea.example');
  expect(toast()).toContain('Filled 1 field The website could not be read');
  answers['/api/company-enrich'] = { ok: true, filled: { companyCity: 'Astoria', companyState: 'Oregon' }, fetched: true };
  await on._coFillNew('a', 'Marsvik', 'sea.example');
  expect(toast()).toContain('Filled 2 fields from the website');
  document.querySelector<HTMLElement>('#toasts > :last-child .acts button')?.click();
  const undo = document.querySelector<HTMLButtonElement>('#enrichReport [data-i="0"]')!;
  answers['/api/company-enrich/undo'] = { ok: false, error: '' };
  await on._zvEnrichUndo(undo);
  expect([toast(), undo.textContent, undo.disabled]).toEqual(['Could not undo undo failed', 'Undo', false]);
  answers['/api/company-enrich/undo'] = { ok: true, cleared: ['companyCity'], kept: ['companyState'] };
  await on._zvEnrichUndo(undo);
  expect([toast(), undo.textContent, undo.disabled]).toEqual([
    'Enrichment undone 1 field cleared on Marsvik; 1 kept because you edited it since',
    'Undone',
    true,
  ]);
});
