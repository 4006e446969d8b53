import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const { answers, asked } = serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} } });
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const { adviceIn } = await import('./ai-runs.ts');

const column = (at: number): string => document.getElementById(`ddCol${at}`)?.textContent.replace(/\s+/g, ' ') ?? '';
const toasts = (): string =>
  [...document.querySelectorAll('.toast')].map(({ textContent }) => textContent.replace(/\s+/g, ' ').trim()).join(' | ');
const sent = (path: string): unknown => asked.findLast((one) => one.path === path && one.body)?.body;
const run = (id: string, text: string) => ({
  id,
  text,
  promptName: 'Fit',
  entityType: 'company',
  entityId: 'c1',
  createdAt: `2026-03-0${id}`,
});

beforeEach(async () => {
  for (const left of document.querySelectorAll('.toast, dialog')) left.remove();
  Object.assign(answers, {
    '/api/dd-list': { ok: true, companies: [{ id: 'c1', name: 'Marsvik Ice!', count: 1 }] },
    'GET /api/config': { aiPersona: { promptLibrary: [{ name: 'Fit', prompt: 'Does {{company}} fit?' }] } },
    'GET /api/entity/company/c1': { ok: true, record: { id: 'c1', companyName: 'Marsvik Ice!' } },
    'GET /api/entity/company/c2': { ok: true, record: { id: 'c2', companyName: 'Corvane' } },
    'GET /api/entity/note': { ok: true, records: [run('1', 'Older.'), run('2', 'They fit.\n- Call Dana before Friday')] },
  });
  await on.goPanel('deepdive');
  await on._ddSelectCompany('c1');
});

test('a prompt shows its runs, the newest open, and runs again about the account', async () => {
  await on._ddSelectSection('ai');
  on._ddAiPick(on._ddState.aiPrompts.findIndex(({ label }) => label === 'Fit'));
  expect(column(4)).toMatch(/Fit\s*2 runs/);
  expect(document.querySelectorAll('#ddCol4 details[open]')).toHaveLength(1);
  expect(column(5)).toContain('Call Dana before Friday');
  // News of something else leaves the reader there.
  document.getElementById('ddCol5')!.innerHTML = 'People named in it';
  await on._ddRefresh(new Set(['email']));
  expect([column(4), column(5)]).toEqual([expect.stringMatching(/Fit\s*2 runs/), 'People named in it']);
  answers['/api/ai/run-prompt'] = { ok: true, text: 'Yes' };
  await on._ddAiRun(on._ddState.aiSel!, document.createElement('button'));
  expect(sent('/api/ai/run-prompt')).toMatchObject({ userPrompt: 'Does Marsvik Ice! fit?', noteLabel: 'Fit', saveAsNote: true });
  expect(on._ddState.aiPrompts[on._ddState.aiSel!]?.key).toBe('fit');

  answers['GET /api/entity/note'] = { ok: true, records: [{ ...run('3', 'Corvane is cheaper.'), promptName: 'Competitor analysis' }] };
  await on._ddAiRunCompetitor();
  expect(column(4)).toMatch(/Competitor analysis.*Corvane is cheaper/);
});

test('only what says what to do is advice', () => {
  expect(adviceIn('They like it. You should send the quote by Friday.\n1. **Call** Dana about the dock')).toEqual([
    'You should send the quote by Friday.',
    'Call Dana about the dock',
  ]);
  const written =
    '## Recommended next steps\n\n**What to do next**\n\nYou should do this:\n- **Call Dr. Orr** at 3 p.m. about the dock. They like it.';
  expect(adviceIn(written)).toEqual(['Call Dr. Orr at 3 p.m. about the dock.']);
  const titled = 'Send Prof. Weber a second offer, z.B. for the ice store.';
  expect(adviceIn(titled)).toEqual([titled]);
});

