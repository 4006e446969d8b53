import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { frameWeather, frameWhere } from '../shared/frame.ts';
import { themes } from './index.ts';

test('the sky is placed by the homes on file, and one far away does not move it', async () => {
  const app = await startTestApp([themes]);
  const home = tableName('property');
  expect(await app.api(frameWhere, {})).toMatchObject({ ok: false });
  const points = [{ lat: 45.5, lon: -122.6 }, { latitude: 45.6, longitude: -122.7 }, { lat: -33.8, lng: 151.2 }, { lat: 0, lon: 0 }, {}];
  for (const [id, point] of points.entries()) await app.store.put(home, { id: String(id), ...point });
  expect(await app.api(frameWhere, {})).toEqual({ ok: true, lat: 45.5, lon: -122.6, source: 'homes' });
  await app.close();
});

test('the weather comes from the service in the settings, which is told the place only roughly', async () => {
  const asked: string[] = [];
  const service = createServer((request, response) => {
    asked.push(request.url ?? '');
    response
      .writeHead(asked.length > 1 ? 500 : 200)
      .end(asked.length > 1 ? 'down' : '{"current":{"temperature_2m":20,"weather_code":3,"cloud_cover":0}}');
  }).listen(0, '127.0.0.1');
  const app = await startTestApp([themes]);
  await app.saveConfig({ openMeteoUrl: `http://127.0.0.1:${(service.address() as AddressInfo).port}/v1/` });
  const place = { lat: 45.5231, lon: -122.6765 };
  expect(await app.api(frameWeather, place)).toEqual({ ok: true, temp: 20, code: 3, cloud: 0 });
  expect(asked[0]).toMatch(/^\/v1\/forecast\?latitude=45\.5&longitude=-122\.7&/);
  expect(await app.api(frameWeather, place)).toMatchObject({ ok: false, error: expect.stringContaining('can’t be reached') });
  expect(await app.api(frameWeather, { lat: 91, lon: 0 })).toMatchObject({ ok: false });
  await app.close();
  service.close();
});
