import { expect, test } from 'vitest';
import type { LocalInsights } from '#packs/homes/shared/home-records.ts';
import { _liHtml, holdReading } from './around.ts';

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
