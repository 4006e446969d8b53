import { beforeAll, expect, test } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { Bar } from '#insight/charts/shared/charts.ts';
import type { ActivityReport } from '../../shared/activity.ts';
import type { ReportType } from '../../shared/data-report.ts';
import { activityCsv } from './activity.ts';

const type = { label: '', vertical: '', builtin: true, joins: [], dateFields: [] };
const types: ReportType[] = [
  { ...type, type: 'company', fields: ['companyName', 'companyCity', 'companyState'] },
  { ...type, type: 'opportunity', fields: ['name', 'amount', 'closeDate'], dateFields: ['closeDate'] },
  { ...type, type: 'race_entry', label: 'Race entries', fields: ['raceId', 'entityType', 'name'] },
];
const records = [{ id: 'c1', companyName: '<b>Harlow</b>' }];
const saved = Array.from({ length: 13 }, (_, at) => ({ id: `r${at}`, name: `Report ${at}` }));
const { asked, answers } = serve({
  '/api/report/schema': { ok: true, types },
  '/api/brand-kits': { ok: true, kits: [{ id: 'k1', name: 'Quill', isDefault: true }] },
  '/api/data-report-data': { ok: true, records, fields: ['companyName'], groups: [] },
  '/api/report-share': { ok: true, url: '/shared-report/1' },
  '/api/report/fields': { ok: true, types: { company: ['name'] } },
  '/api/report/run': { ok: true, rows: [], groups: [], total: 0 },
  '/api/report/saved': { ok: true, records: saved },
  '/api/report/delete': { ok: true },
});
const place = document.createElement('div');

beforeAll(async () => {
  openFrame();
  expose({ _edtDef: (key: string) => (key === 'race_entry' ? { type: key, labelSingular: 'Race entry' } : null) });
  place.id = 'panel-reports';
  document.body.append(place);
  const { openReports } = await import('./reports.ts');
  await openReports(place);
});

test('the form of a report becomes what is asked for', async () => {
  expect(place.querySelector('#drPreview')?.textContent).toContain('<b>Harlow</b>');
  await on._drToggleField('companyName', false);
  on.addDataReportFilter('companyCity', { op: 'contains', value: 'Oslo' });
  on.addDataReportFilter('companyCity', { op: 'eq', value: 'Bergen' });
  on.addDataReportFilter('companyState', { op: 'contains', value: '' });
  on.addDataReportFilter('companyName', { op: 'exists' });
  expect(on._collectDataReportConfig()).toMatchObject({
    title: 'Company Report',
    brandId: 'k1',
    fields: ['companyCity', 'companyState'],
    filters: { companyCity: { op: 'eq', value: 'Bergen' }, companyName: { op: 'exists' } },
    dateField: '',
  });
  await on._rptTab('saved');
  await on._rptTab('data');
  expect(on._collectDataReportConfig().filters).toMatchObject({ companyCity: { value: 'Bergen' } });
  await on._drToggleField('companyCity', false);
  await on._drToggleField('companyState', false);
  expect(on._drSelFields).toEqual(['companyState']);

  const entity = place.querySelector<HTMLSelectElement>('#drEntity')!;
  entity.value = 'opportunity';
  await on._drChooseType();
  expect(on._collectDataReportConfig()).toMatchObject({ entity: 'opportunity', dateField: 'closeDate', filters: {} });
  entity.value = 'race_entry';
  await on._drChooseType();
  // Nobody reads ids, so no report begins with them.
  expect(on._collectDataReportConfig()).toMatchObject({ title: 'Race entry Report', fields: ['name'] });
});

test('a report from a sentence keeps nothing of the last one that the sentence doesn’t ask for', async () => {
  await on._rptTab('data');
  const build = async (config: object): Promise<unknown> => {
    answers['/api/ai/build-report'] = { ok: true, config, explanation: '' };
    place.querySelector<HTMLTextAreaElement>('#aiRptPrompt')!.value = 'Deals';
    await on.aiGenerateReport();
    return on._collectDataReportConfig();
  };
  const soon = { entity: 'opportunity', title: 'Closing soon', groupBy: 'name', futureDays: 30, dateField: 'closeDate' };
  expect(await build(soon)).toMatchObject({ title: 'Closing soon', groupBy: 'name', futureDays: 30 });
  expect(await build({ entity: 'opportunity', days: 0, futureDays: 0 })).toMatchObject({
    title: 'Opportunity Report',
    groupBy: null,
    futureDays: 0,
    brandId: 'k1',
  });
});

test('a field made meanwhile is offered where the form was left', async () => {
  await on._rptTab('data');
  on.addDataReportFilter('amount', { op: 'gt', value: '1000' });
  const left = on._collectDataReportConfig();
  await on._rptTab('saved');
  const grown = types.map((one) => (one.type === 'opportunity' ? { ...one, fields: [...one.fields, 'region'] } : one));
  answers['/api/report/schema'] = { ok: true, types: grown };
  await on._rptTab('data');
  expect(on._drAllFields).toContain('region');
  expect(on._collectDataReportConfig()).toEqual(left);
});

test('what is shared right after a change has the rows that the change brings', async () => {
  await on._rptTab('data');
  answers['/api/data-report-data'] = { ok: true, records: [{ id: 'd2', name: 'New' }], fields: ['name'], groups: [] };
  void on.loadDataReportPreview();
  await on.shareDataReport();
  expect(asked.find(({ path }) => path === '/api/report-share')?.body).toMatchObject({ records: [{ id: 'd2' }] });
  // The link shows what was shared, and goes once other rows stand below it.
  const line = place.querySelector('#drStatus')!;
  expect(line.textContent).toContain('/shared-report/1');
  answers['/api/data-report-data'] = { ok: true, records, fields: ['companyName'], groups: [] };
  await on.loadDataReportPreview();
  expect(line.textContent).toBe('');
});

