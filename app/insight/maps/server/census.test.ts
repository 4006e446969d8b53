import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { startCensus } from '../../../../services/stand-ins/census.ts';
import { testCensusKey } from '../shared/census.ts';
import { _acsRead } from './census.ts';

test('the newest release that is out answers, and each way of having no figures has its own words', async () => {
  const [app, census] = await Promise.all([startTestApp(features), startCensus({ zip: '10001', years: [2022] })]);
  onTestFinished(() => Promise.all([app.close(), census.close()]).then(() => {}));
  await app.saveConfig({ censusUrl: census.url });
  expect(await app.api(testCensusKey, { key: '' })).toMatchObject({ error: 'No Census key is set yet. Add yours in Settings.' });
  expect(await app.api(testCensusKey, { key: 'wrong' })).toMatchObject({ error: 'The Census API did not accept that key.' });
  expect(await app.api(testCensusKey, { key: 'census-key' })).toEqual({ ok: true, year: 2022 });

  await app.saveConfig({ censusApiKey: 'census-key' });
  census.received.length = 0;
  expect(await _acsRead(app, '10001-4411')).toMatchObject({
    year: 2022,
    people: 27_004,
    thin: false,
    income: { v: 92_500, moe: 6200, wide: false },
    rent: { v: 1710, wide: true },
    ownShare: 0.6,
    degreeShare: 0.4,
    commuteMin: 24,
  });
  expect(census.received.map(({ path }) => path)).toEqual(['/2022/acs/acs5']);
  expect([await _acsRead(app, '99999'), await _acsRead(app, 'Astoria')]).toEqual([{ none: 'nozcta', year: 2022 }, { none: 'nozip' }]);

  census.figures = { B01003_001E: '900', B15003_001E: '500', B15003_022E: '80', B19013_001E: '-666666666' };
  expect(await _acsRead(app, '10001')).toMatchObject({ thin: true, income: undefined, degreeShare: undefined, commuteMin: undefined });
  census.years = [];
  expect(await _acsRead(app, '10001')).toEqual({ none: 'noyear' });
});
