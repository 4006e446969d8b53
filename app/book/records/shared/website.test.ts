import { expect, test } from 'vitest';
import { ownDomain, websiteOf } from './website.ts';

test.each([
  ['https://www.harlow.example/about', 'harlow.example'],
  ['https://www.facebook.com/harlow', ''],
  ['harlow.wixsite.com/home', ''],
  ['https://github.com/harlow?tab=repositories', ''],
  ['https://github.com/', 'github.com'],
  ['http://harlow.example:8080/', 'harlow.example'],
  ['https://www.müller.example/', 'xn--mller-kva.example'],
  ['www.github.com', 'github.com'],
  ['n/a', ''],
])('the own domain of %s is “%s”', (address, domain) => {
  expect(ownDomain(address)).toBe(domain);
});

test('a page on a site that many share is the same one however its address is written', () => {
  const written = ['https://www.facebook.com/Harlow/', 'www.facebook.com/harlow', 'facebook.com/harlow?ref=page'];
  expect(written.map((url) => websiteOf({ url }))).toEqual(written.map(() => 'facebook.com/harlow'));
  const others = [
    'facebook.com/profile.php?id=1000',
    'facebook.com/profile.php?id=2000',
    'maps.google.com/?cid=1',
    'goo.gl/maps/a',
    'goo.gl/maps/b',
  ];
  expect(new Set(others.map((url) => websiteOf({ url }))).size).toBe(others.length);
});
