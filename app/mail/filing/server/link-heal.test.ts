import { expect, test } from 'vitest';
import { shortenUrls } from '../shared/links.ts';
import { heal } from './link-heal.ts';

const wrapped = (link: string): string =>
  `https://eu1.safelinks.protection.outlook.com/?url=${encodeURIComponent(link)}&data=${'x'.repeat(700)}`;

test('an imported text keeps its links whole and unwrapped, up to 600 characters', () => {
  expect(shortenUrls(`Plan<${wrapped(wrapped('https://a.example/b?c=1'))}> [cid1@x]`)).toBe('Plan https://a.example/b?c=1 ');
  expect(shortenUrls('Site<https://a.example>|Map<https://b.example>.')).toBe('Site https://a.example |Map https://b.example.');
  expect(shortenUrls('(www.a.example<http://www.a.example/>, b@a.example<mailto:b@a.example?subject=x>, 555 0148<tel:5550148>)')).toBe(
    '(http://www.a.example/, b@a.example, 555 0148)',
  );
  expect(shortenUrls(`(https://a.example/${'b'.repeat(700)})`)).toBe('(https://a.example/…)');
});

const anchors = (...labels: string[]): string =>
  labels.map((label) => `<a href='https://d.example/${label}'><b>The</b> ${label}</a>`).join('');
const stub = 'https://d.example/…';

test.each([
  ['by its label', `See the  Plan ${stub}`, anchors('offer', 'plan', 'map'), 'See the  Plan https://d.example/plan'],
  ['by its order', `${stub} and ${stub}`, anchors('offer', 'plan'), 'https://d.example/offer and https://d.example/plan'],
  ['written out', stub, '<p>At https://d.example/plan.</p>', 'https://d.example/plan'],
  ['never by a guess', `${stub} and ${stub}`, anchors('offer', 'plan', 'map'), `${stub} and ${stub}`],
])('a cut link is found %s', (_, text, html, healed) => expect(heal(text, html)).toBe(healed));
