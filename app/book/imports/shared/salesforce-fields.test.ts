import { expect, test } from 'vitest';
import { _sfMapFor } from './salesforce-fields.ts';

test('a Salesforce field lands where the user says, else where it usually does', () => {
  expect(_sfMapFor({ sfFieldMap: { contact: [{ sf: 'Email', zv: 'altEmail' }, { sf: 'HomePhone' }, { zv: 'lost' }] } }, 'contact')).toEqual(
    [
      { sf: 'Email', zv: 'altEmail' },
      { sf: 'HomePhone', zv: 'homePhone' },
    ],
  );
  expect(_sfMapFor({ sfFieldMap: { contact: [] } }, 'contact')).toContainEqual({ sf: 'Email', zv: 'email' });
});
