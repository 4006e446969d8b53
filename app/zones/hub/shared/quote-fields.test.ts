import { expect, test } from 'vitest';
import { _qfTrim, mostQuoteFields, type QuoteFields, type QuoteGroup } from './quote-fields.ts';

const clean = (value: unknown, max: number): string => String(value ?? '').slice(0, max);

test('headings stand beside the questions they head, and none is left over', () => {
  const cases: [title: string, list: unknown[], groups: Partial<QuoteGroup>[], expected: QuoteFields][] = [
    ['headings only', ['## Size', '## Sites'], [], { fields: [], groups: [] }],
    [
      'headings in the list',
      ['## Size', 'Seats', ' ', null, '## ', '##', '## Sites', '## Where', 'Towns', '## Last'],
      [],
      {
        fields: ['Seats', 'Towns'],
        groups: [
          { label: 'Size', at: 0 },
          { label: 'Sites', at: 1 },
          { label: 'Where', at: 1 },
        ],
      },
    ],
    [
      'headings apart',
      ['Seats', '## Sites', 'Towns'],
      [
        { label: 'Sites', at: 1 },
        { label: 'Size' },
        { label: 'Past', at: 2 },
        { label: 'Odd', at: Number.NaN },
        { label: 'First', at: -3 },
      ],
      {
        fields: ['Seats', 'Towns'],
        groups: [
          { label: 'Size', at: 0 },
          { label: 'First', at: 0 },
          { label: 'Sites', at: 1 },
        ],
      },
    ],
  ];
  for (const [title, list, groups, expected] of cases) expect(_qfTrim(list, clean, undefined, groups), title).toEqual(expected);
});

test('a list that is cut says so', () => {
  const lines: string[] = [];
  const list = Array.from({ length: mostQuoteFields + 2 }, (_, at) => `Field ${at}`);
  expect(_qfTrim(list, clean, 'preview', [], (line) => lines.push(line)).fields).toHaveLength(mostQuoteFields);
  expect(lines).toEqual([`[room] preview dropped 2 quote metric field(s) — over the ${mostQuoteFields} cap`]);
});
