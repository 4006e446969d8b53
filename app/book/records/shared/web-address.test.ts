import { expect, test } from 'vitest';
import { normalizeLinkedinUrl, normalizeUrl, shownHost, wholeAddress } from './web-address.ts';

test.each([
  ['example.com/about', 'https://www.example.com/about'],
  ['http://shop.example.com', 'https://shop.example.com'],
  ['HTTP://Example.com', 'https://www.Example.com'],
  ['WWW.example.com', 'https://WWW.example.com'],
  ['localhost:3000', 'https://localhost:3000'],
  ['example.com?a=1.5', 'https://example.com?a=1.5'],
  ['  ', ''],
  ['müller.example', 'https://www.müller.example'],
  ['n/a', ''],
  ['info@harlow.example', ''],
  ['None.', ''],
  ['see below: a.b', ''],
  [undefined, ''],
])('%s can be followed as %s', (typed, address) => {
  expect(normalizeUrl(typed)).toBe(address);
});

test.each([
  ['youtu.be/a1 ', 'https://youtu.be/a1'],
  ['<https://meet.example/a1>', 'https://meet.example/a1'],
  ['http://example.com', 'http://example.com'],
  ['/files/a.pdf', '/files/a.pdf'],
  ['Not yet', 'Not yet'],
  ['@riders', '@riders'],
  ['a@b.example', 'mailto:a@b.example'],
  ['tel:555', 'tel:555'],
])('%s leads to %s', (typed, address) => {
  expect(wholeAddress(typed)).toBe(address);
});

test.each([
  ['marsvik-seafood', 'https://www.linkedin.com/company/marsvik-seafood'],
  ['/in/ada', 'https://www.linkedin.com/in/ada'],
  ['linkedin.com/company/x', 'https://www.linkedin.com/company/x'],
  ['http://uk.linkedin.com/in/ada', 'https://uk.linkedin.com/in/ada'],
  [' ', ''],
])('%s on LinkedIn is %s', (typed, address) => {
  expect(normalizeLinkedinUrl(typed, 'company')).toBe(address);
});

test('a site is shown with its umlauts, and without the page', () => {
  expect(shownHost('https://www.müller.example/über uns?a=1')).toBe('www.müller.example');
});
