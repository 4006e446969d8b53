import { expect, test } from 'vitest';
import { _coNameCanon } from './company-name.ts';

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
  ['Harlow Spa, LLC', 'harlow spa'],
  ['Harlow U.S.A.', 'harlow u s a'],
])('%s is %s', (name, canon) => expect(_coNameCanon(name)).toBe(canon));
