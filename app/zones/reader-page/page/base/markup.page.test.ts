import { expect, test } from 'vitest';
import { _linkify, avatar, dropPortrait } from './markup.ts';

test.each(['See <@@> now', '“@@”, he said', 'Open "@@".', 'At @@!', '(@@)'])('an address in %j leads where it says', (sentence) => {
  const address = 'https://quill.example/a?b=1&c';
  const box = document.createElement('div');
  box.innerHTML = _linkify(sentence.replace('@@', address)).text;
  expect([box.querySelector('a')?.getAttribute('href'), box.textContent]).toEqual([address, sentence.replace('@@', address)]);
});

test('a photo that its site refuses gives way to the initials', () => {
  const box = document.createElement('div');
  const draw = (): string => {
    box.innerHTML = avatar('Dana Castell', 'https://photos.example/gone.jpg').text;
    return box.textContent;
  };
  expect(draw()).toBe('');
  dropPortrait(box.querySelector('img')!);
  expect(draw()).toBe('DC');
});

test.each([
  ['Dr. med. Jürgen Groß', 'JG'],
  ['Dipl.-Ing. Ana de la Cruz', 'AC'],
  ['Müller, Anna', 'MA'],
  ['Dr. Oetker', 'DO'],
  ['ben.ash@quill.example', 'BA'],
  ['', '?'],
])('without a photo, %j shows as %s', (name, letters) => {
  expect(avatar(name).text).toContain(`>${letters}<`);
});
