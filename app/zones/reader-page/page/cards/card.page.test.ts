import { expect, test } from 'vitest';
import '../style/cards.css';
import { cardInner, priceHtml } from './card.ts';

test('what has no address that leads somewhere is shown, and is no link', () => {
  const box = document.createElement('div');
  const drawn = (card: Parameters<typeof cardInner>[0]): string[] => {
    box.innerHTML = String(cardInner(card));
    return [...box.querySelectorAll('a')].map((link) => link.href);
  };
  const items = [{ label: 'Brochure, to come' }, { label: 'Terms', url: 'https://quill.example/terms' }];
  expect(drawn({ kind: 'links', items })).toEqual(['https://quill.example/terms']);
  expect(box.textContent).toContain('Brochure, to come');
  expect(drawn({ kind: 'schedule', calUrl: 'Ring me: 555 0100', note: 'Or https://quill.example/ann' })).toEqual([
    'https://quill.example/ann',
  ]);
  expect(box.textContent).toContain('555 0100');
});

test('a price shows on a phone, however long the address in its note', () => {
  const box = document.createElement('div');
  box.style.width = '300px';
  document.body.append(box);
  const note = 'Details: https://quill.example/products/loggers/x200-with-display';
  box.innerHTML = priceHtml([{ item: 'Logger', price: '€ 1.250,00', note }]).text;
  const table = box.querySelector('.zp-table')!;
  expect(table.scrollWidth).toBe(table.clientWidth);
  expect(table.querySelector('a')?.href).toBe(note.slice(9));
});
