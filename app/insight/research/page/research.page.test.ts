import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';
import { openFrame, serve } from '#core/page/testing.ts';

const companies = [
  { id: 'sea', name: '<b>Sea</b>', url: 'sea.example', _latest: { ranAt: '2020-01-01', performance: 91, seo: 40 } },
  { id: 'orme', name: 'Orme', url: 'orme.example' },
];
const failure = {
  ok: false,
  companyId: 'orme',
  companyName: 'Orme',
  url: 'https://orme.example',
  strategy: 'mobile',
  error: 'Google could not load it.',
};
const { asked, answers } = serve({ '/api/lighthouse-companies': { total: 2, companies } });
await import('#core/page/second-half-names.ts');
await import('./second-half.ts');
const { openAudits } = await import('./audits-page.ts');
const { _lhBodyHtml, _lhTrendHtml } = await import('./scores.ts');

const toasts = (): string[] => [...document.querySelectorAll('.toast-title')].map(({ textContent }) => textContent ?? '');
const text = (id: string): string => document.getElementById(id)?.textContent ?? '';

test('the ticked companies are audited once, and each failure is listed with its reason', async () => {
  openFrame();
  const place = document.body.appendChild(document.createElement('div'));
  Object.assign(on, { _zvModeQ: () => '' });
  await openAudits(place);
  expect(text('lhList')).toContain('<b>Sea</b>');
  await on.runLighthouseAudits();
  expect(asked.some(({ path }) => path.includes('bulk'))).toBe(false);
  for (const box of place.querySelectorAll<HTMLInputElement>('[data-lh-id]')) box.click();
  answers['/api/run-lighthouse-bulk'] = { ok: true, succeeded: 1, errors: 1, total: 2, summary: 'Done', results: [{ ok: true }, failure] };
  await Promise.all([on.runLighthouseAudits(), on.runLighthouseAudits()]);
  const runs = asked.filter(({ path }) => path.includes('bulk'));
  expect(runs.map(({ body }) => body)).toEqual([{ companyIds: ['sea', 'orme'], strategy: 'mobile' }]);
  expect(text('lhErrors')).toContain('Google could not load it.');
  await vi.waitFor(() => expect(toasts()).toContain('Lighthouse audits complete'));
  expect([on._lhRunning, text('lhStatus')]).toEqual([false, '1 audited, 1 error (2 tasks)']);
  // One that was stopped is not called complete.
  (place.querySelector('[data-lh-id]') as HTMLInputElement).click();
  answers['/api/run-lighthouse-bulk'] = { ok: true, succeeded: 1, errors: 0, total: 8, summary: 'Done', results: [{ ok: true }] };
  await on.runLighthouseAudits();
  expect(toasts()).toContain('Stopped after 1 of 8 audits');
  // One that began elsewhere can be stopped here.
  answers['/api/lighthouse-companies'] = { total: 2, companies, isRunning: true };
  await on.filterLighthouse();
  const stop = document.getElementById('lhStopBtn')!;
  expect(stop.hidden).toBe(false);
  const stopRun = vi.fn(async () => void (on._lhRunning = false));
  Object.assign(on, { stopRun });
  stop.click();
  expect(stopRun).toHaveBeenCalledOnce();
  // A run over all of a kind says beforehand how many these are.
  on._lhBulkForm();
  await vi.waitFor(() => expect(text('bulkPsiStatus')).toBe('2 companies'));
});

test('scores show with what failed beside them, and how they went over the last runs', () => {
  const shown = _lhBodyHtml({
    mobile: { performance: 49, lcp: 2440, cls: 0.1 },
    desktop: { error: 'No answer' },
    url: 'sea.example',
    ranAt: '2026-03-04T10:00',
  });
  const box = document.createElement('div');
  box.innerHTML = shown.toString();
  expect(box.textContent).toMatch(/49.*LCP 2\.4s · CLS 0\.100.*No answer.*audited Mar 4/s);
  expect(box.querySelector('dd')?.className).toContain('red');
  const values = [10, 20, 40, 42, 45, 50, 48, 52];
  const log = values.map((mPerf) => ({ at: '', mPerf, dPerf: null }));
  box.innerHTML = _lhTrendHtml([...log, { at: '', mPerf: 1, dPerf: 1, domain: 'shop.example' }], 'sea.example', true).toString();
  expect(box.textContent?.replace(/\s+/g, ' ').trim()).toBe('Mobile perf: 40 → 42 → 45 → 50 → 48 → 52 ↑ +12 (6 audits)');
});

