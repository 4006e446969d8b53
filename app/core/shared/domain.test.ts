import { expect, test } from 'vitest';
import { _domainBrand } from './domain.ts';

test.each([
  ['https://www.Harlow.com/about', 'harlow.com', 'Harlow'],
  ['news.harlow-sons.co.uk', 'harlow-sons.co.uk', 'Harlow Sons'],
  ['mail.royal.nhs.uk', 'royal.nhs.uk', 'Royal'],
  ['co.uk', 'co.uk', 'Co'],
  ['mail.salem.k12.or.us', 'salem.k12.or.us', 'Salem'],
  ['k12.or.us', 'k12.or.us', 'K12'],
  ['harlow.onmicrosoft.com', 'harlow.onmicrosoft.com', 'Harlow'],
  ['dot.ca.gov', 'dot.ca.gov', 'Dot'],
  ['mail.ne.info', 'ne.info', 'Ne'],
  ['intranet', 'intranet', 'Intranet'],
  ['', '', ''],
])('%s belongs to %s, called %s', (given, dom, brand) => {
  expect(_domainBrand(given)).toEqual({ dom, brand });
});
