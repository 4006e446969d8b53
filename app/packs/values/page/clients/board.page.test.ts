import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { HomeValueRow } from '../../shared/home-value.ts';

const row = (name: string, more: Partial<HomeValueRow> = {}): HomeValueRow => ({
  key: `${name}|home`,
  contactId: name,
  name,
  email: '',
  propertyId: 'home',
  address: '1 Elm Street',
  city: 'Astoria',
  price: 400_000,
  date: '2020-01-02',
  source: 'transaction',
  sideUnknown: false,
  monthly: false,
  queuedThisMonth: false,
  report: null,
  ...more,
});
const { answers, asked } = serve({
  '/api/home-value/clients': { ok: true, rows: [row('Ana'), row('Bo')], notes: [{ name: 'Old sale', why: 'no buyer' }] },
});
const { _hvLoad, _hvMonthly, _hvQueueGo, _hvRefiPill, _hvRefresh, _hvState } = await import('./board.ts');
const words = (): string => document.getElementById('hvMount')!.textContent.replaceAll(/\s+/g, ' ');

test('the board reads all when nothing is ticked, and tells who was queued and who was left out', async () => {
  openFrame();
  document.body.insertAdjacentHTML('beforeend', '<div id="hvMount"></div>');
  await _hvLoad();
  expect(words()).toMatch(/2 clients you put in a home.*1 closed transaction could not be used.*Ana.*Bo/);
  await _hvQueueGo();
  expect(asked.filter(({ path }) => path.endsWith('/queue'))).toEqual([]);

  answers['/api/home-value/refresh'] = { ok: true, rows: [row('Ana')], notes: [], failed: [{ name: 'Bo', why: 'no answer' }] };
  await _hvRefresh();
  expect(asked.at(-1)?.body).toEqual({ keys: null });
  expect(words()).toContain('Could not read: Bo — no answer');

  document.querySelector<HTMLInputElement>('#hvTable .row-tick')!.click();
  expect(Object.keys(_hvState.sel)).toEqual(['Ana|home']);
  answers['/api/home-value/queue'] = {
    ok: true,
    queued: [{ name: 'Ana', noValue: 'too few sales' }],
    skipped: [{ name: 'Bo', why: 'no email address' }],
  };
  await _hvQueueGo();
  expect(words()).toMatch(
    /1 held for review in Scheduled Emails.*No number this month for Ana — the email says so.*Left out: Bo \(no email address\)/,
  );
  expect(_hvState.sel).toEqual({});
});

test('a monthly mail that could not be switched goes back to what is stored', async () => {
  const said: string[] = [];
  Object.assign(window, { showToast: ({ title, msg }: { title: string; msg?: string }) => said.push(`${title}: ${msg}`) });
  answers['/api/home-value/monthly'] = { ok: false, error: 'They no longer belong together.' };
  await _hvMonthly('Ana|home', true);
  expect(said).toEqual(['Could not save that: They no longer belong together.']);
  expect(on._hvState.rows[0]?.monthly).toBe(false);
  // A home has one monthly mail: whoever of a couple gets it now takes it from the other.
  answers['/api/home-value/monthly'] = { ok: true };
  for (const key of ['Ana|home', 'Bo|home']) await _hvMonthly(key, true);
  expect([...document.querySelectorAll<HTMLInputElement>('#hvTable .hv-month input')].map(({ checked }) => checked)).toEqual([false, true]);
});

test('a rate is worded as in the mail', () => {
  const week = { rateNow: 6.85, aprNow: 0, asOf: '2026-02-05' };
  const said = [
    undefined,
    { verdict: 'none' as const },
    { verdict: 'save' as const, save: 212, left: 300, ...week },
    { verdict: 'keep' as const, theirs: 3, ...week },
    { verdict: 'close' as const, theirs: 7, ...week },
  ];
  expect(said.map((refi) => _hvRefiPill(refi).text.replaceAll(/<[^>]+>/g, ''))).toEqual([
    '—',
    '—',
    'Refi ≈ $212/mo less',
    'Keep their 3.00%',
    'This week 6.85%',
  ]);
});
