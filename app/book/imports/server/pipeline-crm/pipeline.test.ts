import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { hasOptedOut } from '#book/contacts/shared/contact-status.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { tagsIn } from '#book/records/shared/tags.ts';
import { dealsRetrospective, pipelineAnalytics } from '#insight/reports/shared/analysis.ts';
import { features } from '#features.server.ts';
import { startPipelineCrm, type PipelineCrm } from '../../../../../services/stand-ins/pipeline-crm.ts';
import {
  pipelineImport,
  pipelineStatus,
  pipelineTest,
  type PipelineOutcome,
  type PipelineRequest,
  type PipelineStatus,
} from '../../shared/pipeline-crm.ts';
import { word } from './extras.ts';
import { registerFields } from './job.ts';
import { fieldsLine, newReport, summary } from './report.ts';

const lists = {
  'admin/company_custom_field_labels': [{ id: 3, name: 'Dock doors', field_type: 'dropdown' }],
  'admin/custom_field_label_dropdown_entries': [{ id: 9, name: 'Six' }],
  companies: [
    {
      id: 1,
      name: 'Harlow Inc',
      web: 'https://www.harlow.example/x',
      city: 'Bath',
      custom_fields: { custom_label_3: 9, custom_label_4: 'x' },
      fax: '12',
    },
    { id: 2, web: 'orme.example' },
    { id: 3 },
  ],
  people: [{ id: 5, first_name: 'Ann', last_name: 'Lee', email: 'Ann@harlow.example', company_id: 1, position: 'Buyer' }],
  deals: [
    {
      id: 8,
      name: 'Loggers',
      value: '12.50',
      deal_stage: { name: 'Proposal', percent: 40 },
      company_id: 1,
      person_ids: [5],
      created_at: '2024/03/04 10:00:00 +0000',
    },
  ],
  notes: [
    {
      id: 20,
      content: '<p>Wants a call<br>in May</p>',
      note_category: { name: 'Call' },
      deal_id: 8,
      company_id: 1,
      created_at: '2024/03/05 10:00:00 +0000',
    },
    { id: 21, content: 'Lost' },
    { id: 22, content: 'Odd', company_id: 1, created_at: 'soon' },
  ],
};
const everything = { companies: true, people: true, deals: true, notes: true };

async function connect(
  given: typeof lists = lists,
): Promise<{ app: TestApp; crm: PipelineCrm; run(request: PipelineRequest): Promise<PipelineOutcome> }> {
  const crm = await startPipelineCrm('t', structuredClone(given));
  const app = await startTestApp(features);
  onTestFinished(() => Promise.all([app.close(), crm.close()]).then(() => {}));
  await app.saveConfig({ pipelineCrmUrl: crm.url, pipelineCrmToken: 't' });
  return {
    app,
    crm,
    async run(request) {
      expect(await app.api(pipelineImport, request)).toEqual({ ok: true });
      const status = async (): Promise<PipelineStatus> => (await app.api(pipelineStatus, {})) as PipelineStatus;
      await vi.waitFor(async () => expect((await status()).running).toBe(false), 30_000);
      await vi.waitFor(() => expect(app.lines.some((line) => line.startsWith('[pipeline-crm]'))).toBe(true));
      return (await status()).last!;
    },
  };
}

