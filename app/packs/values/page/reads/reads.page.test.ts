import { beforeEach, expect, test } from 'vitest';
import { serve } from '#core/page/testing.ts';
import type { OfferRead, PriceCheck } from '../../shared/home-reads.ts';

const read: OfferRead = {
  at: '2026-02-03T10:00:00Z',
  headline: 'Open at <low>.',
  listPrice: 500_000,
  opening: 480_000,
  openingPct: -4,
  target: 500_000,
  targetPct: 0,
  walkAway: 510_000,
  walkAwayPct: 2,
  stance: 'even',
  confidence: 'medium',
  why: ['It waits.'],
  leverage: [],
  risks: [],
  terms: [],
};
const check = {
  at: read.at,
  price: 500_000,
  expected: 450_000,
  offBy: 11.1,
  n: 4,
  where: '97103',
  since: '2025-02-03',
  sales: [],
} as unknown as PriceCheck;
const answers: { [path: string]: object } = {};
const { asked } = serve(answers);
const { _ofPaint, _ofRun, _ofState, hold, offerText } = await import('./written.ts');
const { _pcRun, holdCheck } = await import('./price.ts');

const key = 'on_market_x';
const words = (): string => document.body.textContent.replaceAll(/\s+/g, ' ').trim();
const soon = (): Promise<void> => new Promise((done) => setTimeout(done, 20));
beforeEach(() => {
  document.body.innerHTML = `<div id="ofBody_${key}"></div><div id="pcBody_${key}"></div>`;
});

test('a read is drawn once for each version; a failure keeps it and says why', async () => {
  hold(_ofState, key, 'on_market', 'x');
  _ofPaint(key);
  expect(words()).toBe('Not written yet.Work it out');
  Object.assign(answers, { '/api/offer-read': { ok: true, read }, '/api/offer-read/html': { ok: true, html: '<b>drawn</b>', read } });
  await _ofRun(key, true);
  expect(words()).toBe('Drawing…');
  await expect.poll(words).toBe('drawnWork it out againCopy');
  _ofPaint(key);
  await soon();
  expect(asked.filter(({ path }) => path === '/api/offer-read/html')).toHaveLength(1);

  answers['/api/offer-read'] = { ok: false, error: 'This listing has no price yet.' };
  await _ofRun(key, true);
  expect(words()).toBe('This listing has no price yet.Try again');
  expect(_ofState[key]?.read).toEqual(read);
});

test('the copied text names each price against the list price and leaves out empty lists', () => {
  expect(offerText(read)).toBe(
    'Open at <low>.\n\nOpen at $480,000 (-4% vs list)\nAim for $500,000 (0%)\nWalk away above $510,000 (+2%)\nList price $500,000\n\nWhy these numbers:\n- It waits.',
  );
});

test('an answer without a check keeps the one that is shown', async () => {
  holdCheck(key, 'on_market', 'x', check);
  answers['/api/price-check'] = { ok: true, none: 'Too few sales around it are known.' };
  await _pcRun(key, true);
  expect(words()).toMatch(/^Too few sales.*Look again.*\$450,000.*11\.1% over/);
});
