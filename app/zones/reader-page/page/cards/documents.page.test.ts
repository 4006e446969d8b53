import { expect, test } from 'vitest';
import { documentsHtml, dsOpen } from './documents.ts';

test('a picture among the documents shows whole, and opens full size', () => {
  const drawing = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==';
  const place = document.createElement('div');
  place.innerHTML = documentsHtml([
    { label: 'Terms', url: 'https://quill.example/terms.pdf', image: drawing },
    { label: 'Drawing', image: drawing },
  ]).text;
  expect([...place.querySelectorAll('.zp-tile b, .zp-deck b')].map(({ textContent }) => textContent)).toEqual(['Drawing', 'Terms']);
  dsOpen(Number(place.querySelector<HTMLElement>('.zp-deck')?.dataset['deck']));
  expect(document.querySelector<HTMLImageElement>('dialog img')?.src).toBe(drawing);
});
