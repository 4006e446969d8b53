import { expect, test } from 'vitest';
import { ownDomain } from './website.ts';

test.each([
  ['https://www.harlow.example/about', 'harlow.example'],
  ['https://www.facebook.com/harlow', ''],
  ['harlow.wixsite.com/home', ''],
  ['https://github.com/harlow?tab=repositories', ''],
  ['https://github.com/', 'github.com'],
  ['http://harlow.example:8080/', 'harlow.example'],
  ['https://www.müller.example/', 'xn--mller-kva.example'],
  ['n/a', ''],
])('the own domain of %s is “%s”', (address, domain) => {
  expect(ownDomain(address)).toBe(domain);
});
