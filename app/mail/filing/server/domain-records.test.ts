import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { saveType } from '#book/records/shared/type-routes.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { domainRecords } from '../shared/domain-records.ts';

test('a mail domain finds the partner or the user’s own record that claims it, by its site or by its name', async () => {
  const app = await startTestApp(features);
  await app.api(saveType, { type: 'venue', label: 'Venues', labelSingular: 'Venue' });
  await app.store.put(tableName('partner'), { id: 'p1', name: 'Fernway', website: 'https://www.fernway.example/about' });
  await app.store.put(tableName('venue'), { id: 'v1', name: 'Fernway Exp' });
  await app.store.put(tableName('venue'), { id: 'v2', name: 'A.B. Co' });
  await app.store.put(tableName('venue'), { id: 'v3', name: 'H P' });
  await app.store.put(tableName('venue'), { id: 'v4', name: 'Outlook Hall' });
  const domains = [
    'outlook.com',
    'fernway.example',
    'fernway.io',
    'fernwayexperience.com',
    'fernw.com',
    'fern.com',
    'abco.com',
    'hp.com',
    'fernway',
  ];
  const answer = await app.api(domainRecords, { domains });
  expect(domains.map((domain) => answer.ok && answer.records[domain]?.id)).toEqual([
    undefined,
    'p1',
    'p1',
    'v1',
    'v1',
    undefined,
    'v2',
    undefined,
    undefined,
  ]);
  expect(answer).toMatchObject({ records: { 'abco.com': { type: 'venue', singular: 'Venue', name: 'A.B. Co' } } });
  await app.close();
});
