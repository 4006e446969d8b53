import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { undoEnrich } from '../shared/enrich-undo.ts';

test('an enrichment is taken back but for what was changed since', async () => {
  const app = await startTestApp(features);
  const filled = { companyIndustry: 'Tools', companyRevenue: '$1.2M', companyUrl: 'https://harlow.example' };
  await app.store.put('company', { id: 'c1', companyName: 'Harlow', ...filled });
  await app.store.patch('company', 'c1', { companyIndustry: 'Hand tools' });
  expect(await app.api(undoEnrich, { companyId: 'c1', filled })).toEqual({
    ok: true,
    cleared: ['companyRevenue', 'companyUrl'],
    kept: ['companyIndustry'],
  });
  expect(app.store.get('company', 'c1')).toMatchObject({ companyIndustry: 'Hand tools', companyRevenue: '', companyUrl: '' });
  await app.close();
});