test('a preview counts and writes nothing; the import brings everything in once', async () => {
  const { app, run } = await connect();
  const proposed = { id: 'Comp-1', companyName: 'Harlow', companyCity: 'Wells', _pendingConfirm: true };
  await app.store.put('company', proposed);
  expect(await app.api(pipelineTest, {})).toMatchObject({ ok: true, who: 'Elin Hale', counts: { companies: 3 } });
  const preview = await run({ what: everything, dryRun: true });
  expect(preview).toMatchObject({
    ok: true,
    dryRun: true,
    errors: 0,
    fieldsLine: 'Company fields: Dock doors (1), Pipeline field 4 (1), Fax (1).',
  });
  expect(preview.line).toBe(
    '3 companies: 1 would be new, 1 already here · 1 people: 1 would be new · 1 deals: 1 would be new · 3 notes: 1 have a record to go on, 1 with no record to go on, 1 with a date that could not be read · extra fields that would be filled: 3 on companies',
  );
  expect([app.store.count('company'), app.store.count('contact'), app.store.count('import_log')]).toEqual([1, 0, 0]);

  await run({ what: everything });
  expect(app.store.get('company', 'Comp-1')).toMatchObject({
    companyName: 'Harlow',
    companyCity: 'Wells',
    companyUrl: 'https://harlow.example',
    pipelineCrmId: '1',
    dockDoors: 'Six',
    fax: '12',
  });
  expect(app.store.get('company', 'Comp-1')).not.toHaveProperty('_pendingConfirm');
  const [ann] = app.store.getAll('contact');
  expect(ann).toMatchObject({
    firstName: 'Ann',
    email: 'ann@harlow.example',
    companyId: 'Comp-1',
    source: 'Pipeline CRM',
    _autoCFired: ['*'],
  });
  const [deal] = app.store.getAll('opportunity');
  expect(deal).toMatchObject({
    name: 'Loggers',
    amount: 12.5,
    stage: 'Proposal',
    companyId: 'Comp-1',
    contactId: ann?.id,
    createdAt: '2024-03-04T10:00:00.000Z',
  });
  expect(app.store.getAll('note')).toMatchObject([{ entityId: deal?.id, text: '[Call] Wants a call\nin May' }]);
  expect(app.store.getAll('import_log')).toMatchObject([
    { source: 'pipeline-crm', counts: { companiesCreated: 1, companiesMatched: 1, contactsCreated: 1, notesAdded: 1 } },
  ]);
  expect(app.loadConfig().pipelineCrmLast).toMatchObject({ ok: true, dryRun: false });

  const again = await run({ what: everything });
  expect(again.line).toBe(
    '3 companies: 0 new, 2 already here · 1 people: 0 new, 1 already here · 1 deals: 0 new, 1 already here · 3 notes: 0 added, 1 already here, 1 with no record to go on, 1 with a date that could not be read',
  );
});

test('an account that is a partner here makes no company, and its people, deals and notes come in under the partner', async () => {
  const notes = [{ id: 23, content: 'Brings us Orme', company_id: 1, created_at: '2024/03/05 10:00:00 +0000' }];
  const { app, run } = await connect({ ...lists, notes: notes as never });
  await app.store.put('partner', { id: 'k', name: 'Harlow' });
  await run({ what: everything });
  expect(app.store.getAll('company').map(({ companyName }) => companyName)).toEqual(['orme.example']);
  expect([app.store.getAll('contact'), app.store.getAll('opportunity')]).toMatchObject([
    [{ partnerId: 'k', company: 'Harlow' }],
    [{ partnerId: 'k', partnerName: 'Harlow', company: '' }],
  ]);
  expect(app.store.getAll('note')).toMatchObject([{ entityType: 'partner', entityId: 'k' }]);
  // Whatever it is called by now.
  await app.store.patch('partner', 'k', { name: 'Harlow Freight' });
  await run({ what: everything });
  expect([app.store.count('company'), app.store.count('contact'), app.store.count('opportunity')]).toEqual([1, 1, 1]);
});

test('one company’s history comes in alone, and a run that breaks leaves its reason', async () => {
  const { app, crm, run } = await connect();
  await app.store.put(tableName('company'), { id: 'Comp-1', companyName: 'Harlow', pipelineCrmId: '1' });
  crm.lists['people']!.push({ id: 6, first_name: 'Ben', last_name: 'Orr', company_id: 2 });
  expect(await run({ accountId: 'Comp-1' })).toMatchObject({ ok: true, account: 'Harlow', peopleNew: 1, dealsNew: 1, notesAdded: 1 });
  await vi.waitFor(() => expect(app.store.get('company', 'Comp-1')).toHaveProperty('pipelineCrmPulledAt'));
  expect(app.loadConfig().pipelineCrmLast).toBeUndefined();
  await app.saveConfig({ pipelineCrmToken: 'old' });
  expect(await run({ what: everything })).toMatchObject({
    ok: false,
    error: 'Pipeline CRM does not accept this token and app key.',
    line: '',
  });
});

