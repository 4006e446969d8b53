import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { repRow } from '../shared/reps.ts';
import type { AiRead, ManagerAnswer } from '../shared/routes.ts';

const rep = (name: string, given = {}): ManagerAnswer['reps'][number] => ({ ...repRow({ name, email: '', installId: name }), ...given });
const call = {
  at: 0,
  rep: 'Ben',
  installId: 'Ben',
  company: 'Harbor',
  companyId: '',
  title: 'QBR',
  type: 'meeting',
  summary: '',
  highlights: [],
  nextSteps: [],
};
const calls = [
  {
    ...call,
    customerActions: [],
    objections: [],
    openPricing: '',
    durationMs: 20_000,
    logged: true,
    recorded: true,
    mine: false,
    eid: 'e1',
    repEmail: 'ben@x.io',
  },
];
const manager = {
  ok: true,
  rangeLabel: 'Last 30 days, all',
  paired: true,
  mayClaimHub: false,
  hasRoster: true,
  months: [{ month: '2026-03', amount: 9000, count: 2 }],
  monthsOf: { Ben: [{ month: '2026-03', amount: 4000, count: 1 }] },
  calls,
  reps: [rep('Ann, "Lee"', { won: 2 }), rep('Ben')],
};
const served = serve({ '/api/teamsync/manager': manager });
const toasts: string[] = [];
Object.assign(on, { showToast: ({ title }: { title: string }) => toasts.push(title), zvChart: { tiles: () => {}, bars: () => '' } });
const { openTeam } = await import('./whole.ts');
const shown = (): string => document.body.textContent.replace(/\s+/g, ' ');
const asked = (path: string): number => served.asked.filter((each) => each.path.endsWith(path)).length;

beforeEach(async () => {
  openFrame();
  toasts.length = 0;
  const place = document.createElement('div');
  document.body.append(place);
  await openTeam(place);
});

const structure = (text: string): string => {
  const holder = document.createElement('div');
  holder.innerHTML = String(on._tdClSummary(text));
  return [...holder.querySelectorAll('h4, li, p')].map((each) => `${each.localName}:${each.textContent}`).join('|');
};
test.each([
  ['Next steps: Call them · - Send it', 'h4:Next steps|li:Call them|li:Send it'],
  ['Highlights\n• one\n• two', 'h4:Highlights|li:one|li:two'],
  ['OBJECTIONS to the price', 'h4:OBJECTIONS to the price'],
  ['-dash', 'p:-dash'],
  ['\n \n', ''],
])('a summary %j is laid out as it is meant', (text, laid) => expect(structure(text)).toBe(laid));

test('a read says what it read, in the singular too, and that it was not kept', () => {
  const read = (given: AiRead): string => {
    document.body.innerHTML = on._tdAiReadHtml({ sources: 1, ...given }).text;
    return shown();
  };
  expect(read({ evaluation: 'Fine', stored: false })).toContain('AI read · Ran just now · 1 item read · not stored');
  expect(read({ v: 2, headline: 'Ready', keyAccounts: [{ account: 'Harbor', status: 'open' }] })).toContain('1 source read');
});

test('a rep narrows the tabs without another look; a view of the activity is read once', async () => {
  on._tdOpenTab('calls');
  expect(shown()).toContain('No recap was recorded for this meeting — it was logged as done with no outcome written.');
  expect(shown()).toContain('1 min');
  const before = asked('/manager');
  on._tdSetRep('Ann, "Lee"');
  expect([shown().includes('QBR'), asked('/manager')]).toEqual([false, before]);
  const won = (name: string): string | undefined => {
    on._tdSetRep(name);
    return document.querySelector<HTMLElement>('.td-months > div')?.title;
  };
  on._tdOpenTab('reps');
  expect([won(''), won('Ben'), won('Ann, "Lee"')]).toEqual(['03/26 — $9k · 2 deals', '03/26 — $4k · 1 deal', undefined]);
  served.answers['/api/teamsync/activity'] = {
    ok: true,
    metric: 'notes',
    windowLabel: '',
    bars: [],
    winLoss: [],
    panel: { kind: 'notes', total: 0, evaluated: 0, rows: [] },
  };
  on._tdOpenTab('activity');
  await vi.waitFor(() => expect(shown()).toContain('Won beside lost'));
  await on._tdActLoad();
  expect(asked('/activity')).toBe(1);
  on._tdSetRep('');
  await vi.waitFor(() => expect(asked('/activity')).toBe(2));
});

