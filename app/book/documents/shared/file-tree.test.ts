import { expect, test } from 'vitest';
import { _inboxFilesSortOrder, _inboxFilesTree, _zvFileBase } from './file-tree.ts';

test('versions share a base', () => {
  const versions = ['Offer v3.pdf', 'Offer (2).pdf', 'OFFER.pdf', 'Offer final v2.pdf', 'Offer_2026_08_27.pdf', 'Offer - copy 2.pdf'];
  expect(new Set(versions.map(_zvFileBase))).toEqual(new Set(['offer']));
  expect(['Offer (1) v2.pdf', 'v2.pdf', '.env', 'Renew.pdf'].map(_zvFileBase)).toEqual(['offer (1)', 'v2.pdf', '.env', 'renew']);
  const invoices = ['INV-10002345.pdf', 'INV-10002346.pdf', 'Invoice 20261301.pdf', 'Order 4711-12-34.pdf'];
  expect(invoices.map(_zvFileBase)).toEqual(['inv-10002345', 'inv-10002346', 'invoice 20261301', 'order 4711-12-34']);
  const ofOneMorning = ['Photo 2026-12-29 at 10.30.12.jpg', 'Photo 2026-12-29 at 10.30.48.jpg', 'Photo 2026-12-29 11-05-12.jpg'];
  expect(new Set(ofOneMorning.map(_zvFileBase)).size).toBe(3);
  expect(['Ku\u0308hlung 1.12.26.pdf', 'K\u00fchlung 29-12-2026.pdf'].map(_zvFileBase)).toEqual(['kühlung', 'kühlung']);
});

test('a tree stacks versions under their kind, in the order asked for', () => {
  const files = ['Room 10.pdf', 'Plan v1.pdf', 'Plan v2.pdf', 'Room 2.pdf', 'a.zip'].map((name, at) => ({
    name,
    mime: '',
    at: `2026-01-0${at + 1}`,
  }));
  const drawn = (sort: string) =>
    _inboxFilesTree(files, sort).map(({ label, stacks }) => [
      label,
      ...stacks.map(({ newest, older }) => `${newest.name}+${older.length}`),
    ]);
  expect(drawn('')).toEqual([
    ['PDFs', 'Room 2.pdf+0', 'Plan v2.pdf+1', 'Room 10.pdf+0'],
    ['Archives', 'a.zip+0'],
  ]);
  expect(drawn('type')).toEqual([
    ['Archives', 'a.zip+0'],
    ['PDFs', 'Plan v2.pdf+1', 'Room 2.pdf+0', 'Room 10.pdf+0'],
  ]);
});

test('files that came with one mail stand side by side', () => {
  const file = (name: string, emailId: string) => ({ name, emailId, mime: '', at: '2026-01-01' });
  const stacksOf = (...files: ReturnType<typeof file>[]) => _inboxFilesTree(files)[0]!.stacks.length;
  expect(stacksOf(file('Photo (1).jpg', 'm1'), file('Photo (2).jpg', 'm1'))).toBe(2);
  expect(stacksOf(file('Plan v1.pdf', 'm1'), file('Plan v1.pdf', 'm1'), file('Plan v2.pdf', 'm2'))).toBe(2);
});

test('the unmatched files come last in every order', () => {
  const byCo = Object.fromEntries(
    (['__un__', 'b', 'a', 'c'] as const).map((key, at) => [key, { key, name: key, count: key === 'c' ? 1 : 2, latest: `202${at}` }]),
  );
  expect(['az', 'za', 'count', ''].map((mode) => _inboxFilesSortOrder(byCo, Object.keys(byCo), mode).join(' '))).toEqual([
    'a b c __un__',
    'c b a __un__',
    'a b c __un__',
    'c a b __un__',
  ]);
});
