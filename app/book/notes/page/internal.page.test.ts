import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const { answers } = serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} } });
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const toasts = (): string[] => [...document.querySelectorAll('.toast-title')].map(({ textContent }) => textContent);
const card = (): string => document.querySelector('.card[data-edkey=internal_activity]')?.textContent ?? '';
const sumUp = (): HTMLButtonElement => document.querySelector<HTMLButtonElement>('.internal-summary button')!;
const save = vi.fn();

beforeEach(async () => {
  for (const toast of document.querySelectorAll('.toast')) toast.remove();
  on._accountTeamSaveOp = save;
  Object.assign(answers, {
    '/api/entity-layout': { ok: true, layout: [{ type: 'internal_activity', enabled: true, x: 1, y: 1, w: 12, h: 6 }] },
    '/api/entity-signals': { ok: true },
    '/api/entity/company/co-1': { ok: true, record: { id: 'co-1', companyName: 'Marsvik', accountTeam: [{ email: 'Elin@q.example' }] } },
    '/api/entity/company/co-2': { ok: true, record: { id: 'co-2', companyName: 'Harlow' } },
    '/api/internal-activity': {
      ok: true,
      meetings: [],
      notes: [{ id: 'n1', title: 'Price floor', at: '' }],
      teamEmails: [
        { email: 'elin@q.example', name: 'Elin' },
        { email: 'idris@q.example', name: 'Idris' },
      ],
    },
  });
  await on._openEntityPage('company', 'co-1');
  await vi.waitFor(() => expect(card()).toContain('Price floor'));
});

test('colleagues from internal meetings join the account team, each once', async () => {
  expect(card()).toContain('Idris joined the account team.');
  await on._zvCardRefresh(['internal_activity']);
  expect(save.mock.calls).toEqual([
    ['company', 'co-1', { op: 'add', member: { name: 'Idris', email: 'idris@q.example', role: 'Internal', source: 'internal-meeting' } }],
  ]);
});

test('a summary shows on its own account; a refusal gives the button back', async () => {
  answers['/api/internal-summary'] = { ok: false, error: 'No AI is set up yet.' };
  sumUp().click();
  await vi.waitFor(() => expect([toasts(), sumUp().disabled, sumUp().textContent]).toEqual([['No AI is set up yet.'], false, 'Sum up']));
  answers['/api/internal-summary'] = { ok: true, summary: 'We hold the price.', generatedAt: '2026-03-01' };
  sumUp().click();
  await vi.waitFor(() => expect(card()).toContain('We hold the price.'));
  let answer: (given: object) => void = vi.fn();
  answers['/api/internal-summary'] = () => new Promise((done) => (answer = done));
  const summing = on._internalSummarize(sumUp());
  await on._openEntityPage('company', 'co-2');
  answer({ ok: true, summary: 'Late', generatedAt: '' });
  await summing;
  expect(on._entityDetailState?.record['internalSummary']).toBeUndefined();
});

test('what an account’s notes come to is summed up from its own view, and stays there', async () => {
  on._accountSummaryModal('co-1', 'Marsvik');
  const view = (): HTMLElement => document.querySelector<HTMLElement>('#accountSummary .dialog-body')!;
  expect(view().textContent).toMatch(/No account summary yet.\s*Summarize/);
  answers['/api/notes-summary'] = { ok: true, summary: '- They want ten.', generatedAt: '2026-03-01' };
  view().querySelector('button')?.click();
  await vi.waitFor(() => expect(view().textContent).toMatch(/They want ten.*Update/s));
  document.querySelector<HTMLDialogElement>('#accountSummary')?.close();
});

test('an outside assistant may write the summary first', async () => {
  answers['/api/internal-summary'] = { ok: true, waiting: true, jobId: 'j1' };
  let end: (job: { status: string; summary?: string; error?: string }) => unknown = vi.fn();
  on._zvClaudeWait = (_job, _place, done) => void (end = done as typeof end);
  await on._internalSummarize(sumUp());
  expect([sumUp().textContent, sumUp().disabled]).toEqual(['Waiting for your Claude…', true]);
  end({ status: 'failed', error: 'Nobody took it.' });
  expect([sumUp().disabled, toasts()]).toEqual([false, ['Nobody took it.']]);
  end({ status: 'done', summary: 'Written outside' });
  await vi.waitFor(() => expect(card()).toContain('Written outside'));
});

test('the assistant’s overlay opens once, and says when there is none', () => {
  vi.stubGlobal('_aiInsightsCardHtml', undefined);
  vi.spyOn(console, 'error').mockReturnValue();
  on._aiInsightsModal();
  on._aiInsightsModal();
  expect([...document.querySelectorAll('#aiInsightsOverlay .dialog-body')].map(({ textContent }) => textContent.trim())).toEqual([
    'AI insights unavailable.',
  ]);
  document.querySelector<HTMLDialogElement>('#aiInsightsOverlay')?.close();
});
