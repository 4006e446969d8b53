import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { briefIdOf } from '#day/briefs/shared/account-brief.ts';
import { openDeals } from '#mail/composer/shared/inserts.ts';
import { mailSummaries } from '#mail/inbox/server/door.ts';
import { mergeValues } from '#mail/templates/server/door.ts';
import { importReport, saveComponent } from '../../shared/component.ts';
import { components, workZoneHelpers, zoneMaterial } from '../door.ts';

async function withAccount(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood', companyUrl: 'https://marsvik.example' });
  return app;
}

test('an outside tool’s push needs the token and updates in place; the dialog’s save always adds', async () => {
  const app = await withAccount();
  await app.saveConfig({ ingestToken: 'right' });
  const push = (token: string, more: object): Promise<Response> =>
    fetch(`http://127.0.0.1:${app.port}/api/component/ingest`, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      body: JSON.stringify({ entityRef: 'marsvik.example', provider: 'Scan', display: 'Scorecard', ...more }),
    });
  expect((await push('wrong', {})).ok).toBe(false);
  await push('right', {
    title: 'Uptime',
    summary: 'Good',
    mode: 'live',
    data: { groups: [{ label: 'Web', metrics: [{ label: 'Up', value: 99, var: 'uptime' }] }] },
  });
  await push('right', {});
  expect(app.store.getAll('component')).toMatchObject([
    { entityId: 'c1', kind: 'scorecard', title: 'Uptime', summary: '', mode: 'snapshot' },
  ]);
  expect((await app.use(mergeValues)({ contact: undefined, companyId: 'c1', text: '' })).vars['uptime']).toBe('99');

  for (const text of ['One', 'Two']) await app.api(saveComponent, { entityId: 'c1', kind: 'summary', text });
  const text = String.raw`{\rtf1\ansi{\fonttbl\f0 Helvetica;}\f0\fs24 \{"sections": [\{"title": "Caf\'e9", "metrics": [\{"label": "A", "value": "1"\}]\}]\}}`;
  expect(await app.api(importReport, { entityId: 'c1', text })).toMatchObject({ created: ['Café'], components: { length: 4 } });
});

test('what the user edits stays theirs: the words of a brief, and the summary that came with the figures', async () => {
  const app = await withAccount();
  await app.store.put('account_brief', { id: briefIdOf('c1'), companyId: 'c1', summary: 'Sells fish. They are late payers.' });
  const read = () => app.use(components)._roomEntityComponents('company', 'c1');
  const [brief] = await read();
  await app.api(saveComponent, { ...brief!, entityId: 'c1', text: 'Sells fish.' });
  expect(await read()).toMatchObject([{ id: brief!.id, data: { text: 'Sells fish.' } }]);

  const groups = [{ label: 'Web', metrics: [{ label: 'Up', value: '99' }] }];
  const pushed = await app
    .use(components)
    .upsertComponent({ entityId: 'c1', provider: 'Scan', kind: 'scorecard', summary: 'Good', data: { groups } });
  await app.api(saveComponent, { id: pushed.id, entityId: 'c1', kind: 'scorecard', title: 'Uptime', groups });
  expect(app.store.get('component', pushed.id)).toMatchObject({ title: 'Uptime', summary: 'Good' });
});

test('data that readers would see nothing of is refused, and says what it lacks', async () => {
  const app = await withAccount();
  const save = (label: string, value: string): Promise<unknown> =>
    app.api(saveComponent, { entityId: 'c1', kind: 'scorecard', groups: [{ label, metrics: [{ label: 'Mobile', value, score: null }] }] });
  expect([await save('', ''), await save('Speed', ''), await save('', '88')]).toMatchObject([
    { ok: false, error: 'Nothing is filled in yet.' },
    { ok: false, error: 'Nothing is filled in yet.' },
    { ok: false, error: expect.stringContaining('Give each group of figures a name') },
  ]);
  expect(await app.api(saveComponent, { entityId: 'c1', kind: 'table', columns: ['Site'], rows: [['  ']] })).toMatchObject({ ok: false });
  expect(await save('Speed', '88')).toMatchObject({ ok: true });
  expect(app.store.getAll('component')).toHaveLength(1);
});

