import { beforeEach, expect, test } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import type { DuplicateGroup, DupesMerge } from '../../shared/duplicates.ts';
import { find, openLists } from '../testing.ts';

const group = (...ids: string[]): DuplicateGroup => ({
  key: ids.join(),
  reason: 'email',
  suggestId: ids[0] ?? '',
  records: ids.map((id) => ({
    id,
    name: id,
    email: '',
    company: '',
    url: '',
    jobTitle: '',
    phone: '',
    createdAt: '',
    updatedAt: '',
    fields: 3,
  })),
});
let groups: DuplicateGroup[] = [];
const { answers, asked } = await openLists({ '/api/dupes': () => ({ ok: true, groups }) });
const opened: unknown[] = [];
expose({ _edGoRecordFor: (...given: unknown[]) => opened.push(given) });
const sent = (): DupesMerge[] => asked.filter(({ path }) => path === '/api/dupes/merge').map(({ body }) => body as DupesMerge);
const toast = (): string | undefined => document.querySelector('#toasts > :last-child')?.textContent.replace(/\s+/g, ' ').trim();
const agree = (): void => find('#confirmOkBtn').click();

beforeEach(async () => {
  asked.length = 0;
  groups = [group('a', 'b', 'c')];
  answers['/api/dupes/merge'] = { ok: true, merged: 1, repointed: 1, errors: [] };
  document.querySelector('#dupesList')?.replaceChildren();
  await on._dupesOpen('contact');
});

test('the ticked records go into the one that the user keeps', async () => {
  find<HTMLInputElement>('[name=dupKeep_0][value=b]').checked = true;
  find<HTMLInputElement>('.dupInc_0[value=c]').checked = false;
  // What was chosen stays after a look at another page, also beside what came meanwhile.
  groups = [...groups, group('d', 'e')];
  await on._dupesOpen('contact');
  const merging = on._dupesMergeGroup(0);
  expect(find('#confirmModal').textContent).toContain('Merge 1 into 1?');
  agree();
  await merging;
  expect([sent(), toast()]).toEqual([
    [{ type: 'contact', keepId: 'b', mergeIds: ['a'] }],
    'Merged 1 record folded in, 1 reference re-pointed Open the record ↗',
  ]);
  find('#toasts > :last-child .acts button').click();
  expect(opened).toEqual([['contact', 'b', '']]);

  for (const box of document.querySelectorAll<HTMLInputElement>('.dupInc_0')) box.checked = box.value === 'b';
  await on._dupesMergeGroup(0);
  expect(toast()).toContain('Nothing to merge');
});

test('all groups are merged one after another; what fails or stays behind is told at the end', async () => {
  groups = [group('a', 'b'), group('c', 'd'), group('e'), group('f', 'g', 'h'), group('i', 'j')];
  await on._dupesScan();
  const answersOf: { [keepId: string]: object } = {
    c: { ok: false, error: 'The disk is full.' },
    f: { ok: true, merged: 0, repointed: 0, errors: [], errorTop: ['note n1', 'task t1'] },
  };
  answers['/api/dupes/merge'] = ({ keepId }: DupesMerge) => answersOf[keepId] ?? { ok: true, merged: 1, repointed: 1, errors: [] };
  find<HTMLInputElement>('[name=dupKeep_4][value=j]').checked = true;
  find<HTMLInputElement>('.dupInc_3[value=g]').checked = false;
  const merging = on._dupesMergeAll();
  agree();
  await merging;
  expect(sent().map(({ keepId, mergeIds }) => [keepId, ...mergeIds].join(''))).toEqual(['ab', 'cd', 'fh', 'ji']);
  const said =
    '2 of 5 groups merged · 2 records folded in · 2 references re-pointed · 2 references did not move: their duplicates stay until you merge again · 1 group failed outright.';
  expect(toast()).toBe(`Merge finished with failures ${said} What did not move?`);
  await on._dupesShowErrors();
  expect(find('.leftovers').textContent).toBe('Keeper f — 2 failed:\n   • note n1\n   • task t1');
  find<HTMLDialogElement>('dialog').close();
  await expect.poll(() => document.querySelector('dialog')).toBeNull();
});

test('what was merged is gone from the page while the rest is compared again', async () => {
  groups = [group('a', 'b'), group('c', 'd', 'e')];
  await on._dupesScan();
  const compared = Promise.withResolvers<object>();
  answers['/api/dupes'] = () => compared.promise;
  find<HTMLInputElement>('.dupInc_1[value=e]').checked = false;
  const merging = on._dupesMergeGroup(1);
  agree();
  await expect.poll(() => on._dupesState.groups.map(({ records }) => records.map(({ id }) => id).join(''))).toEqual(['ab', 'ce']);
  answers['/api/dupes'] = () => ({ ok: true, groups });
  compared.resolve({ ok: true, groups });
  await merging;
});

test('of many failures the first twelve are listed; a scan that fails can be tried again', async () => {
  on._dupesErrLog.splice(0, Infinity, { keepId: 'a', ids: ['b'], errors: Array.from({ length: 15 }, (_, at) => `row ${at}`) });
  await on._dupesShowErrors();
  expect(find('.leftovers').textContent).toMatch(/• row 11\n {3}…and 3 more$/);
  find<HTMLDialogElement>('dialog').close();
  answers['/api/dupes'] = { ok: false, error: 'The scan was stopped.' };
  await on._dupesScan();
  expect(find('#dupesList').textContent).toContain('The scan was stopped.');
  answers['/api/dupes'] = () => ({ ok: true, groups: [] });
  await on._dupesScan();
  expect(find('#dupesList').textContent).toContain('No two contacts look the same.');
});

test('work shows no two that stand on the life side alone', async () => {
  answers['/api/dupes'] = () => ({ ok: true, groups: [group('gym', 'gym-2'), group('gym', 'c1'), group('c1', 'c2')] });
  answers['/api/company-sides'] = { ok: true, life: ['gym', 'gym-2'], both: [] };
  await on._dupesOpen('company');
  expect(on._dupesState.groups.map(({ key }) => key)).toEqual(['gym,c1', 'c1,c2']);
  const [person] = group('p1').records;
  answers['/api/dupes'] = () => ({ ok: true, groups: [{ ...group('p1'), records: [{ ...person, companyId: 'gym' }] }, group('p2')] });
  await on._dupesOpen('contact');
  expect(on._dupesState.groups.map(({ key }) => key)).toEqual(['p2']);
});
