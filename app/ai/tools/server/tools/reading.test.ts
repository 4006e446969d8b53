import { readFileSync } from 'node:fs';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { tableName } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { toolList, type ReportFile, type SearchResults, type ToolInput } from '../../shared/tool.ts';
import { mentions, recordQueries } from '../door.ts';
import { groupLines } from '../queries/shape.ts';
import { startToolApp, type ToolApp } from '../testing.ts';
import { _cellR, _colWords } from './report.ts';
import { scoreText } from './search-documents.ts';

let app: ToolApp;
beforeAll(async () => {
  app = await startToolApp();
  const { put } = app.store;
  await put('company', { id: 'sea', companyName: 'Marsvik Seafood', companyUrl: 'marsvik.test', customerOverride: 'on' });
  await put('company', { id: 'har', companyName: 'Harlow & Sons', companyState: 'OR' });
  await put('company', { id: 'con', companyName: 'Contracted' });
  await put(tableName('contract'), { id: 'k', account: 'contracted' });
  const states = ['NY', 'NY', 'NY', 'NY', 'OR', 'OR', 'AR', '', '', ''];
  for (const [at, personState] of states.entries())
    await put('contact', { id: `c${at}`, firstName: `P${at}`, personState, companyId: at < 3 ? 'sea' : '' });
  for (const [id, amount] of [
    ['big', '$1.2m'],
    ['none', ''],
    ['small', '900k'],
  ] as const)
    await put('opportunity', { id, name: id, amount, companyId: 'har', stage: 'Proposal', closeDate: id === 'big' ? '2020-01-01' : '' });
  await app.store.patch('opportunity', 'small', { status: 'In legal review' } as object);
  await put('document', {
    id: 'd1',
    filename: 'terms.txt',
    entityType: 'company',
    entityId: 'sea',
    extractedText: `Prices hold until May. ${'x'.repeat(7000)}`,
  });
  await put('document', { id: 'd2', filename: 'memo.txt', extractedText: 'We reprice yearly.' });
  await put('note', { id: 'n', entityType: 'company', entityId: 'sea', text: 'The freezer drifts' });
});
afterAll(() => app.close());

const ids = async (input: ToolInput): Promise<string[]> =>
  ((await app.call('query_records', input)).actions[0] as SearchResults).records.map(({ id }) => id);

test('who asks for tasks gets no meetings', async () => {
  const open = { status: 'open', dueDate: '2020-03-02' };
  await app.store.put('activity', { ...open, id: 'call', activityType: 'call', subject: 'Call Dana' });
  await app.store.put('activity', {
    ...open,
    id: 'visit',
    activityType: 'meeting',
    meetingStart: '2020-03-02T09:00:00Z',
    subject: 'Visit',
  });
  const late = { filters: [{ field: 'dueDate', value: '<2020-04-01' }], count_only: true };
  const meetings = { filters: [{ field: 'activityType', value: 'meeting' }], count_only: true };
  const counts = [
    { ...late, entity_type: 'tasks' },
    { ...late, entity_type: 'activity' },
    { ...meetings, entity_type: 'task' },
  ].map((asked) => app.read('query_records', asked));
  expect((await Promise.all(counts)).map((said) => /: (\d+)\./.exec(said)?.[1])).toEqual(['1', '2', '1']);
});

test('a ticked box, a late task, a won deal and a month are found in the words that models use for them', async () => {
  const unsubscribed = { id: 'off', name: 'Off Lee', unsubscribed: true };
  await app.store.put('contact', unsubscribed);
  await app.store.put('opportunity', { id: 'won', name: 'won', stage: 'Closed Won', closeDate: '2019-10-31' });
  await app.store.put('activity', { id: 'late', activityType: 'task', subject: 'Late', status: 'open', dueDate: '2019-03-02' });
  await app.store.put('activity', { id: 'over', activityType: 'task', subject: 'Over', status: 'done', dueDate: '2019-03-02' });
  const where = (entity_type: string, field: string, value: unknown, op = ''): Promise<string[]> =>
    ids({ entity_type, filters: [{ field, value, ...(op && { op }) }] });
  expect(await where('contact', 'unsubscribed', 'yes')).toEqual(['off']);
  expect(await where('contact', 'unsubscribed', false, 'eq')).toContain('c0');
  expect(await where('task', 'status', 'overdue')).toContain('late');
  expect(await where('task', 'status', 'overdue')).not.toContain('over');
  expect(await where('task', 'status', 'completed')).toEqual(['over']);
  expect(await where('deal', 'status', 'won', 'eq')).toEqual(['won']);
  expect(await where('deal', 'close date', 'Oct 2019')).toEqual(['won']);
  for (const [type, id] of [
    ['contact', 'off'],
    ['opportunity', 'won'],
    ['activity', 'late'],
    ['activity', 'over'],
  ] as const)
    await app.store.remove(type, id);
});

