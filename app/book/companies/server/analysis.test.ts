import { expect, test } from 'vitest';
import { type Asked, assistant, recordContext, type Said } from '#ai/models/server/door.ts';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { analyzeCompany, companyAnalysis } from '../shared/analysis.ts';
import { answerAnalysis } from './analysis.ts';

test('how well an account fits is looked at when asked for, and then kept on it', async () => {
  const said: Said[] = [
    { ok: true, text: 'Here:\n{"grade":"b+","score":"71.6","findings":["Size: two\\nsites",""]}' },
    { ok: true, text: '{"grade":"B"}' },
    { ok: false, error: 'No credit is left.' },
    { ok: true, text: '{"grade":"Grade: A (excellent)","score":"8.5/10","findings":[{"label":"Need","text":"a cold room"}]}' },
    { ok: true, text: '{"grade":"A","score":85,"findings":"- **Need:** a cold room\\n- Size: two sites"}' },
  ];
  const asked: Asked[] = [];
  const services = [
    provide(assistant, () => ({ answer: (question: Asked) => (asked.push(question), said.shift()!) })),
    provide(recordContext, () => async (type, id) => `${type} ${id}`),
  ];
  const app = await startTestApp([{ services, routes: answerAnalysis }]);
  const lighthouse = { mobile: { performance: 0.49, seo: 0.9 }, desktop: { error: 'too slow' } };
  await app.store.put('company', { id: 'sea', lighthouse });
  expect(await app.api(analyzeCompany, { companyId: 'sea' })).toMatchObject({
    ok: false,
    error: expect.stringContaining('target customer'),
  });
  const before = {
    ok: true,
    fit: '',
    analyzedAt: '',
    lighthouse: { hasData: true, mobile: { performance: 49, seo: 90, accessibility: null }, desktop: { performance: null } },
  };
  expect(await app.api(companyAnalysis, { companyId: 'sea' })).toMatchObject(before);

  await app.saveConfig({ aiPersona: { targetCustomer: 'Cold stores' } });
  const fit = { icpGrade: 'B+', icpScore: 72, fit: 'Size: two sites' };
  expect(await app.api(analyzeCompany, { companyId: 'sea' })).toEqual({ ok: true, ...fit });
  expect(asked[0]).toMatchObject({ text: expect.stringContaining('Cold stores'), context: 'company sea' });
  for (const error of ['could not be read', 'No credit'])
    expect(await app.api(analyzeCompany, { companyId: 'sea' })).toMatchObject({ ok: false, error: expect.stringContaining(error) });
  expect(await app.api(companyAnalysis, { companyId: 'sea' })).toMatchObject({ ...fit, analyzedAt: expect.stringMatching(/^20/) });
  expect(await app.api(analyzeCompany, { companyId: 'sea' })).toMatchObject({ icpGrade: 'A', icpScore: 85, fit: 'Need: a cold room' });
  expect(await app.api(analyzeCompany, { companyId: 'sea' })).toMatchObject({ fit: 'Need: a cold room\nSize: two sites' });
  await app.close();
});
