import { expect, test } from 'vitest';
import type { Block } from '#zones/hub/shared/blocks.ts';
import { _roomBlocksFromLegacy, agendaText, projection, startWith } from './blocks.ts';
import type { Prefill } from './routes.ts';
import { laidOver, reusable } from './templates.ts';
import { _roomDefaultTitle } from './title.ts';
import { typedTeam } from './typed-team.ts';

test('what is hidden, or written for readers who have left, is published nowhere', () => {
  const { blocks, ...fixed } = projection(
    [
      { kind: 'section', body: 'secret', hidden: true },
      { kind: 'section', body: 'secret', audIds: ['gone'] },
      { kind: 'overview', body: 'secret', audIds: ['elin', 'gone'] },
      { id: 'plan', kind: 'tasks', title: 'secret', rows: [{ label: 'secret' }], autoOff: ['call-1'], hidden: true },
    ],
    ['elin'],
  );
  expect(blocks).toEqual([
    { kind: 'overview', body: 'secret', audIds: ['elin'] },
    { id: 'plan', kind: 'tasks', rows: [], autoOff: ['call-1'], audIds: [] },
  ]);
  expect(JSON.stringify(fixed)).not.toContain('secret');
});

test('questions for the reader bear a heading that speaks to them, unless the seller wrote one', () => {
  const titles = [undefined, 'Ask them', 'Your site'].map((title) => ({ kind: 'form', title, body: 'How many doors?' }));
  expect(projection(titles, []).blocks?.map(({ title }) => title)).toEqual(['Our questions', 'Our questions', 'Your site']);
});

test('a row that was begun and left is not published', () => {
  const rows = [
    { item: 'Sensor', price: '€ 90' },
    { item: '', price: '', note: '' },
    { id: 't1', label: '', done: false },
  ];
  expect(projection([{ kind: 'pricing', rows }], []).blocks).toMatchObject([{ rows: [{ item: 'Sensor' }] }]);
});

test('a template shows other customers nothing of the one whose page it was made from', () => {
  const projects = (label: string) => ({
    kind: 'links',
    made: { as: 'projects', hash: '' },
    rows: [{ label, url: `https://${label}.example` }],
  });
  const template = reusable([
    {
      kind: 'pricing',
      rows: [{ item: 'Setup' }, { item: 'secret', ofAccount: true }],
      quoteLabel: 'secret.pdf',
      quoteLocked: true,
      oppName: 'secret',
    },
    { kind: 'docs', rows: [{ label: 'Deck' }, { label: 'secret.pdf' }, { label: 'secret plan', ofAccount: true }] },
    { kind: 'tasks', rows: [{ label: 'Sign' }, { label: 'Approve secret', made: 'x' }], brought: ['secret'], showUntil: 'secret' },
    { kind: 'notes', title: 'secret call', callIds: ['secret'], body: 'secret' },
    { kind: 'schedule', rows: [{ label: 'secret Tuesday' }], calUrl: 'https://quill.example/meet' },
    projects('secret'),
  ]);
  expect(JSON.stringify(template)).not.toContain('secret');
  const shown = (held: Block[]) => laidOver(held, template).map(({ kind, rows }) => [kind, rows?.map(({ item, label }) => item ?? label)]);
  const own = [
    ['pricing', ['Setup']],
    ['docs', ['Deck']],
    ['tasks', ['Sign']],
    ['notes', undefined],
    ['schedule', []],
  ];
  expect(shown([])).toEqual(own);
  expect(shown([projects('roof')])).toEqual([...own, ['links', ['roof']]]);
});

test('an agenda reads after its publish as it was typed', () => {
  const agenda = [
    { time: '', label: 'Welcome', who: '' },
    { time: '9:00', label: 'Tour', who: '' },
    { time: '', label: 'Prices', who: 'Ann' },
  ];
  expect(agendaText({ agenda })).toBe('Welcome\n9:00 | Tour\n | Prices | Ann');
});

test('each block of a new zone can be told from the others, also those of a template', () => {
  const begun = startWith(_roomBlocksFromLegacy({}), [{ kind: 'overview', body: 'Homes' }, { kind: 'bz_homes' }]);
  expect(begun.map(({ kind }) => kind)).toEqual(['overview', 'contacts', 'bz_homes']);
  expect(new Set(begun.map(({ id }) => id || 'none')).size).toBe(3);
});

test('a zone without blocks is published again with what it held', () => {
  const held = {
    overview: 'Welcome',
    sections: [{ title: 'Why', body: 'Cold' }],
    tasks: [{ id: 't1', label: 'Sign' }],
    docs: [{ label: 'Terms', url: 'https://quill.example/terms' }],
    updates: [{ at: '2026-02-03', text: 'New price' }],
    qa: [{ q: 'When?', a: 'Soon' }],
    showContacts: false,
  };
  expect(projection(_roomBlocksFromLegacy(held), [])).toMatchObject(held);
});

test.each([
  ['', 'P × M × X × Y × Z'],
  ['P × Ann', 'P × M × X × Y × Z'],
  ['P × Ann · M', 'P × M × X × Y × Z'],
  ['The pilot', 'The pilot'],
  ['Old P × M × X', 'P × M × X'],
  ['Old P × us', 'Old P × us'],
])('a zone saved as "%s" is titled "%s"', (title, shown) => {
  const partnerRoster = ['X', 'm', 'Y', 'X', 'Z', 'W'].map((org) => ({ org })) as Prefill['partnerRoster'];
  const parties = { company: { id: 'c', name: 'P' }, sharedBy: { name: 'Ann', company: 'M' }, partnerRoster };
  expect(
    _roomDefaultTitle({ ...parties, room: { id: 'r', title, content: { companyName: title.startsWith('Old') ? 'Old P' : 'P' } } }),
  ).toBe(shown);
});

test.each([
  ['Ann Lee | VP Sales | ann@quill.example', [['Ann Lee', 'VP Sales', 'ann@quill.example']]],
  ['Ann Lee | ann@quill.example', [['Ann Lee', '', 'ann@quill.example']]],
  ['Ann Lee, VP Sales, ann@quill.example', [['Ann Lee', 'VP Sales', 'ann@quill.example']]],
  [
    '"Lee, Ann" <ann@quill.example>, Ben <ben@quill.example>',
    [
      ['Ann Lee', '', 'ann@quill.example'],
      ['Ben', '', 'ben@quill.example'],
    ],
  ],
  ['ann@quill.example\n\n', [['ann@quill.example', '', 'ann@quill.example']]],
  ['Lee, Ann', [['Lee, Ann', '', '']]],
  [' | VP Sales |', []],
])('teammates typed as "%s" are on the page, each with their address', (typed, read) => {
  expect(typedTeam(typed).map(({ name, role, email }) => [name, role, email])).toEqual(read);
});
