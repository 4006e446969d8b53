import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { chromium, findProgram } from '#core/server/platform/programs.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import type { StandIn } from '../../../../services/stand-ins/stand-in.ts';
import { report, startPageSpeed } from '../../../../services/stand-ins/page-speed.ts';
import { auditSite, companyAnalysis, scoresOf } from '#book/companies/shared/analysis.ts';
import { features } from '#features.server.ts';
import {
  auditCompany,
  auditedCompanies,
  bulkDoneLine,
  latestAudit,
  runAudits,
  saveAuditDomains,
  stopAudits,
} from '../shared/audit-runs.ts';
import { runAudit, runAuditLocal, runAuditPool } from './runner.ts';

const deadReport = {
  lighthouseResult: { categories: {}, audits: {}, runtimeError: { code: 'ERRORED_DOCUMENT_REQUEST', message: 'Status code: 404' } },
};
const sites = {
  'https://sea.example': (strategy: string) =>
    strategy === 'mobile'
      ? { json: report({ performance: 0.914, seo: null }) }
      : { status: 500, json: { error: { message: 'Unable to process request' } } },
  'https://shop.sea.example': { json: report({ performance: 0.01, seo: 0.01 }) },
  'https://dead.example': { json: deadReport },
  'https://busy.example': { status: 429, bytes: Buffer.from('Slow down') },
};

async function start(): Promise<{ app: TestApp; pageSpeed: StandIn }> {
  const pageSpeed = await startPageSpeed('k', sites);
  const app = await startTestApp(features);
  onTestFinished(async () => {
    await pageSpeed.close();
    await app.close();
  });
  await app.saveConfig({ psiApiKey: 'k', pageSpeedUrl: pageSpeed.url });
  return { app, pageSpeed };
}

test('a record keeps the scores of its website, and those of further addresses beside them', async () => {
  const { app, pageSpeed } = await start();
  await app.store.put('company', { id: 'sea', companyUrl: 'https://www.sea.example/' });
  const sea = { entityType: 'company', entityId: 'sea' };
  expect(await app.api(auditSite, { ...sea, url: ' ' })).toMatchObject({ ok: false });
  expect(await app.api(auditSite, { ...sea, url: 'sea.ex ample' })).toMatchObject({ ok: true, lighthouse: { summary: 'Mobile 91' } });
  expect(pageSpeed.received[0]?.query.getAll('category')).toEqual(['performance', 'accessibility', 'best-practices', 'seo']);
  expect(await app.api(auditSite, { ...sea, url: 'shop.sea.example' })).toMatchObject({ ok: true });
  expect(await app.api(saveAuditDomains, { ...sea, domains: [' shop.sea.example '] })).toEqual({ ok: true });
  expect(app.store.get('company', 'sea')).toMatchObject({
    lighthouse: {
      url: 'https://sea.example',
      mobile: { performance: 91, seo: null, lcp: 2400 },
      desktop: {
        error:
          'Google could not test https://sea.example just now. Some large sites refuse to be tested; for any other, try again in a few minutes.',
      },
    },
    lighthouseExtra: { 'shop.sea.example': { mobile: { performance: 1 } } },
    lighthouseLog: [
      { mPerf: 91, dPerf: null },
      { mPerf: 1, domain: 'shop.sea.example' },
    ],
    lighthouseDomains: ['shop.sea.example'],
  });
  // An address that is taken off the list takes its result along.
  await app.api(saveAuditDomains, { ...sea, domains: ['blog.sea.example'] });
  expect(app.store.get('company', 'sea')).toHaveProperty('lighthouseExtra', {});
  expect(app.lines.join()).not.toContain('key=k');
});

test('a score of one is a hundredth where the others tell, and a whole where none is higher', () => {
  expect(scoresOf({ performance: 1, seo: 40 })).toMatchObject({ performance: 1, seo: 40 });
  expect(scoresOf({ performance: 1, seo: 0.4 })).toMatchObject({ performance: 100, seo: 40, accessibility: null });
});

