import { beforeEach, expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { openFrame } from '#core/page/testing.ts';
import { neighbours } from '../neighbours.ts';

const section = (key: string, title: string): string => `<section data-zvbsec="${key}"><div><span style="color:red">${title}</span> <small>3</small></div><p>${key}</p></section>`;
const drawn = `<div>
  <header data-zvb="head">Good morning</header><p data-zvb="line">3 things</p>
  <div id="hidden" style="display:none">muted</div><div id="agents">Agents wait</div><div data-zvb="quota">Quota</div><div data-zvb="biz">Ideas</div>
  <div data-zvb="lanes"><div data-zvb="main">${section('hot', '🔥 Hot right now')}
    <div id="closing"><b>Closing this week</b></div><div id="plain"><i style="font-weight:400">Closing words</i></div><div id="long"><b>Closing ${'x'.repeat(70)}</b></div></div>
  <div data-zvb="side"><div>Today</div></div></div></div>`;
const draw = async (): Promise<void> => void (document.getElementById('briefBody')!.innerHTML = drawn);
const all = (selector: string): string[] => [...document.querySelectorAll(selector)].map((one) => one.textContent.replace(/\s+/g, ' ').trim());
const hasIcon = (id: string): boolean => document.querySelector(`#${id} .zvb-icon`) !== null;

beforeEach(async () => {
  openFrame();
  document.body.insertAdjacentHTML('beforeend', '<div id="briefBody">Loading your brief…</div>');
  await import('../index.ts');
  if (!('_briefRenderPage' in window)) expose({ _briefRenderPage: async () => (await Promise.resolve(), draw()) });
});

test('each drawing of the brief is laid out: counts above, the work beside the day', async () => {
  neighbours._briefData = { summary: { hot: 3, drafts: 0, today: 2 } };
  on.skinBrief();
  expect(all('#briefBody')).toEqual(['Loading your brief…']);
  await (window as unknown as { _briefRenderPage(): Promise<void> })._briefRenderPage();
  const once = document.getElementById('briefBody')!.innerHTML;
  on.skinBrief();
  expect(document.getElementById('briefBody')!.innerHTML).toBe(once);
  expect([all('.zvb-tile'), all('[data-zvb=side] > *'), all('.wide'), all('.zvb-band > [data-zvb=line]')]).toEqual([['2 due today', '3 hot people'], ['Ideas', 'Quota', 'Today'], ['Agents wait'], []]);
  expect([all('.zvb-title'), ['closing', 'plain', 'long'].map(hasIcon)]).toEqual([['Hot right now', 'Closing this week'], [true, false, false]]);
  const shown = vi.spyOn(Element.prototype, 'scrollIntoView').mockReturnValue();
  for (const key of ['h"ot', 'today', 'drafts']) on._zvbJump(key);
  expect(shown.mock.contexts.map((one) => (one as HTMLElement).dataset['zvbsec'] ?? (one as HTMLElement).dataset['zvb'])).toEqual(['hot', 'side']);
});

test('a quiet day says so; without counts the summary line stays', async () => {
  neighbours._briefData = { summary: { hot: 0 } };
  await draw();
  on.skinBrief();
  expect(all('.zvb-tile')).toEqual(['0 Nothing urgent']);
  neighbours._briefData = {};
  await draw();
  on.skinBrief();
  expect([all('.zvb-tile'), all('.zvb-band > [data-zvb=line]')]).toEqual([[], ['3 things']]);
});
