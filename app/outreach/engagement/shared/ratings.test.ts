import { expect, test } from 'vitest';
import { _depthRating, _powerRating, _powerTier, _ratingFromMetrics } from './ratings.ts';

test.each([
  [{ daysSinceLastTouch: 3 }, '—', null, 'No logged communication yet.'],
  [{ outbound: 3 }, 'F', 6, 'All outreach is one-directional — no replies, texts, or meetings yet.'],
  [{ outbound: 13 }, 'F', 25, 'All outreach is one-directional — no replies, texts, or meetings yet.'],
  [{ outbound: 26, inbound: 14, daysSinceLastTouch: 0 }, 'B', 73, 'Active back-and-forth (14 replies).'],
  [{ activities: 1, meetings: 1, daysSinceLastTouch: 5 }, 'B', 65, 'Active back-and-forth (1 meeting).'],
  [
    { outbound: 40, activities: 1, meetings: 1, daysSinceLastTouch: 200 },
    'D',
    42,
    'A meeting happened (1 meeting) but two-way traction is still thin, and cooling.',
  ],
  [
    { outbound: 6, inbound: 3, activities: 3, meetings: 1, daysSinceLastTouch: 40 },
    'B',
    67,
    'Active back-and-forth (1 meeting + 3 replies + 2 text/calls), cooling lately.',
  ],
])('%o rates %s', (metrics, letter, score, reason) => {
  expect(_ratingFromMetrics(metrics)).toEqual({ letter, score, reason });
});

test('an account is known as deeply as many of its people are', () => {
  expect([0, 1, 5, 8, 20].map((engaged) => _depthRating(engaged, 20).score)).toEqual([12, 45, 88, 96, 96]);
  expect([_depthRating(2, 5).label, _depthRating(0, 1).label, _depthRating(0, 0)]).toEqual([
    '2 of 5 contacts engaged',
    'No contacts engaged yet',
    { letter: '—', score: null, label: 'No contacts on account' },
  ]);
});

test.each([
  [5, 'Geschäftsführer|Geschaeftsfuehrerin|Inhaber|PDG|Directrice générale|Gérant|Director General|Titolare|Mitglied des Vorstands'],
  [4, 'Einkaufsleiterin|Leiter Einkauf|IT-Leiter|Prokurist'],
  [3, 'Directeur Achats|Direttore vendite'],
  [2, 'Teamleiter|Responsabile Acquisti|Jefe de Compras'],
  [1, 'Assistentin der Geschäftsführung|Assistante de direction|Sekretariat Geschäftsführung|Einkäufer|Sachbearbeiter'],
])('in lists from abroad, tier %i are %s', (tier, titles) => {
  for (const title of titles.split('|')) expect(_powerTier(title).tier, title).toBe(tier);
});

test('power is read from the title, and a role that the user sells to counts more', () => {
  const titles = [
    'President & CEO',
    'Managing Partner',
    'Vice President of Sales',
    'VP, Sales',
    'Chief of Staff',
    'General Manager',
    'Team Lead',
    'Buyer',
    ' ',
    'Co-Founder',
    'Vice-President',
    'Product Owner',
    'Executive Assistant to the CEO',
    'Partner Manager',
    'C.E.O.',
    'CEO|Founder',
    'Buyer (VP)',
    'EA to the CEO',
    'Chief of Staff to the CEO',
  ];
  expect(titles.map((title) => _powerTier(title).tier)).toEqual([5, 5, 4, 4, 4, 3, 2, 1, 0, 5, 4, 1, 1, 2, 5, 5, 4, 1, 4]);
  const scores = (wanted: string): number[] =>
    ['CEO', 'VP Sales', 'Director', 'Manager'].map((title) => _powerRating(title, { targetPersona: wanted }).score);
  expect([scores('decision-makers'), scores('sales managers'), scores('')]).toEqual([
    [99, 82, 62, 48],
    [95, 78, 66, 54],
    [95, 78, 62, 48],
  ]);
});