test.each([true, false])('what a zone shows of an account that was merged goes on with the one that stays (%o)', async (hasOwnBrief) => {
  const app = await withAccount();
  const { store } = app;
  await store.put('company', { id: 'c2', companyName: 'Marsvik' });
  const all = app.use(components);
  const idsOf = async (id: string): Promise<string[]> => (await all._roomEntityComponents('company', id)).map((one) => one.id);
  for (const id of ['c1', 'c2']) await store.put('account_brief', { id: briefIdOf(id), companyId: id, summary: 'Sells fish.' });
  const push = (entityId: string, text: string) =>
    all.upsertComponent({ entityId, provider: 'Scan', kind: 'summary', summary: text, data: { text } });
  await push('c2', 'Up');
  if (hasOwnBrief) await idsOf('c1');
  const componentIds = await idsOf('c2');
  await store.put('prospect_room', { id: 'z', entityId: 'c2', content: { blocks: [{ kind: 'component', componentIds }] } });

  await app.api(dupesMerge, { type: 'company', keepId: 'c1', mergeIds: ['c2'] });
  await push('c1', 'Down');
  await store.patch('account_brief', briefIdOf('c1'), { summary: 'Sells ice.' });
  const now = await all._roomEntityComponents('company', 'c1');
  expect(now.map(({ summary }) => summary).sort()).toEqual(['Down', 'Sells ice.']);
  expect(store.get('prospect_room', 'z')?.content?.blocks?.[0]?.componentIds?.toSorted()).toEqual(now.map(({ id }) => id).sort());
});

test('data and reports are put on a deal as on an account, and a report without sections makes nothing', async () => {
  const app = await withAccount();
  await app.store.put('opportunity', { id: 'o1', name: 'Loggers', companyId: 'c1' });
  expect(await app.api(saveComponent, { entityType: 'company', entityId: 'o1', kind: 'summary', text: 'One' })).toMatchObject({ ok: true });
  const about = { entityType: 'opportunity', entityId: 'o1' };
  const sections = [{ title: 'Speed', name: null, groups: null, metrics: [{ label: 'A', value: '1', score: '87%', var: null }] }];
  const imported = await app.api(importReport, { ...about, text: JSON.stringify({ sections }) });
  expect(imported).toMatchObject({ created: ['Speed'], components: { length: 2 } });
  expect(JSON.stringify(imported)).toContain('"score":87');
  expect(await app.api(importReport, { ...about, text: '{"sections": []}' })).toMatchObject({ ok: true, created: [] });
  expect(await app.api(importReport, { ...about, text: '{}' })).toMatchObject({ ok: false });
  expect(await app.api(saveComponent, { entityId: 'gone', kind: 'summary', text: 'One' })).toMatchObject({ ok: false });
});