test('pulling brings the records too, as a deal on file counts as its record says', async () => {
  const before = served.asked.length;
  await on._tdPullNow();
  const pulled = served.asked.slice(before).map(({ path }) => path);
  expect(pulled.indexOf('/api/teamsync/manager')).toBeGreaterThan(pulled.indexOf('/api/recsync/now'));
  expect(pulled).toContain('/api/recsync/now');
});

test('a timeframe of one’s own needs a start, and an end that is not before it', () => {
  const fill = (from: string, to: string): string => {
    on._tdCustomOpen();
    Object.assign(document.getElementById('tdFrom')!, { value: from });
    Object.assign(document.getElementById('tdTo')!, { value: to });
    void on._tdCustomApply();
    return document.getElementById('tdCustomMsg')?.textContent ?? '';
  };
  expect([fill('', ''), fill('2026-02-02', '2026-02-01')]).toEqual(['Pick a start date.', 'The end date is before the start date.']);
  fill('2026-02-02', '');
  expect(on._tdViewQS('calls')).toBe('range=custom&days=30&from=2026-02-02&to=&metric=calls');
});

test('the export holds each name as one cell, and a month of one deal says so', async () => {
  let file: Blob | undefined;
  vi.spyOn(URL, 'createObjectURL').mockImplementation((given) => ((file = given as Blob), 'blob:x'));
  const click = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {});
  on._tdExport();
  expect((await file?.text())?.split('\n')[1]).toMatch(/^"Ann, ""Lee""",,0,/);
  expect((click.mock.contexts[0] as HTMLAnchorElement).download).toBe('team-Last-30-days-all.csv');
  document.body.innerHTML = String(on._tdMonthChart([{ month: '2026-03', amount: 0, count: 1 }]));
  const bar = document.querySelector<HTMLElement>('.td-months i');
  expect([bar?.style.height, bar?.parentElement?.title]).toEqual(['2px', '03/26 — $0 · 1 deal']);
});

test('targets are summed as they are typed, and nobody is listed twice', async () => {
  const ben = { name: 'Ben', synced: true, targets: [0, 0, 0, 0], actual: [], weighted: [] };
  served.answers['/api/teamsync/forecast'] = {
    ok: true,
    fy: 2026,
    startMonth: 1,
    quarter: 0,
    metric: 'revenue',
    stages: [],
    reps: [ben],
    weights: {},
  };
  await on._tdTargetsOpen();
  const inputs = [...document.querySelectorAll<HTMLInputElement>('[data-tgt="0"]')];
  for (const [at, typed] of ['1.5m', '12k', '$12,000', ''].entries()) inputs[at]!.value = typed;
  on._tdTargetsSum();
  expect(document.getElementById('tdTgtSum_0')?.textContent).toBe('$1.5M');
  inputs[0]!.value = '62.500';
  on._tdTargetsSum();
  expect(document.getElementById('tdTgtSum_0')?.textContent).toBe('$86.5k');
  Object.assign(document.getElementById('tdTgtNew')!, { value: ' BEN ' });
  on._tdTargetsAddRep();
  expect([toasts, on._tdTgtNames]).toEqual([['BEN is already listed'], ['Ben']]);

  served.answers['/api/teamsync/targets'] = { ok: true };
  Object.assign(document.getElementById('tdTgtStart')!, { value: '2' });
  await on._tdTargetsSave(document.createElement('button'));
  const sent = served.asked.findLast(({ path }) => path.endsWith('/targets'))?.body;
  expect(sent).toMatchObject({ startMonth: 2, targets: { Ben: ['62.500', '12k', '$12,000', ''] } });
  expect(sent).not.toHaveProperty('fy');
});

test('targets that are saved from another tab leave what it shows', async () => {
  on._tdOpenTab('calls');
  served.answers['/api/teamsync/targets'] = { ok: true };
  await on._tdTargetsOpen();
  await on._tdTargetsSave(document.createElement('button'));
  expect(document.getElementById('tdTab')?.textContent).toContain('Harbor');
});