test('a mail with what an AI wrote has its subject, and no marks of Markdown', async () => {
  const compose = vi.spyOn(on, '_mailCompose').mockResolvedValue(undefined);
  const written = run('3', '**Subject:** Your cold room\n\nHi Dana,\n\n- **Ice** <b>by</b> Friday');
  on._ddState.aiRuns = { fit: [written as never] };
  // The notes were open before, and a run is one of them.
  on._ddState.notesAll = Object.values(on._ddState.aiRuns).flat();
  await on._ddEmailText('3');
  const { subject = '', bodyHtml = '' } = compose.mock.lastCall![0] as { subject?: string; bodyHtml?: string };
  expect([subject, bodyHtml.includes('**')]).toEqual(['Your cold room', false]);
  expect(bodyHtml).toMatch(/^<p>Hi Dana,<\/p>[^]*<strong>Ice<\/strong> &lt;b&gt;by/);
  compose.mockRestore();
});

test('a report that can’t become a PDF is printed, and never lost', async () => {
  await on._ddReportSavePdf();
  expect(toasts()).toContain('Generate the report first');
  answers['/api/deal-report/write'] = { ok: true, aiError: '', report: { html: '<h2>Deals</h2>', companyName: 'Marsvik Ice!' } };
  await on._ddDealReport();
  expect(column(5)).toContain('Deals');
  answers['/api/report-pdf'] = { ok: false, error: 'No browser.' };
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  await on._ddReportSavePdf();
  expect(sent('/api/report-pdf')).toMatchObject({ title: expect.stringMatching(/^Marsvik Ice! - Deal Report - \d{4}-/) });
  expect([open.mock.calls.length, toasts()]).toEqual([1, expect.stringContaining('Allow pop-ups to print')]);
});

test('Apollo’s outcome is told in words, and people are added only when ticked', async () => {
  answers['/api/apollo/people-search'] = {
    ok: true,
    people: [
      { id: 'p1', name: 'Dana' },
      { id: 'p2', name: 'Bo' },
    ],
  };
  await on._ddApolloFind();
  await on._apolloImportGo();
  expect(toasts()).toContain('Tick at least one person to import');
  document.querySelectorAll<HTMLInputElement>('.apPick')[1]!.checked = true;
  // Who is ticked stays so while one looks at another page.
  const first = answers['/api/apollo/people-search'];
  answers['/api/apollo/people-search'] = { ok: true, people: [{ id: 'p3', name: 'Ida' }] };
  await on._ddApolloFind(2);
  answers['/api/apollo/people-search'] = first;
  await on._ddApolloFind(1);
  answers['/api/apollo/import-people'] = { ok: true, created: [{ id: 'x' }], skipped: [] };
  const add = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'Add the ticked people')!;
  add.click();
  add.click();
  await vi.waitFor(() => expect(document.querySelector('.apPick')).toBeNull());
  // Each person is paid for once.
  const imports = asked.filter(({ path }) => path === '/api/apollo/import-people');
  expect(imports.map(({ body }) => body)).toEqual([{ companyId: 'c1', people: [{ id: 'p2', name: 'Bo' }] }]);
  expect(toasts()).toContain('1 added');
  const late = on._ddApolloFind();
  await on._ddSelectCompany('c2');
  await late;
  expect(document.querySelector('.apPick')).toBeNull();
  await on._ddSelectCompany('c1');
  answers['/api/apollo/company-enrich'] = { ok: true, matched: true, filled: {}, org: { name: 'Marsvik AS' } };
  const done = vi.fn();
  vi.spyOn(on, '_procStatus').mockReturnValue({ step: vi.fn(), done, error: vi.fn() });
  const lookups = (): number => asked.filter(({ path }) => path === '/api/apollo/company-enrich').length;
  const before = lookups();
  await Promise.all([on._ddApolloEnrich(), on._ddApolloEnrich()]);
  expect(lookups()).toBe(before + 1);
  expect(done).toHaveBeenCalledWith(expect.stringContaining('Apollo matched Marsvik AS - every mapped field is already filled'));
});

test('what a run filled in is told in a notice while the footer speaks of something else', async () => {
  answers['/api/apollo/company-enrich'] = { ok: true, matched: true, filled: { companyCity: 'Astoria' } };
  on.showToast({ kind: 'success', title: 'Saved' });
  const run = on._ddApolloEnrich();
  expect(toasts()).toMatch(/Saved.*Enriching from Apollo…/);
  await run;
  // The outcome takes the place of what told of the start.
  expect(toasts()).toMatch(/Saved.*Apollo — Filled: City/);
  expect(toasts()).not.toContain('Enriching');
});
