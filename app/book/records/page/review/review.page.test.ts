import { beforeEach, expect, test, vi } from 'vitest';
import '#core/page/added-people.ts';
import { expose, on } from '#core/page/handlers.ts';
import { find, openLists } from '../testing.ts';

const seen = vi.fn<(what: string, ...given: unknown[]) => void>();
expose({
  _entityDetailState: { type: 'company', id: 'co1', record: { id: 'co1' } },
  _edEmptyCards: { contacts: true },
  _entityDetailRefresh: () => seen('refreshed'),
  _openEntityPage: (type: string, id: string) => seen('opened', type, id),
});
const { answers, asked } = await openLists({ '/api/entity/reject': { ok: true } });

const dana = {
  id: 'c1',
  teamSyncOff: true,
  firstName: 'Dana',
  company: 'Marsvik',
  partnerId: 'p1',
  tags: ['a'],
  _pendingConfirm: true,
  createdAt: 'now',
};
const sent = (path: string): unknown => asked.findLast((one) => one.path === path)?.body;

beforeEach(() => {
  asked.length = 0;
  seen.mockClear();
  on._ccmQueue.length = 0;
  answers['/api/entity/confirm'] = ({ entityId, record }: { entityId: string; record: object }) => ({
    ok: true,
    record: { ...record, id: entityId },
  });
});

test('a proposed record is saved as it was put right; a refusal keeps what was typed', async () => {
  await on._ccmOpen('contact', 'c1', dana, [{ name: 'dana castell', score: 92 }]);
  expect(find('#confirmCreateModal').textContent).toContain('dana castell (92%)');
  expect([...document.querySelectorAll('#confirmCreateModal input')].map(({ id }) => id)).toEqual(['ccmf_firstName', 'ccmf_company']);
  find<HTMLInputElement>('#ccmf_company').value = ' Harbor ';
  answers['/api/entity/confirm'] = { ok: false, error: '' };
  await on._ccmConfirm();
  const save = find<HTMLButtonElement>('#ccmConfirmBtn');
  expect([find('#ccmStatus').textContent, save.disabled, save.textContent, find<HTMLInputElement>('#ccmf_company').value]).toEqual([
    'Error: unknown',
    false,
    '✓ Save Record',
    ' Harbor ',
  ]);

  answers['/api/entity/confirm'] = { ok: true, record: dana };
  await on._ccmConfirm();
  expect(sent('/api/entity/confirm')).toMatchObject({
    entityId: 'c1',
    edits: { firstName: 'Dana', company: 'Harbor', partnerName: 'Harbor' },
  });
  expect([on._ccmState, on._ccmDone]).toEqual([null, ['c1']]);
  await vi.waitFor(() => expect(seen).toHaveBeenCalledExactlyOnceWith('opened', 'contact', 'c1'));

  await on._ccmOpen('contact', 'c1', dana);
  await vi.waitFor(() => expect(seen).toHaveBeenCalledTimes(2));
  expect(on._ccmState).toBeNull();
});

test('people who were found for the open company come one after another, and the user stays there', async () => {
  const person = (id: string): Parameters<typeof on._ccmOpen> => ['contact', id, { firstName: id, companyId: 'co1' }];
  const [first, second] = [person('a'), person('b')];
  // The note was read twice.
  for (const _ of [1, 2]) on._ccmQueue.push({ entityType: second[0], entityId: second[1], record: second[2] });
  await on._ccmOpen(...first);
  expect(find('#confirmCreateModal').textContent).toContain('1 more to look at');
  await on._ccmReject();
  expect(sent('/api/entity/reject')).toEqual({ entityType: 'contact', entityId: 'a' });
  await vi.waitFor(() => expect(on._ccmState?.entityId).toBe('b'));
  await on._ccmConfirm();
  await vi.waitFor(() => expect(seen.mock.calls).toEqual([['refreshed']]));
});

test('who is found during a review waits for its end, and a press that was one too many decides nothing', async () => {
  await on._ccmOpen('contact', 'd1', { firstName: 'Ann' });
  find<HTMLInputElement>('#ccmf_firstName').value = 'Anna';
  for (const id of ['d2', 'd3']) await on._ccmOpen('contact', id, { firstName: id });
  expect([find<HTMLInputElement>('#ccmf_firstName').value, find('#ccmWaiting').textContent]).toEqual(['Anna', '2 more to look at']);
  await Promise.all([on._ccmReject(), on._ccmReject()]);
  await vi.waitFor(() => expect(on._ccmState?.entityId).toBe('d2'));
  expect(on._ccmQueue.map(({ entityId }) => entityId)).toEqual(['d3']);
  on._ccmQueue.length = 0;
  await on._ccmReject();
});

test('the stage of a proposed deal is chosen, its day picked, and its amount reads as money', async () => {
  await on._ccmOpen('opportunity', 'o1', { name: 'Cold room', stage: 'Proposal', closeDate: '2027-03-15', amount: 12_500 });
  const [stage, day, amount] = ['stage', 'closeDate', 'amount'].map((key) => find<HTMLInputElement>(`#ccmf_${key}`));
  expect([stage!.type, stage!.value, day!.type, day!.value, amount!.value]).toEqual([
    'select-one',
    'Proposal',
    'date',
    '2027-03-15',
    '$12,500',
  ]);
  stage!.value = 'Negotiation';
  await on._ccmConfirm();
  expect(sent('/api/entity/confirm')).toMatchObject({ edits: { stage: 'Negotiation', closeDate: '2027-03-15', amount: '12500' } });
  await on._ccmOpen('company', 'co9', { companyName: 'Kern AG', companyState: 'Bayern' });
  expect(find<HTMLInputElement>('#ccmf_companyState').type).toBe('text');
  await on._ccmReject();
});

test('a review that is closed decides nothing; the last fifty decisions are remembered', async () => {
  await on._ccmOpen('company', 'x', { companyName: 'Quill' });
  find<HTMLDialogElement>('#confirmCreateModal').close();
  await vi.waitFor(() => expect(on._ccmState).toBeNull());
  await on._ccmConfirm();
  expect(asked).toEqual([]);
  for (let at = 0; at < 60; at++) {
    await on._ccmOpen('company', `n${at}`, {});
    await on._ccmReject();
  }
  expect([on._ccmDone.length, on._ccmDone[0], on._ccmDone.at(-1)]).toEqual([50, 'n10', 'n59']);
});

test('an address that was guessed says so, and its mark is no field', async () => {
  await on._ccmOpen('contact', 'c9', { firstName: 'Ann', email: 'ann@sea.example', emailGuessed: true });
  const fields = [...document.querySelectorAll('#confirmCreateModal input')].map(({ id }) => id);
  expect(fields).toEqual(['ccmf_firstName', 'ccmf_email']);
  expect(find('#confirmCreateModal').textContent).toContain('Email (guessed from the domain)');
  await on._ccmReject();
});