test('a live scorecard takes the latest good audit, and the brief is mirrored without its tags', async () => {
  const app = await withAccount();
  const audits = [
    ['mobile', '2026-02-01', 0.93],
    ['mobile', '2026-01-01', 10],
    ['desktop', '2026-01-01', 41],
  ] as const;
  for (const [strategy, ranAt, performance] of audits)
    await app.store.put(tableName('psi_audit'), {
      id: strategy + ranAt,
      companyId: 'c1',
      url: 'https://www.marsvik.example/',
      strategy,
      ranAt,
      performance,
    });
  await app.store.patch('company', 'c1', { lighthouse: { url: 'marsvik.example', ranAt: '2026-03-01', mobile: { error: 'Timed out' } } });
  const timeline = [{ date: '2026-03-04', what: 'They asked for a quote [email]' }];
  await app.store.put('account_brief', { id: 'brief_c1', summary: ' Sells fish. ', priorities: ['Cold chain [call, 4 Mar]'], timeline });
  await app.use(components).upsertComponent({ entityId: 'c1', provider: 'Google Lighthouse', kind: 'scorecard', mode: 'live' });
  expect(await app.use(components)._roomEntityComponents('company', 'c1', { refresh: true })).toMatchObject([
    { mode: 'live', generatedAt: '2026-02-01', data: { groups: [{ metrics: [{ value: '93' }, { value: '41' }] }] } },
    { data: { text: 'Sells fish.\n\nPriorities: Cold chain', brief: { timeline: [{ what: 'They asked for a quote' }] } } },
    { title: 'Website audit: marsvik.example' },
  ]);
  expect((await app.use(components).buildPsiContext('c1')).table).toMatch(/#188038.*>93<.*#d93025.*>41</);
});

test('an open deal’s row carries what is known of its account', async () => {
  const app = await withAccount();
  const { store } = app;
  await store.patch('company', 'c1', { notesSummary: { text: 'line\n'.repeat(12), generatedAt: '2026-01-02T10:00:00Z' } });
  await store.put('note', { id: 'n1', companyId: 'c1', date: '2026-02-03', aiEvaluation: 'Went well', aiHighlights: ['Budget'] });
  await store.put('note', {
    id: 'n2',
    companyId: 'c1',
    date: '2026-02-03',
    noteType: 'Internal meeting',
    aiEvaluation: 'They can pay more',
  });
  await store.put('opportunity', {
    id: 'o1',
    companyId: 'gone',
    company: 'MARSVIK seafood',
    amount: '$5k',
    stage: 'Proposal',
    products: ['A'],
  });
  await store.put('opportunity', { id: 'o2', name: 'Loose' });
  await store.put('opportunity', { id: 'o3', stage: 'Closed Won' });
  await store.put('opportunity', { id: 'o4', name: 'Resale', partnerId: 'p1', partnerName: 'Birch' });
  await store.put('account_brief', { id: briefIdOf('c1'), companyId: 'c1', priorities: ['A second cold room [note]'] });
  const answer = await app.api(openDeals, {});
  expect(answer).toMatchObject({
    rows: [
      {
        company: 'Marsvik Seafood',
        amount: 5000,
        summary: `${'line\n'.repeat(8)}…`,
        knownAt: '2026-02-03',
        brief: { priorities: ['A second cold room'] },
        meetingEval: { at: '2026-02-03', text: 'Went well', highlights: ['Budget'] },
      },
      { company: '(no account)', knownAt: '', companyId: '' },
      { company: 'Birch' },
    ],
  });
  expect(answer).not.toHaveProperty('rows.0.vals.products');
});

test('a Work Zone reads an account’s threads with their summaries, and its reader’s visits', async () => {
  const app = await withAccount();
  const { store } = app;
  const helpers = app.use(workZoneHelpers);
  const email = 'elin@marsvik.example';
  await store.put('contact', { id: 'p1', email, companyId: 'c1' });
  await store.put('email', {
    id: 'm1',
    subject: 'Cold',
    from: email,
    contactEmail: email,
    direction: 'inbound',
    date: '2026-03-01T10:00:00Z',
    body: 'How\ncold?',
  });
  expect(await helpers.emails('c1')).toMatchObject([{ subject: 'Cold', inCount: 1, lastDir: 'in', summary: 'How cold?' }]);
  await app.use(mailSummaries).keep('m1', 'She asks how cold.');
  expect(await helpers.emails('c1')).toMatchObject([{ summary: 'She asks how cold.' }]);
  expect(await helpers.companyOf(email)).toBe('c1');

  const activity = [{ ref: 'r' }, { name: 'elin' }, { name: 'Bo' }].map((who, at) => ({ kind: 'view', at: String(at), ...who }));
  await store.put('prospect_room', { id: 'z1', activity, content: { viewers: { r: { email } } } });
  expect(helpers.visitsOf({ roomId: 'z1', email, name: 'Elin' })).toBe(2);

  // The newest, however many there are.
  for (let day = 10; day < 80; day += 1)
    await store.put('document', { id: `d${day}`, entityId: 'c1', filename: `${day}.pdf`, uploadedAt: `2026-${day}` });
  expect((await helpers.docs('c1')).map(({ name }) => name)).toEqual(Array.from({ length: 60 }, (_, at) => `${79 - at}.pdf`));
});

test('a call that is noted for the team alone reaches no page, nor does the call that it logs', async () => {
  const app = await withAccount();
  const note = { entityType: 'company', entityId: 'c1', noteType: 'call', date: '2026-01-05T10:00:00Z' };
  const save = (record: object): Promise<unknown> => app.api(saveRecord, { type: tableName('note'), record: { ...note, ...record } });
  await save({ id: 'own', text: 'They will pay more than they say.', scopeOverride: 'internal' });
  expect(app.store.get('activity', 'Log-own')).toMatchObject({ activityType: 'call', status: 'done' });
  expect(await app.use(zoneMaterial)._roomEntityCalls('company', 'c1')).toEqual([]);
  await save({ id: 'shared', text: 'They want three loggers.', date: '2026-01-06T10:00:00Z' });
  expect(await app.use(zoneMaterial)._roomEntityCalls('company', 'c1')).toMatchObject([{ id: 'shared' }]);
});

test('two calls of one day that nobody gave a title are two, each with its own words', async () => {
  const app = await withAccount();
  const note = { entityType: 'company', entityId: 'c1', noteType: 'call', date: '2026-01-05T10:00:00Z' };
  for (const id of ['t1', 't2'])
    await app.store.put('transcript', { id, companyId: 'c1', title: 'Call', createdAt: note.date, text: 'Elin: hello' });
  for (const transcriptId of ['t1', 't2'])
    await app.store.put('note', { ...note, id: transcriptId, text: `Said in ${transcriptId}.`, transcriptId });
  for (const text of ['Prices sent.', 'She signs in March.']) await app.store.put('note', { ...note, id: text, text });
  const calls = await app.use(zoneMaterial)._roomEntityCalls('company', 'c1');
  expect(calls.map(({ subject, text }) => [subject, text]).toSorted()).toEqual([
    ['Call', 'Prices sent.'],
    ['Call', 'Said in t1.'],
    ['Call', 'Said in t2.'],
    ['Call', 'She signs in March.'],
  ]);
});

test('a call is told with its highlights and next steps, and without what they objected to', async () => {
  const app = await withAccount();
  const read = {
    aiEvaluation: 'They are ready.',
    aiHighlights: ['Two doors', 'Too dear'],
    aiObjections: ['Too dear'],
    aiNextSteps: ['The layout'],
  };
  await app.store.put('note', {
    id: 'n1',
    entityType: 'company',
    entityId: 'c1',
    companyId: 'c1',
    noteType: 'call',
    date: '2026-01-05',
    ...read,
  });
  await app.store.put('transcript', {
    id: 't1',
    companyId: 'c1',
    createdAt: '2026-01-04',
    summary: 'They liked it.',
    next_steps: [{ text: 'A visit' }],
  });
  expect((await app.use(zoneMaterial)._roomEntityCalls('company', 'c1')).map(({ summary }) => summary)).toEqual([
    'They are ready.\nHighlights:\n- Two doors\nNext steps:\n- The layout',
    'They liked it.\nNext steps:\n- A visit',
  ]);
});

test('a meeting and what was written of it are one, and one that was not held is none', async () => {
  const app = await withAccount();
  const times = { meetingStart: '2026-01-05T10:00:00Z', meetingEnd: '2026-01-05T11:00:00Z' };
  const meeting = { activityType: 'meeting', companyId: 'c9', status: 'open', ...times };
  await app.store.put('company', { id: 'c9', companyName: 'Nordlight' });
  await app.store.put('activity', { ...meeting, id: 'tour', subject: 'Tour', status: 'done' });
  await app.store.put('activity', { ...meeting, id: 'off', subject: 'Demo', status: 'cancelled', outcome: 'not_held' });
  await app.store.put('activity', { ...meeting, id: 'moved', subject: 'Prices', outcome: 'rescheduled' });
  const today = new Date().toLocaleDateString('sv');
  const fair = { allDay: true, meetingStart: `${today}T00:00Z`, dueDate: today };
  await app.store.put('activity', { ...meeting, id: 'fair', subject: 'Fair', ...fair });
  for (const activityId of ['tour', 'off'])
    await app.store.put('note', {
      entityType: 'company',
      entityId: 'c9',
      companyId: 'c9',
      id: `of ${activityId}`,
      activityId,
      noteType: 'meeting',
      text: 'x',
      date: '2026-01-07T09:00:00Z',
    });
  // It is told of on the day on which they met, and not on which it was written down.
  expect(await app.use(zoneMaterial)._roomEntityCalls('company', 'c9')).toMatchObject([{ subject: 'Tour', at: times.meetingStart }]);
});

test('how to join a meeting, and who booked it, is not told as what came of it', async () => {
  const app = await withAccount();
  const about = { activityType: 'meeting', companyId: 'c1', status: 'done' };
  const invited = { icsUid: 'ics:review', notes: 'Link: https://meet.example/1\nPasscode: 4711\nFrom the invite review.ics.' };
  await app.store.put('activity', { ...about, ...invited, id: 'a', date: '2026-01-03' });
  await app.store.put('activity', {
    ...about,
    id: 'b',
    date: '2026-01-02',
    source: 'booking',
    notes: 'Booked on your booking page by Bo.',
  });
  await app.store.put('activity', { ...about, id: 'c', date: '2026-01-01', notes: 'They want two doors.' });
  expect((await app.use(zoneMaterial)._roomEntityCalls('company', 'c1')).map(({ text }) => text)).toEqual(['', '', 'They want two doors.']);
});