test('the first brand kit dresses a report that could choose none before; none stays a choice afterwards', async () => {
  const { openReports } = await import('./reports.ts');
  const chosen = (): string => place.querySelector<HTMLSelectElement>('#drBrand')!.value;
  const again = async (kits: object[]): Promise<string> => {
    answers['/api/brand-kits'] = { ok: true, kits };
    await openReports(place);
    return chosen();
  };
  const quill = { id: 'k1', name: 'Quill', isDefault: true };
  expect([await again([]), await again([quill])]).toEqual(['', 'k1']);
  place.querySelector<HTMLSelectElement>('#drBrand')!.value = '';
  expect(await again([quill])).toBe('');
});

test('twelve saved reports are offered, and one that is deleted is not loaded first', async () => {
  await on._rptTab('saved');
  const chips = [...place.querySelectorAll<HTMLElement>('#rbSaved .chip')];
  expect(chips).toHaveLength(12);
  const runs = (): number => asked.filter(({ path }) => path === '/api/report/run').length;
  const before = runs();
  chips[0]?.querySelector<HTMLElement>('[aria-label^=Remove]')?.click();
  expect(runs()).toBe(before);
});

test('a filter that was typed counts without a press on its button', async () => {
  place.querySelector<HTMLInputElement>('#rbValue')!.value = 'Oslo';
  await on._rbRun();
  expect(asked.findLast(({ path }) => path === '/api/report/run')?.body).toMatchObject({
    spec: { filters: [{ field: 'name', op: 'eq', value: 'Oslo' }] },
  });
  place.querySelector<HTMLSelectElement>('#rbOp')!.value = 'empty';
  await on._rbRun();
  expect(asked.findLast(({ path }) => path === '/api/report/run')?.body).toMatchObject({ spec: { filters: [{}, { op: 'empty' }] } });
});

test('a saved report keeps its order when something else of it is changed, and its rows follow', async () => {
  const spec = { ...on._rbSpec, filters: [], sort: { field: 'buyer.city', dir: 'desc' } };
  answers['/api/report/saved'] = { ok: true, records: [{ id: 'r', name: 'Buyers', spec }] };
  await on._rbLoadSaved();
  place.querySelector<HTMLElement>('#rbSaved .chip')?.click();
  place.querySelector<HTMLInputElement>('#rbLimit')!.value = '20';
  on._rbEdit();
  expect(on._rbSpec).toEqual({ ...spec, limit: 20 });
  expect(asked.findLast(({ path }) => path === '/api/report/run')?.body).toMatchObject({ spec: { limit: 20 } });
});

test('the list of who was written to has a line for each, and no formulas', () => {
  const contacts = [{ id: 'p1', firstName: 'Mara', jobTitle: 'Head, Sales', emailCount: 2, lastEmail: '2026-03-04', outcome: 'Active' }];
  const companies = [{ company: '=cmd|x', url: '', contacts, totalEmails: 2 }] as ActivityReport['companies'];
  expect(activityCsv({ companies }).trim().split('\r\n')).toEqual([
    'company,url,firstName,lastName,email,jobTitle,emailCount,lastEmail,outcome,status,linkedIn',
    `'=cmd|x,,Mara,,,"Head, Sales",2,2026-03-04,Active,,`,
  ]);
});

test('account managers whose days were changed twice show the days that were chosen last', async () => {
  const groupOf = (nam: string): object => ({ ok: true, fields: ['nam'], nams: [{ nam, companies: [], contacts: 1, emails: 1 }] });
  answers['/api/nam-report-data'] = groupOf('At first');
  await on._rptTab('accounts');
  const late = Promise.withResolvers<object>();
  answers['/api/nam-report-data'] = () => late.promise;
  const [cards, choices] = [on.loadNamReports(), on.populateReportFilters()];
  answers['/api/nam-report-data'] = groupOf('Chosen last');
  await Promise.all([on.loadNamReports(), on.populateReportFilters()]);
  late.resolve(groupOf('Too late'));
  await Promise.all([cards, choices]);
  expect(place.querySelector('#namReportsContainer')?.textContent).toContain('Chosen last');
  expect(place.querySelector('#rptFilterVal')?.textContent).toBe('AllChosen last');

  // Whoever comes back finds the groups and the brand of now.
  answers['/api/nam-report-data'] = groupOf('New here');
  answers['/api/brand-kits'] = { ok: true, kits: [{ id: 'k1', name: 'Quill', isDefault: true, primaryColor: '#123456' }] };
  await on._rptTab('data');
  await on._rptTab('accounts');
  expect(place.querySelector('#rptFilterVal')?.textContent).toBe('AllNew here');
  expect(place.querySelector<HTMLIFrameElement>('#rptPreview iframe')?.srcdoc).toContain('#123456');
});

test('what a group comes to is written as money where its field is, and an average tells what it leaves out', async () => {
  let shown: readonly Bar[] = [];
  Object.assign(on, { zvChart: { bars: (rows: readonly Bar[]) => void (shown = rows) } });
  answers['/api/report/run'] = {
    ok: true,
    rows: [],
    groups: [{ key: 'Ada', count: 3, numbers: 2, value: 59888.889 }],
    total: 3,
    money: ['amount'],
  };
  Object.assign(on._rbSpec, { entity: 'opportunity', groupBy: 'owner', agg: { op: 'avg', field: 'amount' } });
  await on._rbRun();
  expect(shown).toMatchObject([{ label: 'Ada', sub: '3 rows, 1 without a value', text: '$59,888.89' }]);
});
