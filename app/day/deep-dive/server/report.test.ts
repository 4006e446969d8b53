import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { fails, scriptAi } from '../../../../services/stand-ins/ai.ts';
import { deleteReport, reportPdf, savedReport, savedReports, writeReport } from '../shared/report.ts';

test('a report holds the account’s deals and people, is kept, and becomes a PDF', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow & Co' });
  await app.store.put('contact', { id: 'dana', firstName: 'Dana', lastName: 'Lee', companyId: 'harlow' });
  await app.store.put('contact', { id: 'guess', firstName: 'Guess', lastName: 'Ed', companyId: 'harlow', _pendingConfirm: true } as never);
  await app.store.put('opportunity', { id: 'deal', name: 'Sensors <3', amount: '12k', stage: 'Proposal', companyId: 'harlow' });

  const ratings = '<h2>Ratings</h2><script>alert(1)</script>';
  const plain = await app.api(writeReport, { companyId: 'harlow', ratings });
  expect(plain).toMatchObject({ aiError: '', report: { title: 'Harlow & Co - Deal Report', counts: { contacts: 1, opps: 1 } } });
  const { html } = plain.ok ? plain.report : { html: '' };
  expect(html).toMatch(/Ratings.*Opportunities.*Sensors &lt;3.*\$12,000.*People.*Dana Lee/s);
  expect(html).not.toContain('script');

  const ai = await scriptAi(app, '## Where it stands\nThey want it.');
  const read = await app.api(writeReport, { companyId: 'harlow', ratings });
  const told = read.ok ? read.report.html : '';
  expect(told).toContain('They want it.');
  expect(new Set(told.match(/<h2[^>]*>/g)).size, 'looks of headings').toBe(1);
  ai.say(fails.outOfCredit);
  expect(await app.api(writeReport, { companyId: 'harlow', ratings: '' })).toMatchObject({ ok: true, aiError: expect.stringMatching(/./) });

  for (let at = 0; at < 42; at += 1) await app.store.put('contact', { id: `p${at}`, firstName: `Ann ${at}`, companyId: 'harlow' });
  const large = await app.api(writeReport, { companyId: 'harlow', ratings: '' });
  expect(large.ok && large.report.html).toMatch(/People.*And 3 more\./s);

  const list = await app.api(savedReports, { companyId: 'harlow' });
  const reports = list.ok ? list.reports : [];
  expect([reports.length, 'html' in reports[0]!]).toEqual([4, false]);
  const { id } = reports[0]!;
  expect(await app.api(savedReport, { id })).toMatchObject({ report: { companyId: 'harlow' } });
  expect(await app.api(deleteReport, { id })).toEqual({ ok: true });
  expect(await app.api(savedReport, { id })).toMatchObject({ ok: false });

  const printed = await app.api(reportPdf, { html, title: 'Harlow' });
  expect(printed.ok && Buffer.from(printed.pdfBase64, 'base64').toString('latin1', 0, 5)).toBe('%PDF-');
});
