import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { _rcDate, _rcDeadlineMet, _rcStatFmt, _tone } from './stat.ts';

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 9, 22, 12) }));
afterEach(() => void vi.useRealTimers());

const shown = (...given: Parameters<typeof _rcStatFmt>): string => {
  const stat = _rcStatFmt(...given);
  return stat ? [stat.kind, stat.text, stat.kind === 'date' ? stat.sub : stat.title, stat.subColor].filter(Boolean).join(' / ') : 'none';
};

test.each([
  ['amount', 99_999, 'currency', 'num / $99,999'],
  ['amount', '$100,000', 'currency', 'num / $100K / $100,000'],
  ['amount', 'ask me', 'currency', 'none'],
  ['budget', '50000', '', 'num / $50,000'],
  ['budget', 'ask me', '', 'text / ask me'],
  ['seats', 9999, '', 'num / 9,999'],
  ['seats', 10_000, '', 'num / 10K / 10,000'],
  ['seats', '1234567890123456', 'text', 'text / 1234567890123456'],
  ['accountId', '12', '', 'text / 12'],
  ['Baujahr', '2019', '', 'text / 2019'],
  ['machine', '0047', '', 'text / 0047'],
  ['winRate', 45.26, '', 'num / 45.3%'],
  ['status', 'Active', 'pill', 'pill / Active'],
  ['owner', '', '', 'none'],
  ['insured', true, '', 'text / Yes'],
  ['owner', { name: 'Ada' }, '', 'none'],
  ['dueDate', '2026-10-21', '', 'date / Oct 21 / Wed · yesterday / #dc2626'],
  ['dueDate', '2026-10-25', 'date', 'date / Oct 25 / Sun · in 3 days / #d97706'],
  ['dueDate', '2026-10-26', 'date', 'date / Oct 26 / Mon · in 4 days'],
  ['closeDate', '2026-10-20', 'date', 'date / Oct 20 / Tue · 2 days ago / #dc2626'],
  ['closedAt', '2026-10-20', 'date', 'date / Oct 20 / Tue · 2 days ago'],
  ['dueDate', '4.11.2026', 'date', 'date / Nov 4 / Wed · in 13 days'],
  ['dueDate', 'May 5', 'date', 'text / May 5'],
  ['dueDate', 'TBD 2027', 'date', 'text / TBD 2027'],
  ['createdAt', '2025-10-22', '', 'date / Oct 22, 2025 / Wed · 12 months ago'],
])('%s of %s as %s shows %s', (key, value, type, text) => {
  expect(shown(key, value, type)).toBe(text);
});

test('a date names its day and is late only on a record that goes on', () => {
  expect(_rcDate('dueDate', '2026-10-20', {})).toEqual({ text: 'Tue, Oct 20', rel: '2 days ago', color: '#dc2626' });
  expect(_rcDate('dueDate', '2026-10-20', { stage: 'Closed Won' })?.color).toBe('');
  expect(_rcDate('endDate', '2026-10-20', { status: 'Ended' })?.color).toBe('');
  expect(_rcDate('end', '2026-10-20', { state: 'Returned' })?.color).toBe('');
  expect(_rcDate('inspectionDeadline', '2026-10-20', { transactionStatus: 'Closed' })?.color).toBe('');
  expect(_rcDate('duesPaidDate', '2026-10-20', {})?.color).toBe('');
  _rcDeadlineMet((key, record) => record['met'] === key);
  const contract = { met: 'inspectionDeadline' };
  expect(['inspectionDeadline', 'titleDeadline'].map((key) => _rcDate(key, '2026-10-20', contract)?.color)).toEqual(['', '#dc2626']);
  expect([_rcDate('payBy', '2026-10-20', { status: 'Unpaid' })?.color, _tone('Unpaid'), _tone('Paid')]).toEqual([
    '#dc2626',
    'var(--red)',
    'var(--green)',
  ]);
  expect([_rcDate('payBy', '2026-10-20', { status: 'Not paid' })?.color, _tone('Not paid'), _tone('Casino')]).toEqual([
    '#dc2626',
    'var(--muted)',
    'var(--muted)',
  ]);
  expect([_rcDate('dueDate', '2026-10-20', { status: 'Incomplete' })?.color, _tone('Incomplete'), _tone('Complete')]).toEqual([
    '#dc2626',
    'var(--muted)',
    'var(--green)',
  ]);
  expect(_rcDate('dueDate', '2026-12-04', {})).toEqual({ text: 'Fri, Dec 4', rel: '', color: '' });
  expect(_rcDate('dueDate', 'soon', {})).toBeUndefined();
});
