import { Resolver } from 'node:dns/promises';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { tableName } from '#core/shared/records.ts';
import { beganAt } from '#book/deals/shared/closed-at.ts';
import { saveSummary } from '#book/deals/shared/rating-routes.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { linkDeals } from '#insight/competitors/shared/competitor.ts';
import {
  dealsRetrospective,
  deliverability,
  leadFunnel,
  pipelineAnalytics,
  sendAnalytics,
  type PipelineAnalytics,
} from '../../shared/analysis.ts';
import { openingWord, series } from './analytics.ts';
import { lintOne, readDns } from './deliverability.ts';
import { makeMemo } from './memo.ts';
import { _paNear } from './competition.ts';
import { paWonAt } from './deals.ts';
import { wasAnswered, type Tracked } from './sends.ts';

const day = 86_400_000;

async function start(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  return app;
}

test('an answer counts for the latest mail before it, after a minute and within 30 days', () => {
  const rows: [sends: number[], answers: number[], first: boolean][] = [
    [[0], [30_000], false],
    [[0], [120_000], true],
    [[0, 4 * day], [5 * day], false],
    [[0], [31 * day], false],
  ];
  for (const [sends, answers, first] of rows) expect([answers, wasAnswered(0, sends, answers)]).toEqual([answers, first]);
  expect(wasAnswered(4 * day, [0, 4 * day], [5 * day])).toBe(true);
  expect(openingWord('RE: [EXTERNAL] Quick question')).toBe('quick');
  const at = (days: number): Tracked => ({ time: new Date(2026, 0, 1 + days).getTime() }) as Tracked;
  expect(series([at(0), at(6), at(7)], 90).map(({ n }) => n)).toEqual([2, 1]);
});

test('sends are told by person, sequence and trait; a scanner’s open is none', async () => {
  const app = await start();
  const ago = (ms: number): string => new Date(Date.now() - ms).toISOString();
  const sent = ago(4 * day);
  const track = (id: string, more: object): Promise<unknown> =>
    app.store.put('email_track', { id, toKey: `${id}@quill.example`, subject: 'Is 5 enough?', sentAt: sent, ...more });
  await track('a', { openCount: 1, firstOpenAt: ago(3 * day), sequenceName: 'Spring', sequenceId: 's', stepNum: 1 });
  const scanned = { clickCount: 1, clickSuspect: true, firstOpenAt: new Date(Date.parse(sent) + 20_000).toISOString() };
  await track('b', { openCount: 1, ...scanned, accountEmail: 'ann@quill.example' });
  await app.store.put(tableName('email'), { id: 'm', addr: 'a@quill.example', from: 'a@quill.example', date: ago(2 * day) });
  await app.store.put(tableName('email'), { id: 'away', addr: 'b@quill.example', subject: 'Out of office', date: ago(2 * day) });
  // A mail keeps the name that its sequence had when it left.
  await app.store.put('sequence', { id: 's', name: 'Spring and summer' });
  // A follow-up bears the subject of the mail before it.
  await app.store.put('followup', { id: 'first', name: 'First', subject: 'Is {{number}} enough?' });
  await app.store.put('followup', { id: 'second', name: 'Second', subject: 'Re: {{prev_subject}}' });
  await app.store.put('email_send', { id: 'sa', trackId: 'a', followupId: 'second' });
  // What the user writes back in the thread is no use of its template.
  await track('answer', { subject: 'Re: Is 5 enough?', sentAt: ago(40 * day) });
  const all = await app.api(sendAnalytics, { days: 30 });
  expect(await app.api(sendAnalytics, { days: 60 })).toMatchObject({
    templatePerformance: expect.arrayContaining([expect.objectContaining({ label: 'First', n: 1 })]),
  });
  expect(all).toMatchObject({
    templatePerformance: expect.arrayContaining([
      expect.objectContaining({ label: 'Second', n: 1 }),
      expect.objectContaining({ label: 'First', n: 1 }),
    ]),
    totals: { n: 2, opens: 1, replies: 1, suspectOpens: 1 },
    subjects: [{ label: 'Is 5 enough?', n: 2 }],
    sequences: [{ label: 'Spring and summer', seqId: 's', steps: [{ step: 1, n: 1, matureN: 1 }] }],
    acctNames: ['ann@quill.example'],
  });
  expect(await app.api(sendAnalytics, { days: 30, seq: '__none__' })).toMatchObject({ totals: { n: 1, opens: 0 } });

  // Of a mailbox count also the untracked mails that left from it, and no others.
  await track('c', { accountEmail: 'ann@quill.example', sequenceId: 's', stepNum: 1 });
  for (const [id, accountEmail] of Object.entries({ s1: 'Ann@quill.example', s2: 'ann@quill.example', s3: 'bo@quill.example' }))
    await app.store.put('email_send', { id, accountEmail, sequenceId: 's', stepNum: 1, status: 'sent', sentAt: sent });
  expect(await app.api(sendAnalytics, { days: 30, acct: 'ann@quill.example' })).toMatchObject({
    sequences: [{ sends: 2, tracked: 1, steps: [{ sends: 2 }] }],
  });
});

