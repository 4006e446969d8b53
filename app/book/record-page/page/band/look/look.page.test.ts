import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import '../../second-half.ts';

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
