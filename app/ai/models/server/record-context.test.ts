import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ServerFeature } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { _ccFlattenServer } from '#book/records/shared/flat-value.ts';
import { features } from '#features.server.ts';
import { scriptAi } from '../../../../services/stand-ins/ai.ts';
import { _knowledgeLibraryExtra } from '../shared/knowledge.ts';
import { _aiTruncWarning } from '../shared/routing.ts';
import { accountInsights, cardContext, recordContext } from './door.ts';

let app: TestApp;
const more: ServerFeature = {
  cardContracts: {
    broken: { aiContext: () => Promise.reject(new Error('no')) },
    huge: { aiContext: (_, id) => (id === 'huge' ? 'x'.repeat(70_000) : '') },
    late: { aiContext: (_, id) => (id === 'huge' ? 'LATE' : '') },
  },
};
beforeEach(async () => {
  app = await startTestApp([...features, more]);
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik' });
});
afterEach(() => app.close());
const cards = (id = 'sea', skip?: string[]): Promise<string> => app.use(cardContext).buildCardAIContext('company', id, skip);

test('the cards speak in their order, and only when they have something to say', async () => {
  expect(await cards()).toBe('');
  await app.store.patch('company', 'sea', {
    icpScore: 0,
    companyTechStack: { CRM: 'Paper', HR: '' },
    accountTeam: [{ name: 'Bo', isOwner: true }],
  });
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', companyId: 'sea' });
  await app.store.put('contact', { id: 'gone', firstName: 'Ida', companyId: 'sea', status: 'inactive' });
  await app.store.put('opportunity', { id: 'o', name: 'Loggers', companyId: 'sea', stage: 'Proposal', dealSummary: { risks: 'Price' } });
  await app.store.put('activity', { id: 'a', contactId: 'ann', subject: 'Call', dueDate: '2020-01-02T10:00' });
  await app.store.put('activity', { id: 'b', companyId: 'sea', status: 'done', dueDate: '2020-01-02' });
  await app.store.put('shared_room', { id: 'r', rootType: 'company', rootOriginId: 'sea', collaborators: [{ email: 'cy@x.test' }] });
  await app.store.put('email', { id: 'm', companyId: 'sea', dir: 'in', subject: 'Cold room', date: '2026-01-05' });
  expect((await cards()).replace(/These values.*\n/, '')).toBe(`
=== ANALYSIS (ICP fit + deal qualification) ===
ICP fit: ? (0/100)
Deal "Loggers" [Proposal] qualification:
  Risks: Price

=== SHARING ===
This account IS SHARED with: cy@x.test.

=== ACTIVITIES / TASKS ===
Open:
- task: Call (due 2020-01-02) [open] [OVERDUE]
Recently completed:
- task (due 2020-01-02) [done]

=== TECH STACK ===
- CRM: Paper

=== ACCOUNT TEAM (internal) ===
- Bo [Account Owner]
`);
  expect(await cards('sea', ['sharing'])).not.toContain('SHARING');
  expect(await app.use(recordContext)('company', 'sea')).toMatch(
    /Marsvik.*Ann \[id ann\].*Ida, has left or wants no mail.*from them: 1.*received "Cold room".*TECH STACK/s,
  );
  expect(await cards('huge')).toBe(`\n${'x'.repeat(60_000)}\n…[trimmed to fit context budget]\n`);
});

test('what is due about now stands before what nobody ever ticked off', async () => {
  const put = (id: string, days: number, status: string) =>
    app.store.put('activity', {
      id,
      companyId: 'sea',
      subject: id,
      status,
      meetingStart: new Date(app.now() + days * 86_400_000).toISOString(),
    });
  for (let week = 1; week <= 25; week++) await put(`weekly ${week}`, -7 * week, week % 2 ? 'open' : 'cancelled');
  await put('the offer', 2, 'open');
  expect(await cards()).toMatch(/Open:\n- task: the offer .*\n- task: weekly 1 /);
});

test('of an old customer’s many deals, files and tasks the AI reads those that matter now', async () => {
  for (let at = 1; at < 9; at++) {
    await app.store.put('opportunity', { id: `o${at}`, name: `Deal ${at}`, companyId: 'sea', stage: at < 8 ? 'Closed Won' : 'Demo' });
    await app.store.put('activity', {
      id: `a${at}`,
      companyId: 'sea',
      subject: `Call ${at}`,
      status: 'done',
      completedAt: `2026-01-0${at}`,
    });
    const file = { filename: `File ${at}`, extractedText: 'x'.repeat(8000), uploadedAt: `2026-01-0${at}` };
    await app.store.put('document', { id: `f${at}`, entityType: 'company', entityId: 'sea', ...file });
  }
  const text = await cards();
  expect(text.match(/(Deal|File|Call) \d/g)).toEqual(expect.arrayContaining(['Deal 8', 'File 8', 'Call 8']));
  expect(text).toContain('- task: Call 8 (2026-01-08) [done]');
});

test('a note that is kept to the own side is marked, and left out of what goes to others unread', async () => {
  await app.store.put('note', { id: 'n', entityType: 'company', entityId: 'sea', text: 'They would pay 40k', scopeOverride: 'internal' });
  const read = app.use(recordContext);
  expect(await read('company', 'sea')).toContain('(internal) They would pay 40k');
  expect(await read('company', 'sea', 'toOthers')).not.toContain('40k');
});