test('a firm whose website is its page on Facebook keeps that page, and a day is stored as one', async () => {
  const cafe = {
    id: 1,
    name: 'Harlow Café',
    web: 'www.facebook.com/HarlowCafe',
    custom_fields: { custom_label_5: '2026/05/01', custom_label_6: 'XL' },
  };
  const labels = [{ id: 6, name: 'Übliche Größe' }];
  const { app, run } = await connect({
    ...lists,
    'admin/company_custom_field_labels': labels,
    companies: [cafe, { id: 2, web: 'facebook.com/orme' }],
  } as never);
  await run({ what: { companies: true, people: false, deals: false, notes: false } });
  expect(app.store.getAll('company')).toMatchObject([
    { companyUrl: 'https://www.facebook.com/HarlowCafe', pipelineField5: '2026-05-01', üblicheGröße: 'XL' },
    { companyUrl: 'https://www.facebook.com/orme' },
  ]);
});

test('a company that mail brought in is the one that Pipeline CRM has, and gets its name', async () => {
  const companies = [
    { id: 1, name: 'Baker Foods Ltd.', web: 'bakerfoods.example' },
    { id: 2, name: 'Harbor Light' },
  ];
  const { app, run } = await connect({ ...lists, companies: companies as never });
  for (const name of ['Bakerfoods', 'Harborlight'])
    await app.store.put('company', { id: name, companyName: name, companyUrl: `${name.toLowerCase()}.example`, _namedBySite: true });
  await run({ what: { companies: true, people: false, deals: false, notes: false } });
  expect(app.store.getAll('company').map(({ companyName }) => companyName)).toEqual(['Baker Foods Ltd.', 'Harbor Light']);
});

test('fields keep the definition they have', async () => {
  const { app } = await connect();
  await registerFields(app, { company: [{ key: 'fax', label: 'Fax' }] });
  await registerFields(app, {
    company: [
      { key: 'fax', label: 'Telefax' },
      { key: 'tags', label: 'Tags' },
    ],
  });
  const answer = (await (await app.request('/api/field-defs')).json()) as { fieldDefs: object };
  expect(answer.fieldDefs).toMatchObject({ 'company:fax': { label: 'Fax', source: 'pipeline-crm' }, 'company:tags': { label: 'Tags' } });
});

test('values and reports read as people say them', () => {
  const choices = new Map([
    ['4', 'Red'],
    ['9', 'Blue'],
  ]);
  expect([
    word([4, 9], 'multi_select', choices),
    word(4, 'dropdown', choices),
    word('no', 'boolean', choices),
    word({ full_name: 'Ann' }, '', choices),
    word(true, '', choices),
  ]).toEqual(['Red; Blue', 'Red', 'No', 'Ann', 'Yes']);
  const report = newReport(false);
  expect(summary(report)).toBe('Nothing to read.');
  report.fields.company = Array.from({ length: 20 }, (_, at) => ({ key: `f${at}`, label: `F${at}`, count: 1200 }));
  expect(fieldsLine(report)).toMatch(/^Company fields: F0 \(1,200\), .*F13 \(1,200\) and 6 more\.$/);
});

test('a deal that was lost there is lost here: when, why and where it came from', async () => {
  const lost = {
    id: 9,
    name: 'Gateway',
    value: '900',
    deal_stage: { name: 'Lost', percent: 0 },
    deal_loss_reason: { name: 'Price' },
    source: { name: 'Trade fair' },
    expected_close_date: '2024/01/31',
    closed_time: '2024/05/06 10:00:00 +0000',
  };
  const { app, run } = await connect({ ...lists, deals: [lost as never] });
  await run({ what: { ...everything, people: false, notes: false } });
  expect(await app.api(dealsRetrospective, { days: 3650 })).toMatchObject({
    lost: [{ deal: 'Gateway', reason: 'Price', date: localDay(new Date('2024-05-06T10:00:00Z')) }],
  });
  expect(await app.api(pipelineAnalytics, { days: 3650 })).toMatchObject({
    totals: { lost: 1 },
    sources: [{ source: 'Trade fair', lost: 1 }],
  });
});

