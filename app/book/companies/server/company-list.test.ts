import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';

test('a side sees its own companies, and who holds the list already gets no rows', async () => {
  const app = await startTestApp(features);
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood', companyUrl: 'https://www.marsvik.example/en' });
  await app.store.put('company', { id: 'c2', name: 'Corner Bakery', space: 'life' });
  const first = await app.request('/api/company-list?mode=work');
  expect(await first.json()).toEqual({
    ok: true,
    companies: [{ id: 'c1', name: 'Marsvik Seafood', domain: 'marsvik.example', url: 'https://www.marsvik.example/en' }],
  });
  const again = (): Promise<Response> =>
    app.request('/api/company-list?mode=work', { headers: { 'if-none-match': first.headers.get('etag') ?? '' } });
  expect((await again()).status).toBe(304);
  await app.store.remove('company', 'c1');
  expect(await (await again()).json()).toEqual({ ok: true, companies: [] });
  await app.close();
});