test('tasks and notes name the account and the person whom they know by ids', async () => {
  await app.store.put('activity', { id: 'call', activityType: 'task', subject: 'Call', entityType: 'contact', entityId: 'c0' });
  expect(await app.read('query_records', { entity_type: 'task', filters: [{ field: 'company', value: 'marsvik' }] })).toMatch(
    /"company": "Marsvik Seafood",\s*"contact": "P0"/,
  );
  expect(await app.read('query_records', { entity_type: 'note', return_fields: ['text', 'company'] })).toContain('Marsvik Seafood');
  await app.store.remove('activity', 'call');
});

test('times are told by the user’s clock, and grouped by their days', async () => {
  const start = (hour: number): string => new Date(2020, 4, 6, hour, 30).toISOString();
  for (const hour of [9, 23])
    await app.store.put('activity', { id: `m${hour}`, activityType: 'meeting', subject: 'Visit', meetingStart: start(hour) });
  const asked = { entity_type: 'meetings', filters: [{ field: 'subject', value: 'visit' }] };
  expect(await app.read('query_records', { ...asked, return_fields: ['meetingStart'] })).toMatch(/2020-05-06 09:30(.|\n)*2020-05-06 23:30/);
  expect(await app.read('query_records', { ...asked, group_by: 'meetingStart' })).toContain('2020-05-06: 2');
  for (const hour of [9, 23]) await app.store.remove('activity', `m${hour}`);
});

test('"mine" are the deals and accounts of the user, who need not be named on each deal', async () => {
  await app.saveConfig({ userName: 'Sam Own' });
  await app.store.patch('company', 'har', { accountOwner: 'Sam Own' });
  await app.store.patch('opportunity', 'big', { owner: 'Sam Own' });
  await app.store.patch('opportunity', 'none', { syncedFromInstall: 'inst_other', owner: 'Ann Lee' });
  const mine = { filters: [{ field: 'owner', value: 'me' }] };
  expect((await ids({ ...mine, entity_type: 'deal' })).toSorted()).toEqual(['big', 'small']);
  expect(await ids({ entity_type: 'deal', filters: [{ field: 'owner', op: 'ne', value: 'me' }] })).toEqual(['none']);
  expect(await ids({ ...mine, entity_type: 'company' })).toEqual(['har']);
});

test('groups count every record, those without a value apart, and page to the end', async () => {
  const [words, json] = (await app.read('query_records', { entity_type: 'contacts', group_by: 'state', limit: 2 })).split('\nGROUPS_JSON ');
  expect(words).toMatch(
    /^Group by "state" \(contacts\): 3 distinct values across 10 records \(1 with 1, 2 with 2–4\); 3 with no value\. By count, showing 1–2 of 3: .+: 4, .+: 2\. Next page: offset=2\.$/,
  );
  expect(JSON.parse(json!)).toMatchObject({
    total_groups: 3,
    total_records: 10,
    no_value: 3,
    next_offset: 2,
    rows: [{ count: 4 }, { count: 2 }],
  });
  expect(await app.read('query_records', { entity_type: 'contact', unique_field: 'State', offset: 2, limit: 'many' })).toMatch(
    /3 distinct \(showing 3–3 of 3\).*"next_offset":null/s,
  );
  expect(
    groupLines(
      [
        { key: 'a', count: 1 },
        { key: 'b', count: 12 },
      ],
      1,
    ),
  ).toBe('2 groups (1 with 1, 1 with 10+); the 1 largest:\nb: 12\n… and 1 more — the report page has every group.');
});