test('branches of one website, colleagues of one address and deals of one name each come in; a stage that won a deal there wins it here', async () => {
  const companies = [
    { id: 1, name: 'Harlow Bath', web: 'harlow.example' },
    { id: 2, name: 'Harlow Wells', web: 'harlow.example' },
    { id: 3, name: 'Harlow Wells Ltd', web: 'harlow.example' },
  ];
  const people = [
    { id: 5, first_name: 'Ann', last_name: 'Lee', email: 'info@harlow.example', company_id: 1, summary: '<p>Met in May</p>' },
    { id: 6, first_name: 'Ben', last_name: 'Orr', email: 'info@harlow.example', company_id: 1 },
  ];
  const renewal = { name: 'Renewal', company_id: 1, expected_close_date: '2025/11/30' };
  const signed = { deal_stage: { name: 'Signed', percent: 100 }, closed_time: '2024/05/06 10:00:00 +0000' };
  const deals = [
    { id: 8, ...renewal, ...signed },
    { id: 9, ...renewal },
  ];
  const { app, run } = await connect({ ...lists, companies: companies as never, people: people as never, deals: deals as never });
  await run({ what: everything });
  expect(app.store.getAll('company').map(({ companyName }) => companyName)).toEqual(['Harlow Bath', 'Harlow Wells']);
  expect(app.store.getAll('contact')).toMatchObject([{ firstName: 'Ann', summary: 'Met in May' }, { firstName: 'Ben' }]);
  expect(app.store.getAll('opportunity')).toMatchObject([{ stage: 'Closed Won' }, { closeDate: '2025-11-30' }]);
  // Two that were merged here stay one.
  const [ann, ben] = app.store.getAll('contact');
  await app.api(dupesMerge, { type: 'contact', keepId: ann!.id, mergeIds: [ben!.id] });
  await run({ what: everything });
  expect([app.store.count('contact'), app.store.count('opportunity')]).toEqual([1, 2]);
});

test('a company keeps the tags it has here, and a deal has the people it had there', async () => {
  const tags = [{ name: 'VIP' }, { name: 'Fair' }];
  const companies = [
    { id: 1, name: 'Harlow', tags },
    { id: 2, name: 'Orme', tags },
  ];
  const people = ['Ann', 'Ben', 'Cal'].map((name, at) => ({
    id: at + 5,
    first_name: name,
    email: `${name}@harlow.example`,
    company_id: 1,
  }));
  const deals = [{ id: 8, name: 'Loggers', company_id: 1, primary_contact_id: 6, person_ids: [5, 6], people: [{ full_name: 'Ann' }] }];
  const { app, run } = await connect({ ...lists, companies: companies as never, people: people as never, deals: deals as never });
  await app.store.put('company', { id: 'Comp-1', companyName: 'Harlow', tags: ['Mine'] } as never);
  await run({ what: everything });
  expect(app.store.getAll('company').map((company) => tagsIn(Reflect.get(company, 'tags')))).toEqual([['Mine'], ['VIP', 'Fair']]);
  const [ann, ben] = app.store.getAll('contact');
  expect(app.store.getAll('opportunity')).toMatchObject([
    { contactId: ben?.id, contactName: 'Ben', contactEmail: 'ben@harlow.example', people: expect.arrayContaining([ann?.id, ben?.id]) },
  ]);
});

test('who wanted no mail there gets none here, until the user allows it again', async () => {
  const ann = { ...lists.people[0]!, unsubscribed: true };
  const { app, crm, run } = await connect({ ...lists, people: [ann] });
  const isOut = (): boolean => hasOptedOut(app.store.getAll('contact')[0]!);
  await run({ what: everything });
  expect(isOut()).toBe(true);
  await app.store.patch('contact', app.store.getAll('contact')[0]!.id, { unsubscribed: undefined } as object);
  await run({ what: everything });
  expect(isOut()).toBe(false);
  for (const unsubscribed of [false, true]) {
    Object.assign(crm.lists['people']![0]!, { unsubscribed });
    await run({ what: everything });
  }
  expect(isOut()).toBe(true);
});
