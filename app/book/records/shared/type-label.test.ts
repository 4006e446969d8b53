import { expect, test } from 'vitest';
import { pluralInSentence, pluralLabel, singularInSentence } from './type-label.ts';

test('within a sentence a kind of record is written small, but not as the user named it', () => {
  const own = { type: 'suchauftrag', label: 'Suchaufträge', labelSingular: 'Suchauftrag' };
  const zone = { type: 'buyer_zone', label: 'Rudi Zadus', labelSingular: 'Rudi Zadu', vertical: 'real_estate' };
  const house = { type: 'open_house', label: 'Open houses', labelSingular: 'Open house', vertical: 'real_estate' };
  const renamed = { type: 'vendor', label: 'Lieferanten', labelSingular: 'Lieferant' };
  const said = [own, zone, house, renamed, { type: 'partner', label: 'Partners', labelSingular: 'Partner' }].map((definition) => [
    singularInSentence(definition.type, definition),
    pluralInSentence(definition.type, definition),
  ]);
  expect(said).toEqual([
    ['Suchauftrag', 'Suchaufträge'],
    ['Rudi Zadu', 'Rudi Zadus'],
    ['open house', 'open houses'],
    ['Lieferant', 'Lieferanten'],
    ['partner', 'partners'],
  ]);
  expect(singularInSentence('company')).toBe('company');
});

test('a type that was named in small letters, as its key is, is headed as its name says', () => {
  expect(pluralLabel('machines', { type: 'machines', label: 'machines', labelSingular: 'machine' })).toBe('Machines');
  expect(pluralLabel('vessel', { type: 'vessel', label: 'vessel', labelSingular: 'vessel' })).toBe('Vessels');
});
