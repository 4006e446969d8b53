import { expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { _lfbChips, _lfbScale } from './bars.ts';

const { answers, asked } = serve({});
const failed = vi.fn();
expose({ _bzFail: failed });
const { drawFaq } = await import('./index.ts');

function drawn(content: { text: string } | ''): HTMLElement {
  const place = document.createElement('div');
  place.innerHTML = content && content.text;
  return place;
}

test('a question with choices is a bar in their order and colours, a scale its average', () => {
  const options = ['Want it', 'Maybe', 'Not for us'].map((l, at) => ({ v: String(at), l }));
  const bar = drawn(_lfbChips({ options, counts: { 0: 3, 2: 1, gone: 9 } }));
  const parts = [...bar.querySelectorAll<HTMLElement>('.lfb-bar i')].map(({ style, title }) => [style.width, title]);
  expect(parts).toEqual([
    ['75%', 'Want it: 3'],
    ['25%', 'Not for us: 1'],
  ]);
  const [first, third] = bar.querySelectorAll<HTMLElement>('.lfb-legend i');
  expect([first?.style.background, third?.style.background]).toEqual(['rgb(16, 185, 129)', 'rgb(239, 68, 68)']);
  expect(drawn(_lfbChips({ counts: { yes: 1 } })).textContent).toContain('yes 1');
  expect(_lfbChips({ options, counts: { 0: 0 } })).toBe('');
  const scale = drawn(_lfbScale({ kind: 'scale', avg: 3.6, counts: { 4: 2 } }));
  expect(scale.querySelector<HTMLElement>('.lfb-bar i')?.style.width).toBe('72%');
  expect(scale.querySelector('.lfb-pips')?.textContent).toBe('···2·');
});

test('a question that was clipped over two lines keeps its words apart', () => {
  const place = document.body.appendChild(drawn(drawFaq('on_market', 'M', [{ key: 'roof', q: 'Is the roof\nnew?', a: '' }])));
  on._lfqOpen('on_market', 'M', 'roof');
  expect(place.querySelector('input')?.value).toBe('Is the roof new?');
  place.remove();
});

test('the answers that are typed outlive a redraw and a refused save, and alone are sent', async () => {
  openFrame();
  const place = document.body.appendChild(document.createElement('div'));
  const roof = { key: 'roof', q: 'Roof?', a: '', public: false, source: 'buyer', asked: 1 };
  const well = { key: 'well', q: 'Well?', a: 'Yes', public: true, source: 'agent' };
  const draw = (faq: object[]): string => (place.innerHTML = drawFaq('on_market', 'L', faq).text);
  draw([roof, well]);
  on._lfqType('L', 'roof', 'a', 'From 2019');
  // Meanwhile a buyer asks something else, and the page is drawn anew.
  draw([roof, well, { key: 'pets', q: 'Pets?', a: '', public: false }]);
  expect(on._lfqRows('L').map(({ a }) => a)).toEqual(['From 2019', 'Yes', '']);
  on._lfqDrop('on_market', 'L', 'well');
  const save = place.querySelector<HTMLButtonElement>('#lfqSave_L')!;
  answers['POST /api/listing/faq'] = { ok: false, error: 'Locked.' };
  await on._lfqSave('on_market', 'L', save);
  expect(failed).toHaveBeenCalledWith('Could not save the FAQ', 'Locked.');
  expect(on._lfqRows('L').map(({ a }) => a)).toEqual(['From 2019', '']);
  answers['POST /api/listing/faq'] = { ok: true, faq: [{ ...roof, a: 'From 2019' }] };
  await on._lfqSave('on_market', 'L', save);
  expect(asked.at(-1)?.body).toEqual({
    id: 'L',
    rows: [{ key: 'roof', q: 'Roof?', a: 'From 2019', public: false, source: 'buyer' }],
    removed: ['well'],
  });
  expect(place.querySelector<HTMLButtonElement>('#lfqSave_L')?.disabled).toBe(true);

  // An answer whose question was forgotten stays to be completed.
  on._lfqAdd('on_market', 'L');
  on._lfqType('L', on._lfqRows('L').at(-1)!.key!, 'a', 'Two cars');
  await on._lfqSave('on_market', 'L', save);
  expect(place.querySelector('textarea')?.value).toBe('Two cars');
});