test('a run over many companies tells each failure with its reason, and the next begins where it ended', async () => {
  const { app } = await start();
  for (const [id, companyUrl] of Object.entries({ sea: 'sea.example', busy: 'busy.example', gone: 'gone.example', bare: '' }))
    await app.store.put('company', { id, companyName: id.toUpperCase(), companyUrl });
  const companyIds = ['sea', 'busy', 'gone', 'bare'];
  const run = app.api(runAudits, { companyIds, strategy: 'mobile' });
  expect(await app.api(runAudits, { companyIds })).toMatchObject({ ok: false, error: expect.stringContaining('already') });
  expect(await run).toMatchObject({
    succeeded: 1,
    errors: 3,
    total: 4,
    summary: expect.stringContaining('BUSY: Lighthouse is at its limit'),
    results: [
      { ok: true },
      { companyName: 'BUSY' },
      { error: expect.stringContaining('could not load') },
      { error: 'There is no website on the account.' },
    ],
  });
  expect(await app.api(latestAudit, { companyId: 'sea' })).toMatchObject({
    audit: { performance: 91, strategy: 'mobile', backend: 'api' },
  });
  expect(await app.store.find('note', { entityId: 'sea' })).toMatchObject([{ kind: 'audit', system: true, psi: { performance: 91 } }]);
  const listed = await app.api(auditedCompanies, { filter: 'never', q: 'EXAMPLE' });
  expect(listed).toMatchObject({ total: 2, isRunning: false, companies: [{ name: 'BUSY' }, { name: 'GONE' }] });
  expect(await app.api(auditedCompanies, {})).toMatchObject({ total: 3, companies: [{}, {}, { _latest: { performance: 91 } }] });

  await app.saveConfig({ psiConcurrency: 1 });
  const [stopped] = await Promise.all([app.api(runAudits, { companyIds, both: true }), app.api(stopAudits, {})]);
  expect(stopped).toMatchObject({ ok: true, total: 8 });
  expect((stopped as { results: unknown[] }).results.length).toBeLessThan(8);
});

test('a site that is gone has no scores, and those of a former website are not the present one’s', async () => {
  const { app } = await start();
  await app.store.put('company', { id: 'sea', companyName: 'Séa', companyUrl: 'sea.example' });
  expect(await app.api(auditCompany, { companyId: 'sea' })).toMatchObject({ ok: true, audit: { performance: 91 } });
  await app.store.patch('company', 'sea', { companyUrl: 'dead.example' });
  expect(await app.api(auditCompany, { companyId: 'sea' })).toMatchObject({ ok: false, error: expect.stringContaining('could not load') });
  expect(await app.api(latestAudit, { companyId: 'sea' })).toEqual({});
  expect(await app.api(companyAnalysis, { companyId: 'sea' })).toMatchObject({ lighthouse: { hasData: false } });
  expect(await app.api(auditedCompanies, { filter: 'never', q: 'SEA' })).toMatchObject({ total: 1 });
});

test('an audit says what it lacks, and a pool keeps the order of its items', async () => {
  const { app } = await start();
  expect(await runAudit(app, 'sea.example', {})).toMatchObject({
    error: 'no PSI API key (set cfg.psiApiKey or switch backend to "local")',
  });
  expect(await runAudit(app, ' \u200B', { apiKey: 'k' })).toMatchObject({ error: 'empty url', url: '' });
  expect(await runAudit(app, 'sea.example', { backend: 'tea' })).toMatchObject({ error: 'unknown backend: tea' });
  const slowFirst = async (item: number): Promise<number> => {
    if (item === 3) throw new Error('no');
    await new Promise((done) => setTimeout(done, 20 - 4 * item));
    return item;
  };
  expect(await runAuditPool([1, 2, 3, 4], 3, slowFirst)).toEqual([1, 2, { ok: false, error: 'no', item: 3 }, 4]);
  const failed = (companyName: string, error: string) => ({ ok: false as const, companyName, error });
  expect(bulkDoneLine(1, 1, [failed('Pellworth', 'empty  url')])).toBe('Done: 1 succeeded, 1 error — Pellworth: empty url');
  const many = ['A', 'B', 'C', 'D', 'E'].map((name) => failed(name, 'x'));
  expect(bulkDoneLine(0, 7, [...many, failed('', 'y'), failed('F', 'z')])).toBe(
    'Done: 0 succeeded, 7 errors — A, B, C and 2 more: x | y | and 1 other reason',
  );
});

test.runIf(findProgram(chromium))(
  'a browser on this computer scores a real page, and reaches none that is not public',
  async () => {
    const server = createServer((_, answer) =>
      answer.setHeader('content-type', 'text/html').end('<!doctype html><html lang="en"><title>Sea</title><h1>Fish'),
    );
    server.listen(0, '127.0.0.1');
    await once(server, 'listening');
    onTestFinished(() => void server.close());
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
    const scored = await runAuditLocal(url, 'desktop', () => true);
    expect(scored).toMatchObject({
      ok: true,
      backend: 'local',
      scores: { performance: expect.any(Number), accessibility: expect.any(Number) },
    });
    expect(await runAuditLocal(url, 'mobile')).toMatchObject({ ok: false, error: expect.stringContaining('public internet') });
  },
  120_000,
);
