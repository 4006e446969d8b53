import { expect, test, vi } from 'vitest';
import { itemsFor } from './context-menu.ts';

const nothing = {
  x: 1,
  y: 2,
  isEditable: false,
  selectionText: '',
  linkURL: '',
  mediaType: 'none',
  editFlags: { canCut: false, canCopy: false, canPaste: true },
  misspelledWord: '',
  dictionarySuggestions: [],
};

test.each([
  ['nothing', {}, []],
  ['a short text', { selectionText: 'Ann' }, ['copy']],
  ['a field', { isEditable: true }, ['cut -', 'copy -', 'paste', 'selectAll']],
  [
    'a word that is spelt wrong',
    { isEditable: true, misspelledWord: 'teh', dictionarySuggestions: ['the'] },
    ['the', 'separator', 'cut -', 'copy -', 'paste', 'selectAll'],
  ],
  ['a linked picture', { linkURL: 'https://x.example', mediaType: 'image' }, ['Copy link', 'separator', 'Copy picture']],
])('the right button on %s', (_, pressed, expected) => {
  const page = { replaceMisspelling: vi.fn(), copyImageAt: vi.fn() };
  const items = itemsFor({ ...nothing, ...pressed } as Parameters<typeof itemsFor>[0], page, vi.fn());
  expect(items.map(({ label, role, type, enabled }) => `${label ?? role ?? type}${enabled === false ? ' -' : ''}`)).toEqual(expected);
});