test('further addresses that are typed outlive a new drawing of their card, until they are saved', async () => {
  const place = document.body.appendChild(document.createElement('div'));
  const record = { id: 'sea', url: 'sea.example', lighthouseDomains: ['shop.sea.example'] };
  const draw = (): HTMLTextAreaElement => {
    const context = { id: 'sea', type: 'lead', record } as Partial<CardContext> as CardContext;
    place.innerHTML = String(SECTION_REGISTRY['lighthouse']?.renderEntity?.(context));
    return place.querySelector('textarea')!;
  };
  const box = draw();
  box.value += '\nblog.sea.example';
  box.dispatchEvent(new Event('input'));
  expect(draw().value).toBe('shop.sea.example\nblog.sea.example');
  answers['/api/entity-lighthouse-domains'] = { ok: true };
  await on._lhSaveDomains('lead', 'sea');
  expect(draw().value).toBe('shop.sea.example');
});

test('an audit that ends after another record was opened is not shown there', async () => {
  const auditing = Promise.withResolvers();
  answers['/api/entity-lighthouse'] = () => auditing.promise;
  const place = document.body.appendChild(document.createElement('div'));
  place.innerHTML = '<div id="ceDvLighthouseBody">Of Orme</div>';
  const open = (id: string): object =>
    Object.assign(on, { _entityDetailState: { type: 'boat', id, record: { id, url: `${id}.example` } } });
  open('sea');
  const ran = on._ceRunLighthouse();
  open('orme');
  place.innerHTML = '<div id="ceDvLighthouseBody">Of Orme</div>';
  auditing.resolve({ ok: true, lighthouse: { mobile: { performance: 12 }, url: 'sea.example', ranAt: '2026-03-04T10:00', summary: '' } });
  await ran;
  expect(text('ceDvLighthouseBody')).toBe('Of Orme');
});

test('a competitor is audited at its website, and no company with scores is called never audited', async () => {
  const place = document.body.appendChild(document.createElement('div'));
  const draw = (type: string, record: object): string => {
    const context = { id: 'nord', type, record } as Partial<CardContext> as CardContext;
    place.innerHTML = String(SECTION_REGISTRY['lighthouse']?.renderEntity?.(context));
    return place.textContent;
  };
  const record = { id: 'nord', website: 'https://nord.example' };
  expect(draw('competitor', record)).toContain('Click Run audit to score https://nord.example');
  Object.assign(on, { _entityDetailState: { type: 'competitor', id: 'nord', record } });
  answers['/api/entity-lighthouse'] = { ok: false, error: 'No answer' };
  await on._ceRunLighthouse();
  expect(asked.at(-1)?.body).toEqual({ entityType: 'competitor', entityId: 'nord', url: 'https://nord.example' });
  // Its last scores stand on top, also those of a run over many.
  expect(draw('company', { id: 'nord', companyUrl: 'nord.example' })).not.toContain('has not been audited');
});

test('the scores on top of a company’s card are those of its newest audit, wherever that was run', async () => {
  const place = document.body.appendChild(document.createElement('div'));
  place.innerHTML = '<div id="companyPsiPanel"></div>';
  answers['/api/psi-audit-latest'] = { audit: { ranAt: '2026-03-04T10:00', strategy: 'mobile', performance: 39 } };
  const shown = async (ranAt: string, companyUrl = 'sea.example'): Promise<string | null | undefined> => {
    const lighthouse = { mobile: { error: 'No answer' }, desktop: { performance: 55 }, url: 'https://www.sea.example/', ranAt };
    const record = { id: 'sea', companyUrl, lighthouse };
    Object.assign(on, { _entityDetailState: { type: 'company', id: 'sea', record } });
    await on.loadCompanyPsi();
    return document.querySelector('#companyPsiPanel b')?.textContent;
  };
  expect([await shown('2026-03-01T10:00'), await shown('2026-03-05T10:00')]).toEqual(['39', '55']);
  answers['/api/psi-audit-latest'] = {};
  expect([await shown('2026-03-05T10:00'), await shown('2026-03-05T10:00', 'new.example')]).toEqual(['55', undefined]);
});
