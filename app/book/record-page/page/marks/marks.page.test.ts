import { beforeAll, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openBoard } from '../testing.ts';
import { leadAge } from './age.ts';

const plain = (html: unknown): HTMLElement => {
  const holder = document.createElement('div');
  holder.innerHTML = String(html);
  return holder;
};
const tip = (html: unknown): string | undefined => plain(html).querySelector<HTMLElement>('[title]')?.title;

beforeAll(async () => void (await openBoard([])));

test('an age is told in its largest unit', () => {
  vi.useFakeTimers({ now: Date.parse('2026-12-26T12:00:00Z'), toFake: ['Date'] });
  const minutes = [-5, 1.5, 2, 59, 60, 25 * 60, 45 * 1440, 362 * 1440, 800 * 1440];
  const labels = minutes.map((age) => on._coAgoLabel(new Date(Date.now() - age * 60_000).toISOString()));
  const days = [29, 30, 31, 359, 400, 730].map((age) => leadAge(new Date(Date.now() - age * 86_400_000)));
  vi.useRealTimers();
  expect(days).toEqual(['29 days ago', '30 days ago', '1 month ago', '11 months ago', '1 year ago', '2 years ago']);
  expect(labels).toEqual([
    'just now',
    'just now',
    '2 min ago',
    '59 min ago',
    '1 hour ago',
    '1 day ago',
    '1 month ago',
    '1 year ago',
    '2 years ago',
  ]);
  expect(['soon', '', undefined].map(on._coAgoLabel)).toEqual(['', '', '']);
});

test.each<[number | undefined, string | undefined, string]>([
  [95, 'Closed Lost', 'Closed Lost'],
  [10, 'closed_won', 'You did it!! CLOSED WON!'],
  [70, undefined, 'Solid momentum'],
  [69.9, 'Proposal', 'Some legs to it'],
  [0, undefined, 'Pure garbage, nothing here…'],
  [undefined, 'Proposal', ''],
])('a deal of %s in %s: %s', (score, stage, phrase) => {
  expect(on._oppStatusLabel(score, stage)).toBe(phrase);
});

test('a rating shows its letter, and its score and reason in the tip', () => {
  expect(tip(on._scorePill('Relationship', 'A', null, 'They write back.'))).toBe('Relationship grade A: They write back.');
  expect([tip(on._scorePill('Deal', 'B', 72)), tip(on._scorePill('Deal', 'B')), on._scorePill('Deal', '', 72)]).toEqual([
    'Deal grade B (72/100)',
    'Deal grade B',
    '',
  ]);
  expect([tip(on._engChip('High')), plain(on._toneChip('warm')).textContent, on._engChip('')]).toEqual(['Engagement: High', 'WARM', '']);
});

test('a value that the app keeps is shown whole while it is short, and can be copied when it isn’t', () => {
  const row = (value: unknown): [string | undefined, boolean, number] => {
    const drawn = plain(on._zvLockedRow('Logo', value, 'grid-column:1/-1'));
    return [drawn.querySelector('.val')?.textContent?.trim(), drawn.querySelector('button') !== null, drawn.querySelectorAll('img').length];
  };
  expect(row('x'.repeat(400))).toEqual(['x'.repeat(400), false, 0]);
  expect(row('x'.repeat(401))).toEqual([`${'x'.repeat(120)}…Copy`, true, 0]);
  expect(row('data:,abc')).toEqual(['data · 1KB embeddedCopy', true, 0]);
  expect(row(`data:image/png;base64,${'A'.repeat(37 * 1024)}`)).toEqual(['image/png · 37KB embeddedCopy', true, 1]);
});
