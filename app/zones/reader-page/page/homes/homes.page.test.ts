import { expect, test } from 'vitest';
import { html } from '#core/page/html.ts';
import type { HomeCard } from '#packs/homes/shared/home-card.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { zone } from '../base/state.ts';
import { openAddressedPage } from '../navigation.ts';
import { homesSection } from './homes.ts';

const home = (id: string, fit: 'high' | 'low'): HomeCard =>
  ({
    id,
    label: `${id} Street`,
    price: '$400,000',
    status: 'Active',
    town: 'Cedar',
    state: 'OR',
    sub: '',
    facts: [],
    fit,
  }) as unknown as HomeCard;
function shown(kind: 'bz_fits' | 'bz_listings', payload: Partial<ZonePayload>, kinds = ['bz_fits', 'bz_listings']): string {
  zone.PAYLOAD = { ...payload, blocks: kinds.map((each) => ({ id: each, kind: each })) } as ZonePayload;
  const place = document.createElement('div');
  place.innerHTML = html`${homesSection({ id: kind, kind })}`.text;
  return place.textContent.replace(/\s+/g, ' ').trim();
}

test('no section of a buyers’ page is empty, nor denies a fitting home that the agent lists', () => {
  const listings = [home('Elm', 'high'), home('Oak', 'low')];
  expect(shown('bz_fits', { listings })).toBe('What fits is among the listings on this page: Elm Street.');
  expect(shown('bz_fits', { listings }, ['bz_fits'])).toMatch(/^(?!.*Oak).*Strong fit.*Elm Street/);
  expect(shown('bz_fits', { listings: listings.slice(1) })).toContain('No home fits yet.');
  expect(shown('bz_listings', {})).toBe('No listings at the moment.');
});

test('a link from a mail opens its section, by its id or its kind, whatever the agent called it', () => {
  const blocks = [
    { id: 'a', kind: 'bz_history', title: 'Our days' },
    { id: 'b', kind: 'section', title: 'First' },
    { id: 'c', kind: 'section', title: 'Second' },
  ];
  zone.PAYLOAD = { blocks } as unknown as ZonePayload;
  zone.drawn.panes = ['Our days', 'First', 'Second'].map((label) => ({ key: `sec-${label}`, label }));
  const opened = ['bz_fits', 'bz_history', 'c'].map((section) => {
    location.hash = `#section=${section}`;
    openAddressedPage();
    return zone.active;
  });
  location.hash = '';
  expect(opened).toEqual(['', 'sec-Our days', 'sec-Second']);
});

test('why a home fits tells buyers what its size and town do not', () => {
  const why = ['in Cedar', '3 beds', '1,650 sq ft', 'in the price range', 'has: a fenced yard', 'not seen: a garage'];
  const fits = [{ ...home('Elm', 'high'), sub: '3 bd · 1,650 sq ft', why }];
  expect(shown('bz_fits', { fits })).toContain('Cedar, OR · 3 bd · 1,650 sq ft in the price range · a fenced yard ☆ Star');
});
