import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { provide, type ServerFeature } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { ai } from '#ai/models/server/door.ts';
import { pdfPrinter } from '#book/documents/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { accountMail, accountReport, contactActivity } from '../shared/activity.ts';
import { buildReport, reportCsv, runDataReport, shareReport, shareReportHtml } from '../shared/data-report.ts';
import { describeReport, readSpec, reportFields, runReport, savedReports, saveReport, type SpecReport } from '../shared/report-spec.ts';

async function startApp(more: ServerFeature = {}): Promise<TestApp> {
  const printer = { services: [provide(pdfPrinter, () => ({ htmlToPdfBuffer: async (html: string) => Buffer.from(html) }))] };
  const app = await startTestApp([...features, printer, more]);
  onTestFinished(() => app.close());
  return app;
}

test('whoever holds a report gets it again only once something was written', async () => {
  const app = await startApp();
  const run = async (tag = ''): Promise<[status: number, tag: string, rows: number]> => {
    const init = { method: 'POST', headers: { 'if-none-match': tag }, body: JSON.stringify({ entityType: 'lead', fields: ['name'] }) };
    const answer = await app.request(runDataReport.path, init);
    const { records = [] } = JSON.parse((await answer.text()) || '{}') as { records?: unknown[] };
    return [answer.status, answer.headers.get('etag') ?? '', records.length];
  };
  await app.store.put('lead', { id: 'l1', name: 'Ann' } as { id: string });
  const [, tag] = await run();
  expect(await run(tag)).toEqual([304, tag, 0]);
  await app.store.put('lead', { id: 'l2', name: 'Ben' } as { id: string });
  expect(await run(tag)).toEqual([200, expect.not.stringMatching(tag), 2]);
});

test('a described report filters, groups and names what quotes ask for', async () => {
  const app = await startApp();
  const run = async (spec: object): Promise<SpecReport> =>
    (await app.api(runReport, { spec: readSpec(spec) })) as { ok: true } & SpecReport;
  await app.store.put('product', { id: 'p1', name: 'Chill', pricingMetrics: ['## Size', 'Seats', 'seats', 'No. of rooms'] });
  await app.store.put('company', {
    id: 'c1',
    companyName: 'Harlow',
    companyCity: 'Salem',
    accountTeam: [{ name: 'Ana' }, { email: 'b@x.example' }] as never,
  });
  await app.store.put('opportunity', {
    id: 'd1',
    name: 'Big',
    companyId: 'c1',
    amount: '$1,200' as never,
    pricingValues: { Seats: '40', 'No. of rooms': '9' },
  });
  await app.store.put('opportunity', { id: 'd2', name: 'Small', amount: 900, dealReportAutoAt: '2026-01-02' });
  // Mail can be filed under a partner before anybody switches partners on.
  await app.store.put(tableName('partner'), { id: 'Part-1', companyName: 'Harbor' } as { id: string });
  const { types } = (await app.api(reportFields, {})) as { types: { [type: string]: string[] } };
  expect(types).toHaveProperty('partner');
  expect(types).not.toHaveProperty('vendor');
  expect(types['opportunity']).toEqual(expect.arrayContaining(['Seats', 'No. of rooms']));
  expect(types['opportunity']).not.toContain('seats');
  expect(types['opportunity']).not.toContain('dealReportAutoAt');

  const filters = [{ field: 'amount', op: 'gt', value: '1,000' }];
  const agg = { op: 'sum', field: 'amount' };
  expect(
    await run({
      entity: 'opportunity',
      fields: ['name', 'Seats', 'No. of rooms', 'company.companyCity'],
      filters,
      groupBy: 'company.companyCity',
      agg,
    }),
  ).toMatchObject({
    total: 1,
    rows: [{ id: 'd1', name: 'Big', Seats: '40', 'No. of rooms': '9', 'company.companyCity': 'Salem' }],
    groups: [{ key: 'Salem', count: 1, value: 1200 }],
  });
  // "Deals without an account": an operator that needs no value has none.
  expect(await run({ entity: 'opportunity', filters: [{ field: 'companyId', op: 'empty' }] })).toMatchObject({ rows: [{ id: 'd2' }] });
  expect((await run({ entity: 'company', groupBy: 'accountTeam' })).groups.map(({ key }) => key)).toEqual(['Ana', 'b@x.example']);
  expect(await app.api(runReport, { spec: readSpec({ entity: 'sqlite_master' }) })).toMatchObject({ ok: false });
  await app.api(saveReport, { record: { name: ' Cities ', spec: readSpec({}) } });
  expect(await app.api(savedReports, {})).toMatchObject({ records: [{ name: 'Cities', spec: { entity: 'company', limit: 500 } }] });
});

