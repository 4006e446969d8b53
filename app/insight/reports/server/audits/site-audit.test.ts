import { expect, test } from 'vitest';
import { auditSite } from '#book/companies/shared/analysis.ts';
import { startTestApp } from '#core/server/testing.ts';
import { startStandIn } from '../../../../../services/stand-ins/stand-in.ts';
import { reports } from '../index.ts';

test('a website is audited on a phone and on a desktop, and what could be measured is kept', async () => {
  const categories = { performance: { score: 0.914 }, seo: { score: null } };
  const pageSpeed = await startStandIn([
    [
      /^GET \/runPagespeed$/,
      ({ query }) =>
        query.get('strategy') === 'mobile'
          ? { json: { lighthouseResult: { categories } } }
          : { status: 500, json: { error: { message: 'Too slow' } } },
    ],
  ]);
  const app = await startTestApp([reports]);
  await app.store.put('company', { id: 'sea' });
  const site = { entityType: 'company', entityId: 'sea', url: 'sea.example' };
  expect(await app.api(auditSite, site)).toMatchObject({ ok: false, error: expect.stringContaining('key') });
  await app.saveConfig({ psiApiKey: 'k', pageSpeedUrl: pageSpeed.url });
  expect(await app.api(auditSite, { ...site, url: ' ' })).toMatchObject({ ok: false });
  expect(await app.api(auditSite, site)).toEqual({ ok: true });
  expect(pageSpeed.received[0]?.query.getAll('category')).toHaveLength(4);
  expect(app.store.get('company', 'sea')?.lighthouse).toMatchObject({
    url: 'https://sea.example/',
    mobile: { performance: 91, seo: null },
    desktop: { error: 'Too slow' },
  });
  await pageSpeed.close();
  await app.close();
});
