import { expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import '#core/page/ground.ts';

const types: Record<string, object> = { boat: { type: 'boat', label: 'Ferries', labelSingular: 'Ferry' } };
const boats = ['2026-01-02', '2026-03-01', '2026-02-01'].map((updatedAt, at) => ({
  type: 'boat',
  rec: { id: `b${at}`, name: `Boat ${at}`, updatedAt },
}));
const open = vi.fn();
vi.stubGlobal('_edtDef', (type: string) => types[type]);
vi.stubGlobal('_cmdkCache', { opps: [], leads: [{ id: 'l1', email: 'ann@x.example' }], custom: boats });
vi.stubGlobal('_openEntityPage', open);

type Row = Parameters<typeof on._cmdkRender>[0][number];
const row = (kind: string, label: string, sub = ''): Row => ({
  kind,
  of: label,
  icon: html``,
  label: html`${label}`,
  sub: html`${sub}`,
  run: () => undefined,
});
const words = (rows: Row[]): string[] => rows.map(({ label }) => label.text.replaceAll('&amp;', '&'));

const drawn: Row[][] = [];
document.body.innerHTML = '<input id="cmdkInput" value="">';
const field = document.querySelector('input') as HTMLInputElement;
await import('./index.ts');
expose({ _cmdkRender: (rows: Row[]) => void drawn.push(rows) });
await vi.waitFor(() => expect(on._zvPaletteOrder).toBeDefined());

test('the best answer leads wherever it comes from, weak ones are few, and the AI comes last', () => {
  const weak = Array.from({ length: 12 }, (_, at) => row('company', `Big Oak Lumber Trading ${at}`));
  const rows = [
    ...weak,
    row('ai', 'Ask zovira: bolt'),
    row('content', 'Bolts & nuts', 'note'),
    row('page', 'Bolt list'),
    row('company', 'Thunderbolt'),
    row('contact', 'Bolt'),
  ];
  const ordered = words(on._zvPaletteOrder(rows, ' BOLT '));
  expect(ordered.slice(0, 4)).toEqual(['Bolt', 'Bolt list', 'Bolts & nuts', 'Thunderbolt']);
  expect([ordered.length, ordered.at(-1)]).toEqual([10, 'Ask zovira: bolt']);
  expect(on._zvPaletteOrder(weak, 'bolt')).toHaveLength(10);
  const meant = [row('settings', 'Bolts of lightning'), row('page', 'Screws')].map((one) => ({ ...one, isMeant: true }));
  expect(words(on._zvPaletteOrder([...weak, ...meant.toReversed()], 'bolt')).slice(0, 2)).toEqual(['Screws', 'Bolts of lightning']);
  expect(on._zvPaletteOrder(rows, '')).toBe(rows);
  const atBolt = [row('contact', 'Ann Lee', 'Bolt'), row('company', 'Bolt')];
  expect(words(on._zvPaletteOrder(atBolt, 'When does Bolt renew?'))).toEqual(['Bolt', 'Ann Lee']);
});

test('a last name leads to the person, before what is named after them', () => {
  const rows = [row('showing', '7 Mill Court — Ana Whitfield'), row('boat', 'Whitfield ferry'), row('contact', 'Ana Whitfield')];
  expect(words(on._zvPaletteOrder(rows, 'whitf'))).toEqual(['Whitfield ferry', 'Ana Whitfield', '7 Mill Court — Ana Whitfield']);
});

test.each([
  ['apollo', 'Halden Pharma Wholesale', false],
  ['help', 'Crestvale Butchers', false],
  ['notes', 'Stanland Oysters', false],
  ['hpw', 'Halden Pharma Wholesale', true],
  ['hal whole', 'Halden Pharma Wholesale', true],
  ['marsvik seafod', 'Marsvik Seafood', true],
  ['crstvl', 'Crestvale Butchers', true],
])('a record that only holds the letters somewhere is not offered, a short or misspelt name is: "%s", %s', (term, name, isOffered) => {
  const company = row('company', name, `${name.replaceAll(' ', '').toLowerCase()}.example`);
  expect(on._zvPaletteOrder([company], term)).toHaveLength(Number(isOffered));
});

test('the name of a type lists its newest records, once each', () => {
  const given = [row('boat', 'BOAT 2'), row('ai', 'Ask zovira: ferr')];
  field.value = 'ferr';
  on._cmdkRender(given);
  expect(words(drawn[0] ?? [])).toEqual(['BOAT 2', 'Boat 1', 'Boat 0', 'Ask zovira: ferr']);
  drawn[0]?.[1]?.run();
  expect(open).toHaveBeenCalledWith('boat', 'b1');
  expect([words(on._zvPaletteTypeRows('lead', [])), on._zvPaletteTypeRows('fe', [])]).toEqual([['ann@x.example'], []]);
});
