import { expect, test } from 'vitest';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import { othersThan, without } from './other-partners.ts';

test('a partner whom only a deal names, by an ordinary word, hides nothing but the sentences with its name', () => {
  const zone = { id: 'z', email: 'pia@corvane.example', partnerId: 'p', partnerName: 'Corvane' } as WorkZone;
  const bridge = { id: '', name: 'Bridge', url: '', type: '', logo: '', deals: [], people: [] };
  const others = othersThan(zone, [bridge], { account: 'Marsvik', about: '', written: () => 'The bridge must hold 20 t.' })!;
  expect(without('The bridge must hold 20 t. Bridge asks less. They grow.', others)).toBe('The bridge must hold 20 t. They grow.');
});

test('a name of several words is a name also after an article, in small letters', () => {
  const zone = { id: 'z', email: 'pia@corvane.example', partnerId: 'p', partnerName: 'Corvane' } as WorkZone;
  const group = { id: 'n', name: 'Northwind Group', url: '', type: '', logo: '', deals: [], people: [] };
  const text = 'the northwind group is 12% cheaper. They grow.';
  expect(without(text, othersThan(zone, [group], { account: 'Marsvik', about: '', written: () => text })!)).toBe('They grow.');
});
