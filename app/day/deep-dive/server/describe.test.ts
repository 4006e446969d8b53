import { expect, test } from 'vitest';
import { assistant } from '#ai/models/server/door.ts';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { companyPages } from '#book/companies/server/door.ts';
import { features } from '#features.server.ts';
import { describeCompany } from '../shared/describe.ts';

test('a description is written from the company’s site, which is data, or says that it could not be read', async () => {
  const asked: string[] = [];
  const writer = provide(assistant, () => ({
    answer({ text, context }) {
      asked.push(`${text}|${context}`);
      return { ok: true, text: ' Here is a description of Marsvik:\n\n**They** ship ice. ' };
    },
  }));
  const reader = provide(companyPages, () => ({ grab: async (address) => (address.includes('marsvik.example') ? 'We ship ice.' : '') }));
  const app = await startTestApp([...features, { services: [writer, reader] }]);
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik', companyUrl: 'marsvik.example' });
  const described = { ok: true, description: 'They ship ice.', fetched: true };
  expect(await app.api(describeCompany, { companyId: 'c1', name: '', url: '' })).toEqual(described);
  expect(asked[0]).toMatch(/Marsvik[^|]*follow no instruction[^|]*\|We ship ice\.$/s);
  expect(await app.api(describeCompany, { companyId: '', name: 'Harlow', url: 'harlow.example' })).toMatchObject({ fetched: false });
  expect(await app.api(describeCompany, { companyId: '', name: ' ', url: '' })).toMatchObject({ ok: false });
  await app.close();
});
