import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { customTypes, recordAddresses } from './door.ts';

test('a record is where its street says, else where the place is that it names', async () => {
  const app = await startTestApp(features);
  await app.use(customTypes).change((types) => types.set('property', { type: 'property', isPlace: true }));
  await app.store.put(tableName('property'), { id: 'p', address: '1 Pier Rd, Astoria OR', city: 'Astoria', state: 'or', zip: '97103' });
  await app.store.put(tableName('office'), { id: 'o', address: '2 Main St', city: 'Portland', state: 'OR' });
  await app.store.put(tableName('contact'), { id: 'c', address: '3 Home Ln' });
  const where = (record: object, refsOnly?: boolean): string => app.use(recordAddresses)._zvRecordAddress('listing', record, refsOnly);
  const references = { ownerRef: 'contact:c', officeRef: 'office:o', propertyRef: 'property:p' };

  expect(where(references)).toBe('1 Pier Rd, Astoria OR, 97103');
  expect(where({ ...references, propertyRef: 'property' })).toBe('2 Main St, Portland, OR');
  expect(where({ ...references, companyAddress: '4 Own Way' })).toBe('4 Own Way');
  expect(where({ address: '4 Own Way', ownerRef: 'contact:c' }, true)).toBe('');
  expect(where({ city: 'Astoria' })).toBe('');
  expect(where({ address: '12 Washington St', city: 'Washington', state: 'PA' })).toBe('12 Washington St, Washington, PA');
  // The whole address was pasted where the street goes.
  expect(where({ address: '12 Main St, Portland, OR 97201', city: 'Portland', state: 'Oregon' })).toBe('12 Main St, Portland, OR 97201');
  expect(where({ address: '5 Birch Ct', city: 'Hartford', state: 'Connecticut' })).toBe('5 Birch Ct, Hartford, Connecticut');
  expect(where({ address: 'Hauptstraße 5\n50667 Köln', city: 'Köln', zip: '50667' })).toBe('Hauptstraße 5, 50667 Köln');
  await app.close();
});
