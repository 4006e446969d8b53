import { expect, test } from 'vitest';
import { openFrame, serve } from '#core/page/testing.ts';
import type { DuesBoard, RollCall } from '../shared/club.ts';

const member = { id: 'm1', name: 'Mara Okafor', role: 'Youth rider', group: '', venmoName: '', contact: '', hasContact: false };
const board: DuesBoard = {
  ok: true,
  season: { id: 's1', name: 'Spring', duesAmount: 150, duesDue: '', venmoHandle: '' },
  totals: { expected: 150, collected: 0, outstanding: 150, paidUp: 0, owing: 1 },
  members: [
    { ...member, owed: 150, paid: 0, balance: 150, status: 'Unpaid', lastPaid: '' },
    { ...member, id: 'm2', name: 'Ola Berg', owed: 150, paid: 0, balance: 150, status: 'Unpaid', lastPaid: '' },
  ],
  received: 0,
  needs: [],
  lastScan: null,
};
const served = serve({
  '/api/club/mark-paid': { ok: true, payment: { id: 'p1', amount: 50, method: 'Cash' }, dues: { status: 'Partial' } },
  '/api/club/dues': board,
});
await import('./second-half.ts');
const { drawBoard, drawGroups, drawRoll } = await import('./cards.ts');

test('a payment is recorded from the board of dues, beginning with what is owed', async () => {
  openFrame();
  document.body.insertAdjacentHTML('beforeend', drawBoard(board).text);
  const press = (words: string): void => [...document.querySelectorAll('button')].find((one) => one.innerText === words)!.click();
  press('Pay');
  const amount = document.querySelector<HTMLInputElement>('.club-pay input[name=amount]')!;
  expect([amount.value, amount.closest('.li')]).toEqual(['150', null]);
  amount.value = '50';
  // Another member's payment is typed beside it.
  [...document.querySelectorAll('button')].findLast((one) => one.innerText === 'Pay')!.click();
  const note = document.querySelector<HTMLInputElement>('[data-clubpay=m2] input[name=note]')!;
  note.value = 'by cheque';
  note.dispatchEvent(new InputEvent('input', { bubbles: true }));
  press('Save');
  await expect.poll(() => document.querySelector('[data-clubpay=m1]')).toBeNull();
  expect(document.querySelector<HTMLInputElement>('[data-clubrow=m2] + [data-clubpay=m2] input[name=note]')?.value).toBe('by cheque');
  expect(served.asked.find(({ path }) => path === '/api/club/mark-paid')?.body).toMatchObject({
    memberId: 'm1',
    amount: '50',
    method: 'cash',
  });
});

test('of a whole roster without contacts the first are named', () => {
  const noContact = Array.from({ length: 300 }, (_, at) => `Rider ${at + 1}`);
  const drawn = drawGroups('s1', [{ key: 'everyone', label: 'Everyone', members: 300, contacts: [], noContact }]).text;
  expect(drawn).toMatch(/yet: Rider 1, [^.]+, Rider 12 and 288 more\./);
});

test('whom a payment names stands right below who is known to be the payer’s', () => {
  const members = ['Ada Stone', 'Theo Berg', 'Mara Okafor', 'Theo Lind'].map((name, at) => ({ ...board.members[0]!, id: `m${at}`, name }));
  const need = { id: 'n', payer: 'Dana', amount: 300, paidDate: '', note: 'Mara + Theo Lind', suggest: ['m2'] };
  const [, drawn = ''] = /Who it is for(.*?)<\/select>/s.exec(drawBoard({ ...board, members, needs: [need] }).text) ?? [];
  expect([...drawn.matchAll(/<option[^>]*>([^<]+)/g)].map(([, name]) => name)).toEqual([
    'Mara Okafor',
    'Theo Lind',
    'Theo Berg',
    'Ada Stone',
  ]);
});

test('riders who are picked for a payment stay picked while another one is assigned', async () => {
  const need = { payer: 'Dana', amount: 300, paidDate: '', note: '', suggest: [] };
  const [first, second] = ['n1', 'n2'].map((id) => ({ ...need, id }));
  served.answers['/api/club/assign'] = { ok: true, assigned: [] };
  served.answers['/api/club/dues'] = { ...board, needs: [second!] };
  openFrame();
  document.body.insertAdjacentHTML('beforeend', drawBoard({ ...board, needs: [first!, second!] }).text);
  const options = (id: string): HTMLOptionElement[] => [...document.querySelectorAll<HTMLOptionElement>(`[data-clubpick=${id}] option`)];
  for (const option of [options('n1')[0]!, ...options('n2')]) {
    option.selected = true;
    option.parentElement!.dispatchEvent(new Event('change'));
  }
  expect(document.querySelector('[data-clubpick=n2]')?.className).toContain('editing');
  document.querySelector<HTMLButtonElement>('[data-clubpick=n1] button')!.click();
  await expect.poll(() => document.querySelector('[data-clubpick=n1]')).toBeNull();
  expect(options('n2').map(({ selected }) => selected)).toEqual([true, true]);
});

test('riders who were ticked are ticked when the coach comes back, until the roll call is saved', async () => {
  const practice = { id: 'p1', name: '', date: '', label: '', startTime: '', location: '', status: 'Scheduled', capacity: 0, group: '' };
  const rider = { id: 'm1', name: 'Mara', group: '', role: 'Youth rider', here: false };
  const roll: RollCall = { ok: true, practice, riders: [rider], coaches: [], here: 0 };
  served.answers['/api/club/roll-call'] = { ...roll, riders: [{ ...rider, here: true }] };
  const open = (): HTMLInputElement => {
    openFrame();
    document.body.insertAdjacentHTML('beforeend', drawRoll(roll).text);
    return document.querySelector<HTMLInputElement>('[data-clubrc=m1]')!;
  };
  open().click();
  expect([open().checked, document.querySelector('[data-clubhere]')?.textContent]).toEqual([true, '1']);
  [...document.querySelectorAll('button')].find((one) => one.innerText === 'Save roll call')!.click();
  await expect.poll(() => document.querySelector('[data-clubroll] .hint')).toBeNull();
  expect(served.asked.at(-1)?.body).toMatchObject({ attended: ['m1'] });
  expect(open().checked).toBe(false);
});
