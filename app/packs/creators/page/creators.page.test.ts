import { expect, test, vi } from 'vitest';
import { openFrame, serve } from '#core/page/testing.ts';
import { dealMoneyOf, type BrandDeal } from '../shared/creator.ts';

const deal = { id: 'd1', status: 'Paid', rate: 900.5, deliverables: 'Reel\nStory\nPost', paymentDue: '2026-03-01' };
const { answers, asked } = serve({});
const { drawDeal } = await import('./cards.ts');
const { _crCuts, _crDeliv, _crKitCopy } = await import('./handlers.ts');

test('a double click on a piece’s cuts plans them once', async () => {
  answers['/api/creators/repurpose'] = { ok: true, made: [], existing: [] };
  answers['/api/creators/cuts'] = { ok: true, cuts: [], parent: null };
  for (const detail of [1, 2]) await _crCuts('p1', new MouseEvent('click', { detail }));
  expect(asked.filter(({ path }) => path === '/api/creators/repurpose')).toHaveLength(1);
});

test('the copied media kit is without the app’s own buttons, which stay on the card', async () => {
  openFrame();
  document.body.insertAdjacentHTML('beforeend', '<div data-crkit="c1"><h2>Larch</h2><button>Copy as a page</button></div>');
  const copied = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  await _crKitCopy('c1');
  expect(copied.mock.calls[0]?.[0]).toMatch(/<h2>Larch<\/h2><\/div>/);
  expect(document.querySelector('[data-crkit] button')).not.toBeNull();
});

test('ticks made faster than they are saved are all kept; what is paid is not late', async () => {
  openFrame();
  document.body.insertAdjacentHTML('beforeend', drawDeal('d1', dealMoneyOf(deal, '2026-03-05')).text);
  document.body.insertAdjacentHTML('beforeend', '<div data-crdue="d1"><input type="checkbox" data-cdi="1" /></div>');
  const card = (): HTMLElement => document.querySelector('[data-crdeal]')!;
  expect(card().textContent).toMatch(/\$900\.50 agreed/);
  expect(card().textContent).not.toContain('late');

  const waiting: (() => void)[] = [];
  answers['/api/creators/deal'] = async () => {
    const { patch } = asked.at(-1)!.body as { patch: Partial<BrandDeal> };
    await new Promise<void>((answer) => waiting.push(answer));
    return { ok: true, id: 'd1', money: dealMoneyOf({ ...deal, ...patch }, '2026-03-05') };
  };
  const tick = (at: number): Promise<void> => {
    const box = card().querySelector<HTMLInputElement>(`[data-cdi="${at}"]`)!;
    box.checked = true;
    return _crDeliv('d1', box);
  };
  const [first, second] = [tick(0), tick(1)];
  await expect.poll(() => waiting.length).toBe(2);
  waiting[0]!();
  await first;
  const third = tick(2);
  await expect.poll(() => waiting.length).toBe(3);
  waiting.forEach((answer) => answer());
  await Promise.all([second, third]);
  expect(card().querySelectorAll(':checked')).toHaveLength(3);
  expect(asked.at(-1)?.body).toMatchObject({ patch: { deliverablesDone: [0, 1, 2] } });
  expect(document.querySelector<HTMLInputElement>('[data-crdue] input')!.checked).toBe(true);
});
