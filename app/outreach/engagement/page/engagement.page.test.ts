import { expect, test, vi } from 'vitest';
import { on, wrap } from '#core/page/handlers.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { PRESETS } from '../shared/baseline.ts';

openFrame();
const { answers, asked } = serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} } });
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const text = (selector: string): string | undefined => document.querySelector(selector)?.textContent?.trim();

test('each return is announced once, and putting one aside does not announce the others again', async () => {
  localStorage.removeItem('zv_engage_back_sig');
  const titles = [];
  for (const ids of [['a'], ['a'], ['a', 'b'], ['b'], ['b', 'c']]) {
    const back = { since: '2026-03-02', last: '2026-03-02', what: '1 email from them' };
    answers['/api/account-engagement/returns'] = { ok: true, back: ids.map((id) => ({ id, name: 'Marsvik', back })), tracked: [] };
    document.getElementById('toasts')?.replaceChildren();
    await on._zvEngageCheck();
    titles.push(text('.toast-title'));
  }
  const two = '2 closed accounts are active again';
  expect(titles).toEqual(['Marsvik is active again', undefined, two, undefined, two]);
});

test('the name of an account that is active again leads to it, and not behind the list', async () => {
  const back = [{ id: 'a', name: 'Marsvik', back: { since: '2026-03-02', what: '1 email from them' } }];
  answers['/api/account-engagement/returns'] = { ok: true, back, tracked: [] };
  const opened = vi.fn();
  wrap('_openEntityPage', 'the test of returns', () => opened);
  await on._zvEngageReturns();
  document.querySelector<HTMLButtonElement>('#zvErBody b button')!.click();
  expect(opened).toHaveBeenCalledWith('company', 'a');
  expect(document.querySelector('dialog[open] #zvErBody')).toBeNull();
});

test('the baseline walkthrough tests the numbers, saves a shared product as its link alone, and ends on the accounts', async () => {
  const products = [
    { id: 'p1', name: 'Logger' },
    { id: 'p2', name: 'Probe' },
  ];
  const path = '/api/account-engagement/baseline';
  answers[path] = { ok: true, baselines: {}, presets: PRESETS, products };
  answers['/api/account-engagement/all'] = {
    ok: true,
    accounts: [{ id: 'c', name: 'Marsvik', score: 7, label: 'Ahead', gaps: [], hasOpenDeal: true }],
    scored: 1,
    back: 0,
  };
  await on._zvEngBaseline();
  document.querySelector<HTMLElement>('.wiz-nav .primary')?.click();
  expect(text('.wiz-step.past')).toBe('1 · Your kind of sale');
  on._zvEbSet('p1', 'nw', 'meetings', '');
  on._zvEbSet('p2', 'nw', 'cycleDays', '-4');
  await on._zvEbSave();
  expect(text('.wiz-error')).toBe('Logger: “Meetings” needs a number above zero.');

  on._zvEbSet('p1', 'nw', 'meetings', '3');
  on._zvEbSet('p1', 'nw', 'contacts', '4');
  on._zvEbEx('p1', true);
  on._zvEbWith('p2', 'p1');
  await on._zvEbSave();
  const p1 = {
    new: { cycleDays: 90, meetings: 3, contacts: 4, replyDays: 3 },
    existing: { cycleDays: 45, meetings: 2, contacts: 3, replyDays: 3 },
  };
  expect(asked.filter((one) => one.path === path && one.body).map(({ body }) => body)).toEqual([
    { preset: 'mid', main: 'p1', products: { p1, p2: { with: 'p1' } } },
  ]);
  expect([text('.wiz-step.past'), text('#zvStartStage .li')]).toEqual([undefined, expect.stringContaining('Marsvik')]);
});

test('a product that shared the numbers of one that is gone has them as its own', async () => {
  const numbers = { cycleDays: 40, meetings: 2, contacts: 2, replyDays: 1 };
  const baselines = { main: 'gone', products: { gone: { new: numbers }, p1: { with: 'gone' } } };
  answers['/api/account-engagement/baseline'] = { ok: true, baselines, presets: PRESETS, products: [{ id: 'p1', name: 'Logger' }] };
  asked.length = 0;
  await on._zvEngBaseline();
  await on._zvEbSave();
  expect(asked.find(({ body }) => body)?.body).toEqual({ preset: 'mid', main: 'p1', products: { p1: { new: numbers } } });
});

test('what is scheduled for a person reads as they will get it', () => {
  const record = { id: 'p1', firstName: 'Dana' };
  const scheduled = [{ date: '2026-06-04T08:00:00Z', kind: 'followup', subject: '{{firstName}}, one thing' }];
  const context = { type: 'contact', id: 'p1', record, rel: { touches: [], scheduled } } as unknown as CardContext;
  document.body.insertAdjacentHTML('beforeend', String(SECTION_REGISTRY['contact_relationship']?.renderEntity?.(context)));
  expect(text('.scheduled .two')).toBe('Follow-upDana, one thing');
});
