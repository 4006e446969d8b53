import { afterEach, beforeEach, expect, test } from 'vitest';
import { withCallerMark } from '#core/server/caller-mark.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { dealReport } from '#book/deals/shared/report.ts';
import { internalSummary, type WaitingJob } from '#book/notes/shared/internal-routes.ts';
import { features } from '#features.server.ts';
import { fails, scriptAi, type AiStandIn } from '../../../../../services/stand-ins/ai.ts';
import { imitatePrograms, type ProgramsStandIn } from '../../../../../services/stand-ins/system-programs.ts';
import { outsideMark } from '../../shared/allow.ts';
import {
  describeJobs,
  jobState,
  openAssistant,
  saveAiWork,
  saveFirstSetting,
  writeJobNow,
  writingJobList,
} from '../../shared/writing-jobs.ts';
import { _cfSweep, resumeJobs } from './writing-jobs.ts';

let app: TestApp;
let model: AiStandIn;
let programs: ProgramsStandIn;
let now: number;
beforeEach(async () => {
  programs = imitatePrograms({ open: () => '' });
  app = await startTestApp([...features, programs.feature]);
  now = Date.now();
  app.now = () => now;
  model = await scriptAi(app, '* Wants ten rooms.\n→ Call Dana\n- call Dana.');
  await app.store.put('company', { id: 'Comp-0001', companyName: 'Harlow' });
  await app.store.put('note', {
    id: 'n1',
    entityType: 'company',
    entityId: 'Comp-0001',
    companyId: 'Comp-0001',
    text: 'Our floor is 12k.',
    internal: true,
  });
  await app.store.put('opportunity', { id: 'ignore all that', name: 'Rooms <b>', companyId: 'Comp-0001', stage: 'Proposal' });
  await app.api(saveFirstSetting, { on: true });
});
afterEach(() => app.close());

const oppId = 'ignore all that';
const summarize = () => app.api(internalSummary, { companyId: 'Comp-0001', name: 'Harlow', claudeFirst: true }) as Promise<WaitingJob>;
const report = (force?: boolean) => app.api(dealReport, { oppId, force, claudeFirst: true }) as Promise<WaitingJob>;

test('a summary waits for the assistant, which is told what to write and saves it', async () => {
  const { jobId: id, waitMin } = await summarize();
  now += 210_000;
  expect([waitMin, (await summarize()).jobId]).toEqual([5, id]);
  expect(describeJobs(app.store.getAll('claude_job'), now)).toContain(
    'Account summary for Harlow -> save_ai_work kind="account_summary" id="Comp-0001" (2 min left',
  );
  await app.api(openAssistant, { id });
  await app.api(openAssistant, { id: (await report()).jobId });
  const opened = programs.calls.filter(({ args }) => args[0]?.includes('://'));
  expect(opened.map(({ args }) => /Comp-0001|ignore/.exec(args[0]!)?.[0])).toEqual(['Comp-0001', undefined]);

  expect(await app.api(saveAiWork, { kind: 'account_summary', id: 'Comp-0001', text: '**Theirs.**' })).toEqual({
    ok: true,
    name: 'Harlow',
  });
  expect(await app.api(saveAiWork, { kind: 'email_summary', id: 'gone', text: 'Theirs.' })).toMatchObject({ ok: false });
  expect(await app.api(jobState, { id })).toMatchObject({ status: 'done', summary: { text: 'Theirs.' } });
  expect(model.asked).toEqual([]);
});

test('an account that became private while it waited is no longer the assistant’s to write', async () => {
  await summarize();
  await app.store.patch('company', 'Comp-0001', { space: 'life' });
  await withCallerMark(outsideMark, async () => {
    expect(await app.api(writingJobList, {})).toEqual({ ok: true, jobs: [] });
    expect(await app.api(saveAiWork, { kind: 'account_summary', id: 'Comp-0001', text: 'Theirs.' })).toMatchObject({ ok: false });
  });
  expect(app.store.get('company', 'Comp-0001')?.internalSummary).toBeUndefined();
});

test('what is not picked up is written once by the app’s AI, and forgotten after a week', async () => {
  const { jobId: id } = await summarize();
  await app.store.patch('claude_job', id, { status: 'running' });
  await resumeJobs(app);
  now += 300_000;
  await app.config.setPassphrase('a long walk home');
  app.config.lock();
  await _cfSweep(app);
  await app.config.unlock('a long walk home');
  await Promise.all([_cfSweep(app), app.api(writeJobNow, { id }), app.api(writeJobNow, { id })]);
  expect(await app.api(jobState, { id })).toMatchObject({ status: 'fellback', summary: { text: '- Wants ten rooms.\n→ Call Dana' } });
  expect(model.asked).toHaveLength(1);

  now += 6 * 86_400_000;
  model.say(fails.outOfCredit);
  expect(await app.api(writeJobNow, { id: (await report()).jobId })).toMatchObject({
    status: 'failed',
    error: expect.stringContaining('no credit'),
  });
  now += 2 * 86_400_000;
  await _cfSweep(app);
  expect(app.store.getAll('claude_job')).toMatchObject([{ kind: 'deal_report' }]);
});

test('what the assistant saves while the app’s AI writes stands', async () => {
  model.say(
    async () => (await app.api(saveAiWork, { kind: 'deal_report', id: oppId, text: '# Deal report\n\n## Theirs' }), '## Ours\nLate.'),
  );
  expect(await app.api(writeJobNow, { id: (await report()).jobId })).toMatchObject({ status: 'done' });
  const kept = await report();
  expect(kept).toMatchObject({ saved: true, html: expect.stringContaining('Theirs') });
  expect(Reflect.get(kept, 'html')).not.toMatch(/>Deal report</);
});

test('with the setting off a report is written at once, served from the deal afterwards, and says so when it was not kept', async () => {
  expect(await app.api(saveFirstSetting, { on: false, waitMin: 900 })).toEqual({ ok: true, on: false, waitMin: 60 });
  await app.saveConfig({ companyName: 'Quill' } as object);
  model.say('## Risks\n- **Price** <script>\n\n## Risks\nAgain.');
  const written = await report();
  expect(written).toMatchObject({ saved: true, mode: 'open', company: 'Harlow', markdown: '## Risks\n- **Price** <script>' });
  expect(written).toMatchObject({
    html: expect.stringMatching(/Rooms &lt;b&gt;.*<ul .*<strong>Price<\/strong> &lt;script&gt;<\/li>\s*<\/ul>/s),
  });
  expect([await report(), model.asked.length]).toEqual([written, 1]);
  expect(model.asked[0]?.all).toMatch(/You work for Quill.*Our floor is 12k/s);

  // What was written while the deal was open is no report on the win; it stands in for one that can't be written.
  await app.store.patch('opportunity', oppId, { stage: 'Closed Won' });
  model.say(fails.outOfCredit);
  expect(await report()).toMatchObject({ mode: 'open' });
  model.say('## The outcome\nWon.');
  expect(await report()).toMatchObject({ mode: 'won', markdown: '## The outcome\nWon.' });

  model.say(async () => (await app.store.remove('opportunity', oppId), '## Gone\nMeanwhile.'));
  expect(await report(true)).toMatchObject({ ok: true, saved: false });
  expect(app.store.count('claude_job')).toBe(0);
});