test.each([
  [{ entity_type: 'contact', filter_field: 'state', filter_value: 'Oregon' }, ['c4', 'c5']],
  [{ entity_type: 'company', filter_field: 'contactCount', filter_value: '>2' }, ['sea']],
  [{ entity_type: 'company', filter_field: 'account type', filter_value: 'customer' }, ['sea', 'con']],
  [
    {
      entity_type: 'company',
      filters: [
        { field: 'hasOpenOpportunity', value: true },
        { field: 'isCustomer', value: 'yes', not: true },
      ],
    },
    ['har'],
  ],
  [{ entity_type: 'deal', sort_by: 'amount' }, ['small', 'big', 'none']],
  [{ entity_type: 'deal', sort_by: 'amount', sort_dir: 'desc' }, ['big', 'small', 'none']],
  [{ entity_type: 'deal', filters: [{ field: 'close date', op: 'lt', value: '2021-01-01' }] }, ['big']],
  [{ entity_type: 'deal', date_field: 'closeDate', days_back: 30 }, []],
  [{ entity_type: 'deal', filter_field: 'close date', filter_value: '<2021-01-01' }, ['big']],
  [{ entity_type: 'deal', filter_field: 'close date', filter_value: '2019-12-01 to 2020-02-01' }, ['big']],
  [{ entity_type: 'deal', filter_field: 'amount', filter_value: '>1m' }, ['big']],
  [{ entity_type: 'deal', filter_field: 'amount', filter_value: '$1m-$2m' }, ['big']],
  [{ entity_type: 'company', filter_field: 'location', filter_value: 'Oregon' }, ['har']],
  [{ entity_type: 'deal', filter_field: 'amount', filter_value: 'less than 1m' }, ['small']],
  [{ entity_type: 'deal', filter_field: 'close date', filter_value: 'before March 1, 2020' }, ['big']],
  [{ entity_type: 'deal', filter_field: 'close date', filter_value: '2019-12-01 - 2020-02-01' }, ['big']],
  [{ entity_type: 'company', filter_field: 'accountType', filter_value: '!=customer' }, ['har']],
  [{ entity_type: 'contact', filters: [{ field: 'state', value: ['Oregon', 'AR'] }] }, ['c4', 'c5', 'c6']],
  [{ entity_type: 'deal', filter_field: 'status', filter_value: 'open' }, ['big', 'none', 'small']],
  [{ entity_type: 'deal', filter_field: 'stage', filter_value: 'open' }, ['big', 'none', 'small']],
  [{ entity_type: 'deal', filter_field: 'status', filter_value: 'won' }, []],
  [{ entity_type: 'deal', filter_field: 'status', filter_value: 'legal review' }, ['small']],
  [{ entity_type: 'deal', filters: [{ field: 'deal value', operator: '>', value: '1 million' }] }, ['big']],
  [{ entity_type: 'deal', filters: { 'close date': '2020-01-01' }, sort_by: 'amount', sort_dir: 'descending' }, ['big']],
  [{ entity_type: 'deal', filters: [{ field: 'closeDate', op: 'before', value: 'last month' }] }, ['big']],
  [{ entity_type: 'deal', filters: [{ field: 'closeDate', op: 'between', value: ['2019-12-01', '2020-02-01'] }] }, ['big']],
  [{ entity_type: 'contact', filters: [{ field: 'state', op: 'not in', value: ['NY', 'OR', ''] }] }, ['c6', 'c7', 'c8', 'c9']],
  [{ entity_type: 'contact', filter_field: 'createdAt', filter_value: 'last year' }, []],
])('a query chooses by %j', async (input, found) => expect(await ids(input)).toEqual(found));

