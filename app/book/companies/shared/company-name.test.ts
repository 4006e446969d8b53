import { expect, test } from 'vitest';
import { _coNameCanon, firmNamed } from './company-name.ts';

test.each([
  ['Harlow & Sons, Inc.', 'harlow and sons'],
  ['Orlick & Co. Ltd', 'orlick'],
  ['  O’Neil "Roofing"  (LLC) ', 'oneil roofing'],
  ['Limited', 'limited'],
  ['Société Générale SA', 'societe generale'],
  ['ガス', 'ガス'],
  ['Harlow S.à r.l.', 'harlow'],
  ['Harlow GmbH und Co. KG', 'harlow'],
  ['Harlow S.p.A.', 'harlow'],
  ['Härle UG (haftungsbeschränkt)', 'harle'],
  ['Härle GbR', 'harle'],
  ['Harlow Spa, LLC', 'harlow spa'],
  ['Harlow U.S.A.', 'harlow u s a'],
  ['Harlow® SE', 'harlow'],
  ['600 Harlow Ave SE', '600 harlow ave se'],
  ['Aceros Harlow, S.L.', 'aceros harlow'],
  ['株式会社 梅田製作所', '梅田製作所'],
  ['ﾔﾏﾄ運輸（株）', 'ヤマト運輸'],
  ['㈱', '㈱'],
])('%s is %s', (name, canon) => expect(_coNameCanon(name)).toBe(canon));

test('what people leave where a form wants a company is no firm', () => {
  const left = ['n/a', 'N.A.', '-', 'None', 'private', 'self-employed', 'Freelancer', 'unknown', 'k.A.', ' '];
  expect(left.map(firmNamed).join('')).toBe('');
  const firms = ['3M', 'NA Foods', 'Private Label Foods', '株式会社 山川', '24/7'];
  expect(firms.map(firmNamed)).toEqual(firms);
});
