import { expect, test } from 'vitest';
import { _linkify } from './markup.ts';

test.each(['See <@@> now', '“@@”, he said', 'Open "@@".', 'At @@!', '(@@)'])('an address in %j leads where it says', (sentence) => {
  const address = 'https://quill.example/a?b=1&c';
  const box = document.createElement('div');
  box.innerHTML = _linkify(sentence.replace('@@', address)).text;
  expect([box.querySelector('a')?.getAttribute('href'), box.textContent]).toEqual([address, sentence.replace('@@', address)]);
});