test('a sentence becomes a spec, from the fields that there are', async () => {
  const spec = { entity: 'opportunity', filters: [{ field: 'amount', op: 'gt', value: 1000 }], groupBy: 'owner' };
  const systems: string[] = [];
  const app = await startApp({
    services: [
      provide(ai, () => ({
        _aiReady: () => true,
        async _aiGen({ system = '' }) {
          systems.push(system);
          return { ok: true, text: `Here it is: ${JSON.stringify(spec)}` };
        },
      })),
    ],
  });
  await app.store.put('product', { id: 'p1', name: 'Chill', pricingMetrics: ['Seats'] });
  expect(await app.api(describeReport, { prompt: 'Deals over 1,000 by owner' })).toEqual({ ok: true, spec });
  expect(systems[0]).toMatch(/opportunity \(Opportunities\):.*amount[^]*Seats/);
  // Kept reports go with the time, by words that a filter understands.
  await app.store.put('opportunity', { id: 'd1', name: 'Today', closeDate: localDay(new Date(app.now())) });
  const words = /named in words, with eq: (.*)\./.exec(systems[0]!)?.[1]?.split(', ') ?? [];
  expect(words).toContain('this month');
  for (const value of [...words, 'next month']) {
    const asked = readSpec({ entity: 'opportunity', filters: [{ field: 'closeDate', op: 'eq', value }] });
    expect(await app.api(runReport, { spec: asked }), value).toMatchObject({ total: value === 'next month' ? 0 : 1 });
  }
});

test('the report on who was written to follows the filters of a sentence, in the words of any model', async () => {
  const filters = { emailCount: { $gt: 1 }, lastEmail: '>= 2020-01-01', outcome: { op: '!=', value: 'Replied' } };
  const said = JSON.stringify({ config: { reportStyle: 'activity', filters } });
  const app = await startApp({
    services: [provide(ai, () => ({ _aiReady: () => true, _aiGen: async () => ({ ok: true, text: said }) }))],
  } as ServerFeature);
  for (const [id, mails] of Object.entries({ often: 2, once: 1 })) {
    await app.store.put('contact', { id, firstName: id, email: `${id}@x.example` });
    for (let at = 0; at < mails; at += 1)
      await app.store.put('email_send', { id: `${id}${at}`, status: 'sent', contactId: id, sentAt: '2026-02-03T10:00:00Z' });
  }
  const built = await app.api(buildReport, { query: 'Whom did I write to more than once?', brandKits: [] });
  const chosen = built.ok ? built.config.filters : {};
  expect(await app.api(contactActivity, { filters: chosen })).toMatchObject({ companies: [{ contacts: [{ id: 'often' }] }] });
});

test('a report leaves as a file without formulas, and as a page that no script of it can use', async () => {
  const app = await startApp();
  await app.store.put('company', { id: 'c1', companyName: '=HYPERLINK("x")' });
  const asked = await app.request(reportCsv.path, {
    method: 'POST',
    body: JSON.stringify({ entityType: 'company', fields: ['companyName'] }),
  });
  expect(await asked.text()).toContain(`"'=HYPERLINK(""x"")"`);

  // A browser opens the link without the key of the app's windows.
  const open = (path: string): Promise<Response> => fetch(`http://127.0.0.1:${app.port}${path}`);
  const html = '<script>fetch("/api/config")</script>';
  const { url } = (await app.api(shareReportHtml, { html, title: 'x' })) as { url: string };
  const shown = await open(url);
  expect(shown.headers.get('content-security-policy')).toMatch(/^sandbox (?!.*allow-(scripts|same-origin)).*default-src 'none'/);
  const form = {
    entity: 'company',
    title: '<b>',
    fields: ['companyName'],
    filters: {},
    groupBy: null,
    sortBy: null,
    sortDir: 'asc',
    brandId: '',
  };
  const made = (await app.api(shareReport, { ...form, records: [{ id: 'c1', companyName: html }], groups: [] })) as { url: string };
  expect(await (await open(made.url)).text()).not.toMatch(/<script|<b>/);
  expect((await open(`/shared-report/${'0'.repeat(48)}`)).status).toBe(404);
});

