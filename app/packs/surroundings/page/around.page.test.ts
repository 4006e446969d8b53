import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { serve } from '#core/page/testing.ts';
import type { LocalInsights } from '#packs/homes/shared/home-records.ts';
import { _liCopy, _liFetchRich, _liHtml, holdReading } from './around.ts';

const reading = (at: string, none = ''): LocalInsights => ({ at, errors: {}, stale: {}, crime: { none } });
const shown = (): string => String(_liHtml('card'));

test('a card shows the latest reading of the home that its listing stands for, and why a key was turned down', () => {
  holdReading('card', 'on_market', 'L', 'elm', reading('2026-02-03', 'That key was not accepted.'));
  expect(shown()).toMatch(/That key was not accepted\..*FBI key/s);
  holdReading('card', 'on_market', 'L', 'elm', reading('2026-01-01', 'An older key.'));
  expect(shown()).toContain('That key');
  holdReading('card', 'on_market', 'L', 'oak', null);
  expect(shown()).toContain('Nothing was read around this home yet.');
});

test('of an address that was corrected the card shows nothing that was read around the old one, and says why nothing is copied', async () => {
  const error = 'This was read around another address.';
  const { answers } = serve({ '/api/local-insights/html': { ok: true, html: '<p>Two schools</p>', subject: '' } });
  const told = vi.fn();
  on.showToast = told;
  const ins = reading('2026-02-03');
  holdReading('card', 'property', 'ash', 'ash', ins);
  await _liFetchRich('card');
  expect(shown()).toContain('Two schools');
  answers['/api/local-insights/html'] = { ok: false, error };
  holdReading('card', 'property', 'ash', 'ash', ins, true);
  expect(shown()).not.toContain('Two schools');
  await _liFetchRich('card');
  expect(shown()).toContain(error);
  await _liCopy('card', document.createElement('button'));
  expect(told).toHaveBeenCalledWith(expect.objectContaining({ msg: error }));
});