test('mail came back only where a report says that the address failed for good', async () => {
  const app = await start();
  const at = new Date().toISOString();
  const track = (id: string, more: object): Promise<unknown> =>
    app.store.put('email_track', { id, toKey: `${id}@quill.example`, sentAt: at, ...more });
  await track('away', { bounce: { kind: 'ooo', at } });
  await track('gone', { bounce: { kind: 'hard', at }, bounced: true });
  await track('old', {});
  const emailCandidates = [{ address: 'Old@quill.example', deliverable: 'bounced' }];
  await app.store.put('contact', { id: 'c', email: 'new@quill.example', emailCandidates });
  expect(await app.api(deliverability, {})).toMatchObject({ sending: { sends: 3, bounced: 2, undeliverableContacts: 0 } });
});

test('the domain that is checked is the one that mail leaves from', async () => {
  const app = await start();
  await app.saveConfig({ fromEmail: 'ann@quill.example', gmailEmail: 'Ann@gmail.com' });
  expect(await app.api(deliverability, {})).toMatchObject({ dns: { account: 'ann@gmail.com', freebie: true } });
});

test('a record that the user has added since shows at the next look, and a domain in order is not asked again', async () => {
  const app = await start();
  await app.saveConfig({ gmailEmail: 'ann@kranz.example' });
  const hosts = vi.spyOn(Resolver.prototype, 'resolveMx').mockResolvedValue([{ exchange: 'mx.kranz.example', priority: 1 }]);
  const texts = vi.spyOn(Resolver.prototype, 'resolveTxt').mockRejectedValue(Object.assign(new Error('none'), { code: 'ENODATA' }));
  onTestFinished(() => [hosts, texts].forEach((spy) => spy.mockRestore()));
  const hasSpf = async (): Promise<unknown> => {
    const answer = await app.api(deliverability, {});
    return answer.ok && answer.dns?.spf?.ok;
  };
  expect(await hasSpf()).toBe(false);
  texts.mockImplementation(async (name) => [
    [name.startsWith('_dmarc') ? 'v=DMARC1; p=none' : name.includes('_domainkey') ? 'v=DKIM1' : 'v=spf1 -all'],
  ]);
  expect(await hasSpf()).toBe(true);
  texts.mockClear();
  expect([await hasSpf(), texts.mock.calls.length]).toEqual([true, 0]);
});

test('a template that was put into the archive is warned of no more', async () => {
  const app = await start();
  await app.store.put('followup', { id: 'used', name: 'Spring', subject: 'Hello', htmlBody: 'Buy now' });
  await app.store.put('followup', { id: 'old', name: 'Winter', subject: 'Buy now', archived: true });
  expect(await app.api(deliverability, {})).toMatchObject({ findings: [{ where: 'Spring', issue: 'Spam-trigger phrasing' }] });

  // Few of them show, so those come first whose words need a change.
  await app.store.put('followup', { id: 'a', name: 'A', subject: 'Hello', body: 'https://quorvel.example' });
  await app.store.put('followup', { id: 'b', name: 'B', subject: 'Act now' });
  expect(await app.api(deliverability, {})).toMatchObject({ findings: [{ where: 'Spring' }, { where: 'B' }, { where: 'A' }] });
});