test('of a deal the AI reads how firm its seller thinks it is, and whoever reads a mail does not', async () => {
  await app.store.put('opportunity', { id: 'o', name: 'Loggers', companyId: 'sea', dealSummary: { budget: 'Likely', risks: 'The CFO' } });
  const read = app.use(recordContext);
  expect(await read('opportunity', 'o')).toMatch(/^Today is \d{4}-.*=== QUALIFICATION ===\nBudget: Likely\nRisks: The CFO$/s);
  expect(await read('company', 'sea')).toContain('The CFO');
  for (const [type, id] of Object.entries({ opportunity: 'o', company: 'sea' }))
    expect(await read(type, id, 'toOthers')).not.toContain('The CFO');
});

test('documents share one budget, and one without text costs none of it', async () => {
  const file = (id: string, fields: object): Promise<unknown> =>
    app.store.put('document', { id, filename: id, entityType: 'company', entityId: 'sea', ...fields });
  await file('scan', { extractError: 'locked', size: 1536 });
  await file('long', { extractedText: 'x'.repeat(9000) });
  for (let at = 0; at < 9; at++) await file(`d${at}`, { extractedText: 'x'.repeat(8000) });
  const text = await cards();
  expect(text).toMatch(/ATTACHED DOCUMENTS \(11\).*size: 2KB\n\[extract error: locked\].*…\[truncated 1000 more chars\]/s);
  expect(text).toMatch(/DOCUMENT: d3 ---[^-]*\[further content omitted to fit context budget\]\n$/);
});

test.each([
  [
    [
      { t: 'a', done: true },
      { t: 'b', done: false },
    ],
    '[x] a; [ ] b (1/2 done)',
  ],
  [[{ url: 'x.test', label: 'X' }, { url: 'y.test' }], 'X (x.test); y.test'],
  [[[1, 2], [3]], '1 | 2  ;  3'],
  [['a', { b: 1 }], 'a; {"b":1}'],
])('a card’s value in one line: %j', (value, line) => expect(_ccFlattenServer(value)).toBe(line));

test('the knowledge library is cut to its budget', () => {
  const long = { content: 'x'.repeat(5000) };
  const extra = _knowledgeLibraryExtra({
    aiPersona: { knowledgeLibrary: [{ ...long, enabled: false }, { content: ' ' }, long, long, long, long] },
  });
  expect(extra.split('\n\n=== KNOWLEDGE: entry ===\n').map(({ length }) => length)).toEqual([0, 4000, 4000, 946]);
});

test('an account’s insight is its latest summary, else written once for a batch', async () => {
  const insight = (cache = {}, noGenerate = false): Promise<string> =>
    app.use(accountInsights)._resolveEntityAiInsights('sea', app.loadConfig(), cache, { noGenerate });
  expect(await insight()).toBe('');
  const model = await scriptAi(app, ' They ship fish. ');
  const batch = {};
  expect([await insight({}, true), await insight(batch), await insight(batch)]).toEqual(['', 'They ship fish.', 'They ship fish.']);
  // The note may begin with a word to the user, which is none for the account.
  const text = `**Summary:**\n\n${_aiTruncWarning(9000, 3000)}**Three** cold rooms.`;
  await app.store.put('note', { id: 'n', entityId: 'sea', kind: 'ai_summary', text });
  const advice = { promptName: 'Competitor analysis', text: 'Where we can win', createdAt: '2999-01-01T00:00:00Z' };
  await app.store.put('note', { id: 'n2', entityId: 'sea', kind: 'ai_summary', ...advice });
  expect(await insight()).toBe('Three cold rooms.');
  expect(model.asked.map(({ prompt }) => prompt)).toEqual([expect.stringContaining('Marsvik')]);
});

test('a deal and a partner are read with their people, deals and mail, as an account is', async () => {
  await app.store.put('partner', { id: 'par', companyName: 'Harbor' });
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', email: 'ann@harbor.test', partnerId: 'par' });
  await app.store.put('opportunity', { id: 'o', name: 'Loggers', partnerId: 'par', people: ['ann'] });
  await app.store.put('email', { id: 'm', contactId: 'ann', dir: 'in', subject: 'Cold room', date: '2026-01-05' });
  expect(await app.use(recordContext)('partner', 'par')).toMatch(/Harbor.*Ann \[id ann\].*Loggers \[id o\].*received "Cold room"/s);
  expect(await app.use(recordContext)('opportunity', 'o')).toMatch(/Loggers.*Ann \[id ann\].*received "Cold room"/s);
});

test('what a colleague wrote to an account, with a copy to the user, is told as sent', async () => {
  await app.saveConfig({ userEmail: 'me@quill.test' });
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik' });
  const mail = { companyId: 'sea', dir: 'in' as const, subject: 'Our price', date: '2026-01-05' };
  await app.store.put('email', { id: 'copy', addr: 'ida@quill.test', ...mail });
  expect(await app.use(recordContext)('company', 'sea')).toMatch(/from them: 0.*sent "Our price"/s);
});

test('what a friend on file writes to the user’s private mailbox is not read for work', async () => {
  await app.saveConfig({ gmailEmail: 'me@quill.test', extraInboxes: [{ email: 'me@gmail.com' }] });
  await app.store.put('contact', { id: 'bo', firstName: 'Bo', email: 'bo@kay.test' });
  const mail = { addr: 'bo@kay.test', from: 'bo@kay.test', dir: 'in' as const, date: '2026-01-05' };
  await app.store.put('email', { id: 'own', subject: 'Blood test', accountEmail: 'me@gmail.com', ...mail });
  await app.store.put('email', { id: 'job', subject: 'Blood oranges', accountEmail: 'me@quill.test', ...mail });
  const read = await app.use(recordContext)('contact', 'bo');
  expect([read.includes('Blood oranges'), read.includes('Blood test')]).toEqual([true, false]);
});
