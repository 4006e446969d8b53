import { expect, test } from 'vitest';
import { _resolveEntityType } from './entity-type.ts';

test('a typed word names a record type, and an unknown one is left to the search', () => {
  const cases: [string, string[] | undefined, string | null][] = [
    ['Companies', undefined, 'company'],
    ['deals', [], 'opportunity'],
    ['events', undefined, 'marketing_event'],
    ['Widgets', ['Widget'], 'widget'],
    ['widgets', ['widgets', 'widget'], 'widgets'],
    ['Widgets', [], null],
    ['constructor', [], null],
    ['boxes', undefined, 'box'],
    ['statuses', undefined, 'status'],
    ['leases', ['lease'], 'lease'],
    ['glass', undefined, 'glass'],
    ['properties', undefined, 'property'],
    ['', undefined, null],
  ];
  for (const [word, known, type] of cases) expect(_resolveEntityType(word, known), word).toBe(type);
});