test('news of a colleague leave the activity as it stands while it is read again', async () => {
  on._tdSetRep('');
  served.answers['/api/teamsync/activity'] = {
    ok: true,
    metric: 'notes',
    windowLabel: '',
    bars: [],
    winLoss: [],
    panel: { kind: 'notes', total: 0, evaluated: 0, rows: [] },
  };
  on._tdOpenTab('activity');
  await vi.waitFor(() => expect(shown()).toContain('Won beside lost'));
  served.answers['/api/teamsync/ai-reads'] = { ok: true, reads: [{ id: 'r1', label: 'Read on Monday' }] };
  await on._tdAiHistory();
  const before = asked('/activity');
  await on._tdLoad();
  await vi.waitFor(() => expect(asked('/activity')).toBe(before + 1));
  await vi.waitFor(() => expect(document.querySelector('#tdTab .waiting')).toBeNull());
  expect(shown()).toContain('Read on Monday');
  on._tdOpenTab('reps');
});

test('an AI’s read of a view outlives what colleagues do meanwhile, and so does an earlier one that was opened', async () => {
  let notes = 0;
  served.answers['/api/teamsync/activity'] = () => {
    const panel = { kind: 'notes', total: ++notes, evaluated: 0, rows: [] };
    return { ok: true, metric: 'notes', windowLabel: '', bars: [], winLoss: [], panel };
  };
  const news = async (): Promise<void> => {
    const before = notes;
    await on._tdLoad();
    await vi.waitFor(() => expect(shown()).toContain(`Notes${before + 1}0 read`));
  };
  on._tdOpenTab('activity');
  await on._tdActPick('notes');
  const answer = Promise.withResolvers<void>();
  served.answers['/api/teamsync/ai-summary'] = async () => (await answer.promise, { ok: true, v: 2, headline: 'Ready to sign' });
  const run = (): HTMLButtonElement => document.querySelector<HTMLButtonElement>('#tdAiRun')!;
  const read = on._tdAiSummary(run());
  await news();
  expect([shown().includes('Reading the team…'), run().disabled]).toEqual([true, true]);
  answer.resolve();
  await read;
  expect([shown().includes('Ready to sign'), run().disabled, run().textContent]).toEqual([true, false, '↻ Re-read']);

  served.answers['/api/teamsync/ai-reads'] = { ok: true, read: { v: 2, headline: 'Slow in May' } };
  await on._tdAiHistory();
  await on._tdAiOpen('r1');
  await news();
  expect(shown()).toContain('Slow in May');
  await on._tdAiHistory();
  expect([shown().includes('Slow in May'), shown().includes('Ready to sign')]).toEqual([false, true]);
  on._tdOpenTab('reps');
});

test('the team opens where somebody can be added, and not on the button that takes the first one off', async () => {
  served.answers['/api/teamsync/roster'] = { ok: true, members: [{ id: 'm1', name: 'Ann', email: 'ann@quill.example' }], suggested: [] };
  await on._tdRosterOpen();
  expect(document.activeElement?.id).toBe('tdRosterEmail');

  const members = Array.from({ length: 40 }, (_, at) => ({ id: `m${at}`, name: `Rep ${at}`, email: '' }));
  served.answers['/api/teamsync/roster'] = { ok: true, members, suggested: [] };
  await on._tdRosterOpen();
  const dialog = (): Element => document.querySelector('#tdRoster[open]')!;
  expect(dialog().scrollTop).toBe(0);
  dialog().scrollTop = 50;
  await on._tdRosterPost({ remove: 'm9' });
  expect(dialog().scrollTop).toBe(50);
});

test('a rep whose last open deal was closed can still be exchanged for all', async () => {
  const summary = { deals: 0, amount: 0, weighted: 0, blank: 0 };
  served.answers['/api/teamsync/qbr'] = { ok: true, rows: [], summary, reps: ['Ann'] };
  on._tdOpenTab('qbr');
  await on._tdQbrSetRep('Ben');
  const choice = [...document.querySelectorAll('select')].find(({ options }) => options[0]?.text === 'All reps');
  expect([choice?.value, choice?.options.length]).toEqual(['Ben', 3]);
});

