import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';

localStorage.setItem('zv_band_look', '#7c2d12');
await import('../../second-half.ts');

test('the choice is worn again after a restart, and in every window', () => {
  const { dataset, classList } = document.documentElement;
  expect(dataset['zvBandOwn']).toBe('1');
  localStorage.setItem('zv_band_look', 'plain');
  dispatchEvent(new StorageEvent('storage', { key: 'zv_band_look' }));
  expect([dataset['zvBandOwn'], classList.contains('zv-band-plain')]).toEqual([undefined, true]);
});

test('the look of the heads is one choice for all of them', () => {
  const root = document.documentElement;
  const marks = (): unknown[] => [
    root.classList.contains('zv-band-plain'),
    root.classList.contains('zv-band-glass'),
    root.dataset['zvBandOwn'],
    root.style.getPropertyValue('--rc-band') !== '',
  ];
  const after = (choice: string): unknown[] => (on._zvBandLook(choice), marks());
  expect([after('#14532d'), after('plain'), after('glass'), after('theme')]).toEqual([
    [false, false, '1', true],
    [true, false, undefined, false],
    [false, true, undefined, false],
    [false, false, undefined, false],
  ]);
  root.dataset['light'] = '1';
  expect(after('glass')).toEqual([true, false, undefined, false]);
  on._zvBandMenu(document.body);
  expect(document.querySelector('.pop .on')?.textContent).toContain('Glass');
  delete root.dataset['light'];
  on._zvBandPick('plain');
  expect([document.querySelector(':popover-open'), marks()]).toEqual([null, [true, false, undefined, false]]);
});
