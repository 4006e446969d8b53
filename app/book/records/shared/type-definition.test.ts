import { expect, test } from 'vitest';
import { _ceDefaultCapabilities, fields } from './type-definition.ts';

test('a new type gets what fits its name, and its fields once with the name first', () => {
  expect(_ceDefaultCapabilities('Equipment Partners')).toEqual(['related_records', 'notes', 'contacts', 'documents']);
  expect(_ceDefaultCapabilities('Trips', 'with our resellers')).toContain('opportunities');
  expect(_ceDefaultCapabilities('Boats')).toEqual(['related_records', 'notes', 'ai_insights']);
  expect(fields(['Email', ' email', 'Name', '', null, 'name'])).toEqual(['Name', 'Email']);
  // A builder's deals name one; every object has a `constructor`.
  expect(fields(['name', 'id', 'ID', 'vertical', 'constructor'])).toEqual(['name', 'ID', 'Vertical', 'Constructor']);
  expect(fields('phone')).toEqual(['name']);
});