test('a rep chosen while another time is read stays on offer there, and the figures are of that time', async () => {
  on._tdOpenTab('calls');
  served.answers['/api/teamsync/manager'] = { ...manager, reps: [rep('Ann', { calls: 400 })], calls: [{ ...calls[0], rep: 'Ann' }] };
  const reading = on._tdSetRange('week');
  on._tdSetRep('Ben');
  await reading;
  expect(on._tdData?.reps).toHaveLength(1);
  const choice = [...document.querySelectorAll('select')].find(({ options }) => options[0]?.text === 'All reps');
  expect([choice?.value, choice?.options.length]).toEqual(['Ben', 3]);
  on._tdSetRep('');
  expect(shown()).toContain('The latest 1 of 400 are listed.');
  served.answers['/api/teamsync/manager'] = manager;
});

test('what was drafted for a deal is saved once, however often that is pressed, and stays after a refusal', async () => {
  served.answers['/api/teamsync/qbr/draft'] = { ok: true, drafted: { risks: 'Slow' } };
  served.answers['/api/teamsync/qbr/apply'] = { ok: false, error: 'No' };
  await on._tdQbrDraft('o1');
  const before = asked('/apply');
  await Promise.all([on._tdQbrApply('o1'), on._tdQbrApply('o1')]);
  expect(asked('/apply')).toBe(before + 1);
  served.answers['/api/teamsync/qbr/apply'] = { ok: true, wrote: ['risks'], refused: [] };
  await on._tdQbrApply('o1');
  expect([asked('/apply'), toasts]).toEqual([before + 2, ['Could not save', 'Saved to the deal']]);
});

test('the deals under review stay listed while they are read again after a draft', async () => {
  const row = { oppId: 'o1', companyId: '', company: 'Harbor', name: 'Cranes', rep: '', stage: 'Proposal', amount: 1, closeDate: '' };
  const listed: number[] = [];
  served.answers['/api/teamsync/qbr'] = () => {
    listed.push(document.querySelectorAll('.td-deal').length);
    return { ok: true, rows: [row], summary: { deals: 1, amount: 1, weighted: 1, blank: 1 }, reps: [] };
  };
  on._tdOpenTab('qbr');
  await on._tdQbrLoad(true);
  listed.length = 0;
  await on._tdQbrDraft('o1');
  await on._tdQbrDiscard('o1');
  await on._tdQbrDraft('o1');
  await on._tdQbrApply('o1');
  expect(listed).toEqual([1, 1]);

  // A colleague's work comes in while the report is written, and again while it is read.
  row.companyId = 'harbor';
  await on._tdQbrLoad(true);
  const written = Promise.withResolvers<void>();
  served.answers['POST /api/company-report'] = async () => (await written.promise, { ok: true, html: '<p>All about Harbor</p>' });
  const reported = on._tdDealReport(0, document.createElement('button'));
  await on._tdQbrLoad(true);
  written.resolve();
  await reported;
  const place = (): HTMLElement => document.getElementById('tdReport')!;
  expect([place().textContent, place().hidden]).toEqual(['All about Harbor', false]);
  await on._tdQbrLoad(true);
  expect([place().textContent, place().hidden]).toEqual(['All about Harbor', false]);
});

test('the report that was asked for last stays, though an earlier one comes after it', async () => {
  document.body.insertAdjacentHTML('beforeend', '<div id="tdReport"></div>');
  on._tdDealIx.push({ companyId: 'slow', company: 'Slow' }, { companyId: 'fast', company: 'Fast' });
  const at = on._tdDealIx.length - 2;
  const slow = Promise.withResolvers<void>();
  served.answers['POST /api/company-report'] = async ({ companyId }: { companyId: string }) => {
    if (companyId === 'slow') await slow.promise;
    return { ok: true, html: `<p>All about ${companyId}</p>` };
  };
  const [first, last] = [0, 1].map((row) => on._tdDealReport(at + row, document.createElement('button')));
  await last;
  slow.resolve();
  await first;
  expect(document.getElementById('tdReport')?.textContent).toBe('All about fast');
});
