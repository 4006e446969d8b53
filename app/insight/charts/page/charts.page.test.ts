import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import '#core/page/style/index.css';
await import('./second-half.ts');

const host = (): HTMLElement => document.body.appendChild(document.createElement('div'));
const drawn = (markup: { text: string }): HTMLElement => {
  const place = host();
  place.innerHTML = markup.text;
  return place;
};

test('the best column is the highest that rests on enough, and the scale ends at the next tenth', () => {
  const columns = [
    { label: '9', rate: 0.4, n: 5 },
    { label: '10', rate: 0.9, n: 2 },
    { label: '11', rate: 0, n: 0 },
  ];
  const place = drawn(on.zvChart.rateColumns(columns));
  expect(place.querySelector('.best b')?.textContent).toBe('40%');
  expect([...place.querySelectorAll('.zvc-axis small')].map(({ textContent }) => textContent)).toEqual(['90%', '45%', '0%']);
  expect(place.querySelector('.unused')?.getAttribute('data-tip')).toBe('11: no sends');
  expect(drawn(on.zvChart.rateColumns(columns.slice(1))).querySelector('.best')).toBeNull();
});

test('who can’t point at a chart hears its figures', () => {
  const sends = { label: 'Sends', values: [8, 11] };
  const rates = { label: 'Reply rate', values: [0.25, 0], isRate: true };
  const said = (markup: { text: string }): string | null | undefined =>
    drawn(markup).querySelector('[role=img]')?.getAttribute('aria-label');
  expect(said(on.zvChart.series(['Oct 1', 'Oct 8'], sends, [rates]))).toBe(
    'Oct 1, Sends: 8, Reply rate: 25%. Oct 8, Sends: 11, Reply rate: 0%.',
  );
  const hours = [
    { label: '9', rate: 0.4, n: 5 },
    { label: '10', rate: 0, n: 0 },
  ];
  expect([said(on.zvChart.rateColumns(hours)), said(on.zvChart.rateColumns(hours.slice(1)))]).toEqual(['9: 40% of 5.', 'No sends']);
});

test('a tip stays within the window and shows names as they were written', () => {
  const place = host();
  place.style.cssText = 'position:fixed;right:0;bottom:0;width:200px';
  on.zvChart.funnel(place, [
    { label: '<b>Proposal</b>', value: 8 },
    { label: 'Won', value: 2 },
  ]);
  const stage = place.querySelectorAll('.zvc-stage')[1]!;
  const at = { clientX: innerWidth - 5, clientY: innerHeight - 5, bubbles: true };
  stage.dispatchEvent(new PointerEvent('pointermove', at));
  const tip = document.querySelector<HTMLElement>('.zvc-tip')!;
  expect(tip.textContent).toBe('Won: 2 · 25% of <b>Proposal</b>');
  const { right, bottom } = tip.getBoundingClientRect();
  expect([right <= innerWidth - 5, bottom <= innerHeight - 5]).toEqual([true, true]);
  place.dispatchEvent(new PointerEvent('pointerleave'));
  expect(tip.hidden).toBe(true);
});
