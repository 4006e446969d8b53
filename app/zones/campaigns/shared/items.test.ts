import { expect, test } from 'vitest';
import { lensOf } from './plan.ts';
import { guessProduct, items, lead, pickExamples, plainLead } from './items.ts';

test('a lead ends with a sentence that ends late, else at a word', () => {
  expect(lead('- One.\n* Two: • three', 40)).toBe('One.\nTwo: three');
  expect(lead('The pump runs. It never stops, ever.', 16)).toBe('The pump runs.');
  expect(lead('No. The pump runs on, and on', 22)).toBe('No. The pump runs on...');
  expect(lead('12345', 5)).toBe('12345');
});

test('what a mail quotes of the page has neither its marks nor its addresses, and names days as they are read', () => {
  const body =
    '## Now\n\n**Two** *cold* rooms, see [the guide](https://quill.example/g) and [Pricing](#Pricing).\n\n---\n> 2 * 3 doors by 2099-01-14';
  expect(plainLead(body, 200)).toBe('Now\n\nTwo cold rooms, see the guide and Pricing.\n\n2 * 3 doors by Jan 14, 2099');
});

test('an example of the same industry comes first, and order decides between equals', () => {
  const rows = [
    { label: 'Harbor', companyId: 'h' },
    { label: 'Frozen fish moved on time', companyId: 'x' },
    { label: 'Corvane', companyId: 'c' },
  ];
  const industryOf = (id: string): string => ({ h: 'Toys', c: 'frozen FISH' })[id] ?? '';
  expect(pickExamples(rows, 'Frozen fish', industryOf).map(({ label, matched }) => [label, matched])).toEqual([
    ['Corvane', true],
    ['Frozen fish moved on time', true],
  ]);
  expect(pickExamples(rows, '', industryOf).map(({ label, matched }) => [label, matched])).toEqual([
    ['Harbor', false],
    ['Frozen fish moved on time', false],
  ]);
});

test('a word that most industries have in their names tells of none', () => {
  const rows = [
    { label: 'Oil and gas', companyId: 'oil' },
    { label: 'A dairy', companyId: 'food' },
  ];
  const industryOf = (id: string): string => (id === 'oil' ? 'Oil and gas services' : 'Food');
  expect(pickExamples(rows, 'Food and beverage services', industryOf).map(({ label, matched }) => [label, matched])).toEqual([
    ['A dairy', true],
    ['Oil and gas', false],
  ]);
});

test('the product that a page names most is meant, and a lone product without being named', () => {
  const page = {
    content: {
      blocks: [
        { kind: 'overview', body: 'Coldline and the CL-9. Coldline!' },
        { kind: 'qa', body: 'Heat Heat Heat' },
      ],
    },
  };
  const [heat, cold] = [
    { id: 'p1', name: 'Heat' },
    { name: 'Cold', aliases: 'cl; Coldline' },
  ];
  expect(guessProduct(page, [heat, cold])).toBe('Cold');
  expect(guessProduct({}, [heat])).toBe('p1');
  expect(guessProduct({}, [heat, cold])).toBe('');
});

test('a section is read with its rows and without what is hidden', () => {
  const blocks = [
    {
      id: 'b',
      kind: 'tasks',
      rows: [
        { label: 'Sign', due: '2026-02-03' },
        { label: 'Call', due: '2026-01-03', done: true },
      ],
    },
    { kind: 'section', body: 'secret', hidden: true },
    // Nobody sees a section that was left as it came, so no mail may speak of it.
    { kind: 'overview', body: '' },
    { kind: 'tasks', title: 'Next', rows: [{ id: 't9', label: '', done: false }] },
  ];
  expect(items({ content: { blocks } })).toEqual([
    { key: 'b', kind: 'tasks', title: 'Mutual action plan', tab: '', source: 'Sign — by 2026-02-03\nCall — done', parts: ['Sign', 'Call'] },
  ]);
});

test('a role tells what its bearer cares about, also in German and French', () => {
  const roles = [
    'VP of Finance',
    'Leiterin Einkauf',
    'Geschäftsführer',
    'Vertriebsleiter',
    'Directeur technique',
    'Gérante',
    'Hausmeister',
  ];
  expect(roles.map(lensOf)).toEqual(['finance', 'purchasing', 'executive', 'sales', 'technical', 'executive', 'general']);
});
