import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { mortgageRates } from '#insight/dashboards/shared/slots.ts';
import { startMortgageRates, type RateService } from '../../../../../services/stand-ins/mortgage-rates.ts';
import { _pmmsOnFrom } from '../../shared/rates.ts';
import { makeRates } from './rates.ts';

let app: TestApp;
let service: RateService;
beforeAll(async () => {
  service = await startMortgageRates('2026-02-05');
  app = await startTestApp(features);
  await app.saveConfig({ fredUrl: service.url, ffiecUrl: service.url });
});
afterAll(async () => {
  await app.close();
  await service.close();
});

test('this week’s rates stand with the APRs of the same week, and stay when the survey can’t be read', async () => {
  const read = (later = 0) => makeRates({ ...app, now: () => app.now() + later })._bzRates();
  const survey = { asOf: '2026-02-05', thirty: { rate: 6.85, prev: 6.84 }, fifteen: { rate: 6.15, prev: 6.14 } };
  const withAprs = {
    ...survey,
    thirty: { ...survey.thirty, apr: 6.95, aprPrev: 6.9 },
    fifteen: { ...survey.fifteen, apr: 6.25, aprPrev: 6.2 },
    arm5: { apr: 6.4, aprPrev: 6.3 },
  };
  expect(await app.api(mortgageRates, {})).toMatchObject({ ok: true, rates: { ...withAprs, aprAsOf: '2026-02-09' } });
  expect(await app.api(mortgageRates, {})).not.toHaveProperty('rates.arm7');

  service.adjustable = '';
  expect(await read()).not.toHaveProperty('arm5');
  service.weeks.push(['2026-02-12', 6.9, 6.2], ['2026-02-19', '.', '.']);
  expect(await read()).toMatchObject({ asOf: '2026-02-12', thirty: { rate: 6.9, prev: 6.85 }, aprPending: '2026-02-09' });
  expect(await read()).not.toHaveProperty('thirty.apr');

  const day = 24 * 3_600_000;
  let later = 0;
  const reader = makeRates({ ...app, now: () => Date.now() + later });
  const first = await reader._bzRates();
  const weeks = service.weeks.splice(0);
  later = 2 * day;
  expect(await reader._bzRates()).toBe(first);
  expect(await read()).toBeUndefined();
  service.weeks.push(...weeks);
});

test('the rate on a day is that of the latest survey before it', async () => {
  const rows = await makeRates(app)._pmmsSeries();
  const on = (day: string) => _pmmsOnFrom(rows, day);
  expect([on('2026-02-05'), on('2026-02-11'), on('2026-01-31')]).toEqual([
    { rate: 6.85, asOf: '2026-02-05' },
    { rate: 6.85, asOf: '2026-02-05' },
    { rate: 6.84, asOf: '2026-01-29' },
  ]);
  expect([on(''), on('1999-01-01')]).toEqual([undefined, undefined]);
});