test('a silent resolver is no missing record, and is asked again', async () => {
  const app = await start();
  await app.saveConfig({ dnsUrl: 'http://127.0.0.1:9' });
  const block = await readDns(app, 'quill.example', 'ann@quill.example', ['127.0.0.1:9']);
  expect([block.mx, block.spf, block.dmarc, block.dkim].map((check) => [check?.ok, check?.unknown])).toEqual(Array(4).fill([false, true]));
  expect(await readDns(app, 'gmail.com', 'ann@gmail.com')).toMatchObject({ freebie: true, spf: null });

  // What the firm's domain says of its mail holds for the offices below it.
  const names = createServer(({ url = '' }, reply) => {
    const Answer = url.includes('name=_dmarc.quill.example') ? [{ type: 16, data: '"v=DMARC1; p=reject; sp=quarantine"' }] : undefined;
    reply.end(JSON.stringify({ Status: Answer ? 0 : 3, Answer }));
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void names.close());
  await once(names, 'listening');
  await app.saveConfig({ dnsUrl: `http://127.0.0.1:${(names.address() as AddressInfo).port}` });
  const [firm, office] = await Promise.all(
    ['quill.example', 'uk.quill.example'].map((domain) => readDns(app, domain, `ann@${domain}`, ['127.0.0.1:9'])),
  );
  expect([firm?.dmarc, office?.dmarc]).toMatchObject([
    { ok: true, policy: 'reject' },
    { ok: true, policy: 'quarantine' },
  ]);

  const memo = makeMemo();
  const work = vi.fn(async () => 1);
  expect(await Promise.all([memo('a', 1000, work), memo('a', 1000, work)])).toEqual([1, 1]);
  expect(work).toHaveBeenCalledTimes(1);
  await expect(memo('b', 1000, () => Promise.reject(new Error('no')))).rejects.toThrow('no');
  expect([await memo('b', 1000, work), memo.size()]).toEqual([1, 2]);

  const issues = (subject: string, body = ''): string[] => lintOne('x', subject, body).findings.map(({ issue }) => issue);
  expect(issues('ROI for the CFO')).toEqual([]);
  expect(issues('Contact now', 'Alle Gewinner stehen fest.')).toEqual([]);
  expect(lintOne('x', 'GRÜSSE AUS KÖLN', '').findings[0]?.detail).toMatch(/^GRÜSSE AUS KÖLN — /);
  expect(issues('Act now', 'A RISK-FREE&nbsp;offer')).toEqual(['Spam-trigger phrasing']);
  expect(issues('BIG NEWS!!', `<a href="https://x.example">one</a> ${'word '.repeat(23)}`)).toEqual([
    'Shouty subject',
    'Stacked punctuation in subject',
    'Thin body around a link',
  ]);
});

test('a slip of the pen joins the right competitor, and a lead is followed to its win', async () => {
  const near: [string, string, boolean][] = [
    ['nordlight', 'nordlihgt', true],
    ['nordlight', 'nordligt', true],
    ['nordlight', 'nordlicht', true],
    ['nordlight', 'northlicht', false],
    ['abc', 'abd', false],
  ];
  for (const [a, b, is] of near) expect([a, b, _paNear(a, b)]).toEqual([a, b, is]);
  const app = await start();
  await app.store.put('lead', {
    id: 'l',
    name: 'Dana',
    source: 'Fair',
    contactId: 'c',
    convertedAt: '2026-02-11',
    createdAt: '2026-02-01',
  } as never);
  await app.store.put('contact', { id: 'c', firstName: 'Dana', leadId: 'l' });
  const stageHistory = [
    { stage: 'Proposal', at: '2026-03-01' },
    { stage: 'Closed Won', at: '2026-03-05' },
  ];
  const deal = {
    id: 'd',
    name: 'Sensors',
    contactId: 'c',
    stage: 'Closed Won',
    amount: 1200,
    createdAt: '2026-02-21',
    closeDate: '2026-03-05',
    stageHistory,
  };
  await app.store.put('opportunity', deal as never);
  await app.api(saveSummary, { oppId: 'd', summary: { competition: 'Nordlihgt' } });
  expect(new Date(paWonAt(app.store.get('opportunity', 'd')!)!).toISOString()).toContain('2026-03-05');
  expect(await app.api(leadFunnel, {})).toMatchObject({
    totals: { leads: 1, opp: 1, won: 1 },
    rates: { convert: 100, toClose: 100 },
    bySource: [{ source: 'Fair', won: 1 }],
  });
  expect(await app.api(pipelineAnalytics, { days: 3650 })).toMatchObject({
    totals: { won: 1, wonValue: 1200, winRate: 100 },
    competition: { contested: { deals: 1 }, byCompetitor: [{ name: 'Nordlihgt' }] },
    sources: [{ source: 'Fair', won: 1 }],
  });
});

test('the sales cycle begins where the deal’s own page has it begin', async () => {
  const app = await start();
  const [today, lastYear] = [localDay(new Date()), new Date().getFullYear() - 1];
  const won = { stage: 'Closed Won', closeDate: `${lastYear}-03-11` };
  // It was put on file after it closed: that says nothing of when it began.
  await app.store.put('opportunity', { id: 'late', name: 'Docks', ...won });
  expect(await app.api(pipelineAnalytics, { days: 3650 })).toMatchObject({ totals: { won: 1, avgCycleDays: null } });
  await app.store.put('opportunity', { id: 'moved', name: 'Piers', ...won, oppCreated: `${lastYear}-03-01` });
  expect(await app.api(pipelineAnalytics, { days: 3650 })).toMatchObject({ totals: { won: 2, avgCycleDays: 10 } });
  const began = ['late', 'moved'].map((id) => _cfDayOf(beganAt(app.store.get('opportunity', id)!)));
  expect(began).toEqual(['', `${lastYear}-03-01`]);
  expect(_cfDayOf(beganAt({ ...app.store.get('opportunity', 'late')!, stage: 'Proposal' }))).toBe(today);
  const wonAbroad = {
    id: 'x',
    stage: 'Closed Won',
    createdAt: '2027-01-02T12:00:00Z',
    closedDay: '2027-01-01',
    stageEnteredAt: '2027-01-02T13:00:00Z',
  };
  expect(beganAt(wonAbroad)).toBe(wonAbroad.createdAt);
});

test('a lost deal reached the stage that it was lost from, also where it was imported there', async () => {
  const app = await start();
  await app.store.put('opportunity', { id: 'docks', name: 'Docks', stage: 'Proposal' });
  await app.store.patch('opportunity', 'docks', { stage: 'Closed Lost' });
  const { funnel } = (await app.api(pipelineAnalytics, { days: 30 })) as PipelineAnalytics;
  expect(funnel.map(({ reached }) => reached)).toEqual([1, 1, 1, 0, 0, 0]);
});

test('a source and a partner are one, however they were typed', async () => {
  const app = await start();
  for (const [id, source, partnerName] of [
    ['a', 'web-form', 'Société Orr'],
    ['b', 'Web form', 'societe orr'],
    ['c', 'Web Form ', 'Société  Orr'],
  ] as const) {
    await app.store.put('lead', { id, name: id, source });
    await app.store.put('opportunity', { id: `deal-${id}`, name: id, source, partnerName, stage: 'Closed Won' });
  }
  expect(await app.api(leadFunnel, {})).toMatchObject({ bySource: [{ source: 'web-form', lead: 3 }] });
  expect(await app.api(pipelineAnalytics, { days: 30 })).toMatchObject({
    byPartner: [{ partner: 'Société Orr', deals: 3 }],
    sources: [{ deals: 3, won: 3 }],
  });
});

test('a deal counts once against a competitor that it names and that was linked to it', async () => {
  const app = await start();
  await app.store.put('entity_def', { id: 'custom-entity-registry', types: { competitor: { label: 'Competitors' } } });
  await app.store.put(tableName('competitor'), { id: 'frost', name: 'Frostline', aliases: 'FL; Polarin' });
  const lost = { stage: 'Closed Lost', closeDate: localDay(new Date()) };
  await app.store.put('opportunity', { id: 'linked', name: 'Docks', ...lost });
  await app.store.put('opportunity', { id: 'both', name: 'Piers', ...lost, competitor: 'Frostlin AG' });
  await app.store.put('opportunity', { id: 'renamed', name: 'Locks', ...lost, competitor: 'Polarin' });
  await app.store.put('opportunity', { id: 'neither', name: 'Gates', ...lost, competitor: 'N/A' });
  await app.api(pipelineAnalytics, { days: 90 });
  await app.api(linkDeals, { type: tableName('competitor'), id: 'frost', oppIds: ['linked', 'both'] });
  expect(await app.api(pipelineAnalytics, { days: 90 })).toMatchObject({
    competition: { contested: { deals: 3, lost: 3 }, uncontested: { deals: 1 }, byCompetitor: [{ name: 'Frostline', deals: 3, lost: 3 }] },
  });
});

test('a reason names the account of its deal, be it a partner', async () => {
  const app = await start();
  const lost = { stage: 'Closed Lost', closeDate: localDay(new Date()), lostReason: 'Price' };
  await app.store.put('opportunity', { id: 'docks', name: 'Docks', ...lost, company: 'Marsvik Seafood' });
  await app.store.put('opportunity', { id: 'piers', name: 'Piers', ...lost, partnerId: 'cor', partnerName: 'Corvane' });
  const { lost: told } = (await app.api(dealsRetrospective, { days: 90 })) as { lost: { company: string }[] };
  expect(told.map(({ company }) => company).toSorted()).toEqual(['Corvane', 'Marsvik Seafood']);
});