test('what is to come is looked up by the day that it is planned for, and never by when it was written down', async () => {
  const now = Date.now();
  const inDays = (days: number): string => new Date(now + days * 86_400_000).toISOString();
  await app.store.put('activity', { id: 'visit', activityType: 'meeting', subject: 'Visit', meetingStart: inDays(3) });
  await app.store.put('activity', { id: 'held', activityType: 'meeting', subject: 'Demo', meetingStart: inDays(-3) });
  await app.store.put('activity', { id: 'ring', activityType: 'task', subject: 'Ring', dueDate: inDays(2).slice(0, 10) });
  const asked = async (entity_type: string, days: object) => ids({ entity_type, ...days });
  expect(await asked('meeting', { days_ahead: 7 })).toEqual(['visit']);
  expect(await asked('meetings', { days_back: 7 })).toEqual(['held']);
  expect(await asked('task', { days_ahead: 7 })).toEqual(['ring']);
  expect(await app.read('query_records', { entity_type: 'company', days_ahead: 7 })).toMatch(/^Say in date_field/);
  for (const id of ['visit', 'held', 'ring']) await app.store.remove('activity', id);
});

test('a question about a field that nobody has is not answered with none', async () => {
  const asked = { entity_type: 'contact', filter_field: 'industry', filter_value: 'food', count_only: true };
  expect(await app.read('query_records', asked)).toMatch(/^No contact has anything in a field "industry"/);
  const deals = { entity_type: 'deal', title: 'Deals' };
  expect(await app.read('custom_report', { ...deals, fields: ['name', 'margin'] })).toMatch(
    /^No opportunity has anything in a field "margin"/,
  );
  expect(await app.read('query_records', { ...deals, filter_field: 'closeDate', filter_value: 'last quarter' })).toContain('names no days');
  // Beside other fields it keeps nothing from being told.
  const listed = await app.read('query_records', { ...deals, return_fields: ['name', 'margin'] });
  expect(listed).toMatch(/"name": "(?:.|\n)*\(3 total; no opportunity has anything in margin\)/);
});

test('who asks for less or earlier hears how many have no value', async () => {
  const asked = { entity_type: 'deal', filters: [{ field: 'closeDate', op: 'lt', value: '2021-01-01' }] };
  expect(await app.read('query_records', { ...asked, count_only: true })).toMatch(/: 1\. 2 more have no closeDate\.$/);
});

test('a list holds whole records with what is worked out, or the fields that were named', async () => {
  const whole = (await app.call('query_records', { entity_type: 'company', limit: 1 })).actions[0] as SearchResults;
  expect(whole).toMatchObject({
    query: 'all',
    records: [{ _type: 'company', companyUrl: expect.any(String), contactCount: 3, accountType: 'customer', opportunities: 0 }],
  });
  expect(await app.read('query_records', { entity_type: 'company', return_fields: ['name', 'city'], filter_value: 'harlow' })).toBe(
    `${JSON.stringify([{ id: 'har', _type: 'company', name: 'Harlow & Sons' }], null, 1)}\n(1 total)`,
  );
  // Whoever reads a list for the user needs no code to anybody's page.
  await app.store.patch('company', 'har', { portalPassword: 'juniper' } as object);
  expect(await app.read('query_records', { entity_type: 'company', filter_value: 'harlow' })).not.toContain('juniper');
  expect(await app.call('query_records', { entity_type: 'automation_pending' })).toMatchObject({
    failed: true,
    result: expect.stringContaining('These exist'),
  });
});

test('a type’s fields are told by most of its first 300 records', async () => {
  const queries = app.use(recordQueries);
  await app.use(customTypes).change((types) => types.set('site', { type: 'site', label: 'Job sites' }));
  for (let at = 0; at < 301; at++)
    await app.store.put(tableName('site'), {
      id: `s${at}`,
      most: at < 151 ? at : 'x',
      half: at < 150 ? '7' : 'x',
      crew: [],
      ...(at === 300 && { late: 1 }),
    });
  const types = Object.fromEntries((await queries._queryDiscoverFields('site')).map(({ key, dataType }) => [key, dataType]));
  expect([types['most'], types['half'], types['crew'], types['late']]).toEqual(['number', 'string', 'object', undefined]);
  expect([await queries._queryFetchType('Site"'), await queries._queryDiscoverFields('nothing')]).toEqual([[], []]);
  expect(queries._queryTypeList()).toEqual(
    expect.arrayContaining([
      { type: 'company', label: 'Companies' },
      { type: 'site', label: 'Job sites', custom: true },
    ]),
  );
  expect(await app.read('query_records', { entity_type: 'Job sites' })).toMatch(
    /\(showing 1–20 of 301\) Next page: offset=20\. Tip: pass return_fields/,
  );
});

test('records, notes and documents are found by their words', async () => {
  await app.store.patch('contact', 'c0', { phone: '(503) 555-0148' });
  await app.store.patch('company', 'har', { companyPhone: '+1 503 555 0149' });
  const called = (query: string): Promise<string> => app.read('search_records', { query });
  expect([await called('+1 503-555-0148'), await called('(503) 555-0149')]).toMatchObject([
    expect.stringContaining('(id: c0)'),
    expect.stringContaining('(id: har)'),
  ]);
  await expect.poll(() => app.read('search_records', { query: 'marsv', record_type: 'company' })).toContain('(id: sea)');
  await expect
    .poll(() => app.read('search_records', { query: 'freezer', record_type: 'note' }))
    .toContain('on company Marsvik Seafood (id: sea)');
  expect(await app.read('search_records', { query: 'freezer ruined', record_type: 'note' })).toMatch(
    /^Nothing written holds all.*Try fewer/,
  );
  await expect
    .poll(() => app.read('search_documents', { query: 'price unheard' }))
    .toMatch(/^1 document .*\n- "terms.txt" \(document d1\) on company Marsvik Seafood \(id: sea\), 1 of 2 words: Prices hold.*…$/);
  expect([scoreText('Für Müller', ['muller']), scoreText('明日の見積書', ['見積'])]).toMatchObject([{ hits: 1 }, { hits: 1 }]);
  expect(scoreText(`${'a '.repeat(100)}Цена, цены`, ['цен'])).toMatchObject({ found: 1, hits: 2, snippet: expect.stringMatching(/^…a /) });
});

test('what belongs to the user’s own life is no company of theirs, and their private mail is not read', async () => {
  await app.saveConfig({ gmailEmail: 'me@quill.test', extraInboxes: [{ email: 'me@gmail.com' }] });
  await app.store.put('company', { id: 'gym', companyName: 'Gym', source: 'inbox_auto' });
  await app.store.put('email', { id: 'own', subject: 'Blood test', accountEmail: 'me@gmail.com' });
  await app.store.put('email', { id: 'job', subject: 'Blood oranges', accountEmail: 'me@quill.test' });
  const found = (): Promise<string> => app.read('search_records', { query: 'blood', record_type: 'email' });
  await expect.poll(found).toContain('Blood oranges');
  expect(await found()).not.toContain('Blood test');
  expect(await ids({ entity_type: 'company' })).not.toContain('gym');
  for (const type of ['note', 'activity'] as const) {
    await app.store.put(type, { id: `gym-${type}`, companyId: 'gym', entityType: 'company', entityId: 'gym', date: '2026-01-02' });
    expect(await ids({ entity_type: type })).not.toContain(`gym-${type}`);
    await app.store.remove(type, `gym-${type}`);
  }
  await app.store.put('document', { id: 'scan', filename: 'scan.txt', entityType: 'company', entityId: 'gym', extractedText: 'Knee scan' });
  const scans = (more = {}): Promise<string> => app.read('search_documents', { query: 'knee', ...more });
  await expect.poll(() => scans({ entity_id: 'gym' })).toContain('scan.txt');
  expect(await scans()).toBe('No document holds any of: knee.');
  await app.store.patch('company', 'gym', { space: 'life' });
  await app.store.put('contact', { id: 'trainer', firstName: 'Bo', companyId: 'gym' });
  await app.store.patch('document', 'scan', { entityType: 'contact', entityId: 'trainer' });
  expect(await scans()).toBe('No document holds any of: knee.');
  // Who has no other mailbox works from that one.
  await app.saveConfig({ gmailEmail: 'me@gmail.com', extraInboxes: [] });
  expect(await found()).toContain('Blood test');
  await app.store.remove('company', 'gym');
  await app.store.remove('contact', 'trainer');
  await app.store.remove('document', 'scan');
});

test('the mail of some days is listed with its account, without what is private or was deleted', async () => {
  await app.saveConfig({ gmailEmail: 'me@quill.test', extraInboxes: [{ email: 'me@gmail.com' }] });
  const today = new Date().toISOString();
  const arrive = (id: string, more = {}): Promise<unknown> =>
    app.store.put('email', { id, from: 'Dana <dana@marsvik.test>', dir: 'in', date: today, accountEmail: 'me@quill.test', ...more });
  await arrive('new', { subject: 'Sensors', snippet: 'Two trucks', body: 'Two trucks, please.', companyId: 'sea' });
  await arrive('old', { date: '2020-01-02T10:00:00Z' });
  await arrive('gone', { deletedAt: today });
  await arrive('home', { accountEmail: 'me@gmail.com' });
  const read = async (more = {}): Promise<unknown> =>
    JSON.parse((await app.read('query_records', { entity_type: 'emails', days_back: 2, ...more })).split('\n(')[0]!);
  expect(await read()).toMatchObject([{ id: 'new', company: 'Marsvik Seafood', subject: 'Sensors', snippet: 'Two trucks' }]);
  expect(await read({ return_fields: ['body'] })).toEqual([{ id: 'new', _type: 'email', body: 'Two trucks, please.' }]);
  for (const id of ['new', 'old', 'gone', 'home']) await app.store.remove('email', id);
  await app.saveConfig({ gmailEmail: '', extraInboxes: [] });
});

test('a report is filed under Reports, with its values as text and its addresses as links', async () => {
  const report = (): Promise<unknown> =>
    app.call('custom_report', { entity_type: 'company', title: '../Accounts', fields: ['name', 'website'], group_by: 'accountType' });
  const {
    actions: [filed],
    result,
  } = (await report()) as { actions: ReportFile[]; result: string };
  expect(result).toContain('3 records.\n2 groups (1 with 1, 1 with 2–4):\ncustomer: 2');
  expect(readFileSync(app.store.get('document', filed!.docId)!.absPath!, 'utf8')).toMatch(
    /<th>Website<\/th>.*>marsvik\.test<\/a>.*Harlow &amp; Sons/s,
  );
  await report();
  expect(app.store.getAll(tableName('folder'))).toMatchObject([{ id: filed!.folderId, name: 'Reports' }]);
  expect(['dealScore', 'tech_stack', 'companyRevenue'].map(_colWords)).toEqual(['Deal Score', 'Tech stack', 'Revenue']);
  expect([_cellR('www.x.test/', 'url'), _cellR('x.test', 'Notes'), _cellR(52000, 'amount')]).toEqual([
    '<a href="https://www.x.test/" target="_blank" rel="noopener">x.test</a>',
    'x.test',
    '$52,000',
  ]);
});

test('tagged records reach the model once each, and one that is gone adds nothing', () => {
  const { resolveMentionContext } = app.use(mentions);
  expect(resolveMentionContext([{ type: 'company', id: 'gone' }, { type: 'bad name', id: 'x' }, { id: 'sea' }])).toBe('');
  const har = { type: 'company', id: 'har', label: 'Harlow' };
  expect(resolveMentionContext([har, har, { type: 'document', id: 'd1' }])).toMatch(
    /^\n=== REFERENCED.*below\.\n\n@Harlow {2}\[company\]\n {2}name: Harlow & Sons\n {2}companyName: Harlow & Sons\n\n@terms.txt {2}\[document: terms.txt\]\nContent: .{6000} …\[truncated\]\n$/s,
  );
});

test('a tool is listed, and known, only where the app has a use for it', async () => {
  const names = async (): Promise<string> => JSON.stringify(await app.api(toolList, {}));
  expect(await names()).not.toContain('get_buyer_interest');
  expect(await app.call('get_buyer_interest')).toEqual({ result: 'Unknown tool: get_buyer_interest', actions: [], failed: true });
  await app.use(customTypes).change((types) => types.set('buyer_zone', { type: 'buyer_zone' }));
  await app.store.put(tableName('buyer_zone'), { id: 'z', starredHomes: { ann: ['a', 'b'], bo: ['a'] }, requestedHomes: { ann: ['a'] } });
  expect(await names()).toContain('get_buyer_interest');
  expect(await app.read('get_buyer_interest')).toContain('1 Rudi Zadu: favorited 3, asked_to_see 1.');
});