test('who was written to stands under the account, with what came of it, in the group of each of its team', async () => {
  const app = await startApp();
  const team = [{ name: 'Ana', isOwner: true }, { email: 'ben@x.example' }];
  await app.store.put('company', { id: 'c1', companyName: 'Harlow', accountTeam: team as never });
  await app.store.put('contact', {
    id: 'p1',
    firstName: 'Mara',
    email: 'mara@harlow.example',
    company: ' HARLOW ',
    companyId: '',
    status: 'stopped',
  });
  await app.store.put('contact', { id: 'p2', firstName: 'Ove', email: 'ove@other.example', nam: 'Kit / Co', status: 'Opportunity lost' });
  await app.store.put('contact', { id: 'p3', firstName: 'Never', email: 'never@other.example' });
  const now = new Date(app.now());
  const sentAt = now.toISOString();
  await app.store.put('email_send', { id: 's1', status: 'sent', to: 'Mara <mara@harlow.example>', sentAt });
  await app.store.put('email_send', { id: 's2', status: 'sent', contactId: 'p2', to: 'ove@other.example', sentAt: '2020-01-02T08:00:00Z' });
  await app.store.put('email', { id: 'm1', dir: 'in', from: 'never@other.example', contactId: 'p3', date: sentAt });
  await app.store.put('partner', { id: 'pt', name: 'Orr Trading', accountTeam: [{ name: 'Ana', isOwner: true }] as never });
  await app.store.put('contact', { id: 'p4', firstName: 'Ivo', email: 'ivo@orr.example', partnerId: 'pt' });
  await app.store.put('email_send', { id: 's4', status: 'sent', contactId: 'p4', to: 'ivo@orr.example', sentAt: '2020-01-02T08:00:00Z' });

  expect(await app.api(contactActivity, { filters: { emailCount: { op: 'gt', value: 0 } } })).toMatchObject({
    companies: [
      { company: 'Harlow', totalEmails: 1, contacts: [{ firstName: 'Mara', lastEmail: localDay(now), outcome: 'Active' }] },
      { totalEmails: 1, contacts: [{ firstName: 'Ove', lastEmail: '2020-01-02', outcome: 'Opp ✓' }] },
      { company: 'Orr Trading', totalEmails: 1, contacts: [{ firstName: 'Ivo' }] },
    ],
  });
  const names = async (asked: object): Promise<string[]> => {
    const answer = await app.api(accountReport, { days: 9999, ...asked });
    return answer.ok ? answer.nams.map(({ nam }) => nam).toSorted() : [answer.error];
  };
  expect(await names({ groupBy: 'account_team' })).toEqual(['Ana', 'No account team', 'ben@x.example']);
  expect(await names({ groupBy: 'account_owner', days: 7 })).toEqual(['Ana']);
  // Whoever names no account manager has the owner of their account.
  expect(await names({})).toEqual(['Ana', 'Kit / Co']);
  expect(await names({ filterValue: 'Kit / Co' })).toEqual(['Kit / Co']);
  expect(await names({ groupBy: 'company' })).toEqual(['Harlow', 'No company', 'Orr Trading']);

  // One mail to two people is one of each, at whichever of their addresses, and one of their account.
  const p5 = { id: 'p5', firstName: 'Finn', email: 'finn@harlow.example', altEmail: 'Finn@home.example', companyId: 'c1' };
  await app.store.put('contact', p5);
  await app.store.put('email', { id: 'm2', dir: 'out', to: 'Mara <mara@harlow.example>, "O, Finn" <finn@home.example>', date: sentAt });
  const chosen = { nam: { op: 'eq', value: 'Ana' }, company: { op: 'eq', value: 'Harlow' } };
  expect(await app.api(contactActivity, { filters: chosen, days: 30 })).toMatchObject({
    days: 30,
    companies: [{ company: 'Harlow', totalEmails: 2, contacts: [{ emailCount: 2 }, { firstName: 'Finn', emailCount: 1 }] }],
  });
  expect(await app.api(contactActivity, { days: 30 })).toMatchObject({ companies: [{ company: 'Harlow' }] });

  const mail = { nam: 'Kit / Co', recipient: '', subject: 'Weekly', htmlBody: '<p>Söme</p>', textBody: 'Söme', attachPdf: true };
  const { file, pdfSidecar } = (await app.api(accountMail, mail)) as { file: string; pdfSidecar: string };
  expect(readdirSync(join(app.dataDir, 'out'))).toEqual(expect.arrayContaining([file, pdfSidecar]));
  expect(readFileSync(join(app.dataDir, 'out', file), 'utf8')).toMatch(/S=C3=B6me[^]*application\/pdf/);
});
