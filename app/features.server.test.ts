import { expect, onTestFinished, test } from 'vitest';
import { actsOutside, faultOf, hostile, requestWith } from '#core/server/testing-requests.ts';
import { startTestApp } from '#core/server/testing.ts';
import { features } from './features.server.ts';

// It asks each of more than a thousand routes a dozen times.
test('every route answers what it was not made for with a sentence', { timeout: 400_000 }, async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  app.fetch = () => Promise.reject(new Error('nothing leaves the test'));
  await app.store.put('company', { id: 'Comp-1', companyName: 'Harlow' });
  const routes = features.flatMap((feature) => feature.routes ?? []).filter(({ path }) => !actsOutside.test(path));
  const faults = new Set<string>();
  for (const [index, route] of routes.entries()) {
    const ask = async (kind: Parameters<typeof hostile>[1], at: number): Promise<void> => {
      const fields = hostile(route.sent, kind, at);
      const { path, init } = requestWith(route, fields);
      const fault = await faultOf(() => app.request(path, init), kind === 'endless' ? 3000 : undefined);
      if (fault) faults.add(`${route.method} ${route.path}: ${fault} to ${JSON.stringify(fields).slice(0, 200)}`);
    };
    await Promise.all(Array.from({ length: 8 }, (_, at) => ask('odd', at * 7 + index)));
    await ask('wrong', index);
    await ask('endless', index);
  }
  expect([...faults]).toEqual([]);
  expect(Object.keys(Object.prototype)).toEqual([]);
});
