import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { startCensus } from '../../../../services/stand-ins/census.ts';
import { testCensusKey } from '../shared/census.ts';
import { readCensus } from './census.ts';

test('the newest release that is out answers, and a wrong key or an unknown area is told in words', async () => {
  const [app, census] = await Promise.all([startTestApp(features), startCensus({ zip: '10001', years: [2022] })]);
  onTestFinished(() => Promise.all([app.close(), census.close()]).then(() => {}));
  await app.saveConfig({ censusUrl: census.url });
  expect(await app.api(testCensusKey, { key: '' })).toMatchObject({ error: 'No Census key is set yet. Add yours in Settings.' });
  expect(await app.api(testCensusKey, { key: 'wrong' })).toMatchObject({ error: 'The Census Bureau does not accept this key.' });
  expect(await app.api(testCensusKey, { key: 'census-key' })).toEqual({ ok: true, year: 2022 });

  await app.saveConfig({ censusApiKey: 'census-key' });
  census.received.length = 0;
  expect(await readCensus(app, '10001', ['B01003_001E'])).toMatchObject({ figures: { B01003_001E: '27004' } });
  expect(census.received.map(({ path }) => path)).toEqual(['/2022/acs/acs5']);
  expect([await readCensus(app, '99999', ['B01003_001E']), await readCensus(app, '', [])]).toMatchObject([
    { none: 'nozcta', year: 2022 },
    { none: 'nozip' },
  ]);
});
