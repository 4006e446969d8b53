import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { expose } from '#core/page/handlers.ts';
import { SECTION_REGISTRY } from '#core/page/sections.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import '#core/page/typed-days.ts';
import { isTickedOff } from '../shared/transaction.ts';

test('a milestone’s day is changed in place, and a refused one stays as it was', async () => {
  openFrame();
  const { answers } = serve({ 'POST /api/transaction/milestone': { ok: false, error: 'Locked.' } });
  const [redrawn, failed] = [vi.fn(() => Promise.resolve()), vi.fn()];
  expose({ _reRerenderPage: redrawn, _bzFail: failed });
  const { _txMs, _txMsDate, _txMsTone } = await import('./timeline.ts');
  const tones = [
    { status: 'waived', date: '2020-01-01', days: -9, overdue: false },
    { status: '', date: '2020-01-01', days: -5, overdue: true },
    { status: '', date: '2020-01-01', days: -5, overdue: false },
    { status: '', date: '2020-01-01', days: 0, overdue: false },
    { status: '', date: '2020-01-01', days: 2, overdue: false },
    { status: '', date: '2020-01-01', days: 3, overdue: false },
  ] as const;
  expect(tones.map(_txMsTone)).toEqual([
    ['Waived', 'muted'],
    ['5d overdue', 'red'],
    ['5d ago', 'muted'],
    ['Today', 'amber'],
    ['In 2d', 'amber'],
    ['In 3d', 'text'],
  ]);
  const chip = document.body.appendChild(document.createElement('button'));
  await _txMs('t1', 'closing', { date: '2026-05-01' }, chip);
  expect([chip.style.opacity, failed.mock.calls[0]?.[0]]).toEqual(['', 'Timeline']);

  answers['POST /api/transaction/milestone'] = { ok: true };
  for (const typed of ['', '2026-05-01', '2026-05-02']) {
    _txMsDate('t1', 'closing', '2026-05-01', chip);
    const input = document.querySelector<HTMLInputElement>('input[type=date]')!;
    input.value = typed;
    input.dispatchEvent(new Event('change'));
    expect(chip.isConnected).toBe(true);
  }
  await vi.waitFor(() => expect(redrawn).toHaveBeenCalledTimes(1));
});

test('whoever comes to a milestone by the keyboard types its day', async () => {
  openFrame();
  const { asked } = serve({ 'POST /api/transaction/milestone': { ok: true } });
  const { _txMsDate } = await import('./timeline.ts');
  const chip = document.body.appendChild(document.createElement('button'));
  chip.addEventListener('click', () => _txMsDate('t1', 'closing', '', chip));
  chip.focus();
  await userEvent.keyboard('{Enter}');
  await userEvent.keyboard('06182031{Enter}');
  await vi.waitFor(() => expect(asked.map(({ body }) => body)).toEqual([{ id: 't1', key: 'closing', date: '2031-06-18' }]));
});

test('what a route wrote of the open record shows at once', async () => {
  const reloaded = vi.fn(() => Promise.resolve());
  expose({ _entityDetailState: { type: 'transaction', id: 't1' } as never, _entityReloadRecord: reloaded });
  const { _reRerenderPage } = await import('./gates.ts');
  await _reRerenderPage();
  expect(reloaded).toHaveBeenCalledOnce();
});

test('a contract that fell through counts the days to nothing', async () => {
  await import('./timeline.ts');
  const record = { id: 't', transactionStatus: 'Fell through', acceptedDate: '2020-02-01', closingDate: '2999-02-01' };
  const line = String(SECTION_REGISTRY['transaction_timeline']?.renderEntity?.({ type: 'transaction', id: 't', record } as never));
  expect(line).toContain('Closing: Feb 1. Change the day');
  expect(line).toContain('Closing: Off. Change the state');
  expect(line).toContain('Offer accepted: Done');
});

test('a deadline is met once its milestone was ticked off, while the others run on', () => {
  const contract = { milestoneStatus: { inspection: 'done', title: '' } } as const;
  const fields = ['inspectionDeadline', 'titleDeadline', 'appraisalDeadline', 'inspection'];
  expect(fields.filter((field) => isTickedOff(contract, field))).toEqual(['inspectionDeadline']);
});
