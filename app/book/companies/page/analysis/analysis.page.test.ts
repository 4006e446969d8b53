import { beforeAll, beforeEach, expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';

let served: Served;
beforeAll(async () => {
  openFrame();
  served = serve({});
  await import('../second-half.ts');
});
beforeEach(openFrame);

const drawn = (text: string, date?: string): Element => {
  const holder = document.createElement('div');
  holder.innerHTML = String(on._fmtIcpFit(text, date));
  return holder;
};

test('a finding begins with its label, where that is a short one', () => {
  const fit = drawn('Industry: cold <b>\n\n: none\nThe fourteen ch: no', '2026-05-01');
  expect([...fit.querySelectorAll('p')].map((line) => line.textContent)).toEqual([
    'Industry: cold <b>',
    ': none',
    'The fourteen ch: no',
    'Analyzed 2026-05-01',
  ]);
  expect([...fit.querySelectorAll('b')].map((label) => label.textContent)).toEqual(['Industry']);
  expect(drawn(' \n ', '2026-05-01').textContent).toBe('');
});

test('the card shows what came of an analysis, or why nothing did', async () => {
  const area = Object.assign(document.createElement('div'), { id: 'area' });
  const button = document.createElement('button');
  Object.assign(button.dataset, { id: 'sea', name: 'Sea', url: '', area: 'area' });
  document.body.append(area, button);
  served.answers['POST /api/company-analysis'] = { ok: false, error: 'No key is set.' };
  await on._analysisFit(button);
  expect(area.textContent).toBe('No key is set.');
  // A mail that arrives meanwhile has the card drawn anew.
  const again = Object.assign(document.createElement('div'), { id: 'area' });
  served.answers['POST /api/company-analysis'] = () => (area.replaceWith(again), { ok: false, error: 'No credit is left.' });
  await on._analysisFit(button);
  expect(again.textContent).toBe('No credit is left.');
  again.replaceWith(area);
  served.answers['POST /api/company-analysis'] = { ok: true, icpGrade: 'A', icpScore: 90, fit: 'Need: yes' };
  await on._analysisFit(button);
  expect(area.textContent).toMatch(/^Need: yesAnalyzed \d{4}-\d\d-\d\dRe-analyze$/);
  expect(area.querySelector('button')?.dataset).toMatchObject({ id: 'sea', area: 'area' });
  await on._icpPillClick('sea', 'Sea', '');
  expect(document.getElementById('toasts')?.textContent).toContain('ICP fit A (90/100)');
});
