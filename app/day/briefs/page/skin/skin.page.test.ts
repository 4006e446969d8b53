import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';

Object.assign(window, { _qvlWaitingInto: vi.fn(), _zvUiMode: () => 'work' });

let served: Served;
const section = (key: string, title: string): string =>
  `<section data-zvbsec="${key}"><div><span style="color:red">${title}</span> <small>3</small></div><p>${key}</p></section>`;
const drawn = `<div>
  <header data-zvb="head">Good morning</header><p data-zvb="line">3 things</p>
  <div id="hidden" style="display:none">muted</div><div id="agents">Agents wait</div><div data-zvb="quota">Quota</div><div data-zvb="biz">Ideas</div>
  <div data-zvb="lanes"><div data-zvb="main">${section('hot', '🔥 Hot right now')}
    <div id="replies" class="card"><header><h2>Replies waiting on you</h2><b>43</b></header></div>
    <div id="closing"><b>Closing this week</b></div><div id="plain"><i style="font-weight:400">Closing words</i></div><div id="long"><b>Closing ${'x'.repeat(70)}</b></div></div>
  <div data-zvb="side"><div>Today</div></div></div></div>`;
const all = (selector: string): string[] =>
  [...document.querySelectorAll(selector)].map((one) => one.textContent.replace(/\s+/g, ' ').trim());
const hasIcon = (id: string): boolean => document.querySelector(`#${id} .zvb-icon`) !== null;

const more = { bizIdeas: [], drafts: [], linkedin: [] };

/** The page as another drawing would leave it, with these counts known. */
async function draw(summary?: object): Promise<void> {
  served.answers['/api/morning-brief'] = { ok: true, summary, today: [], meetings: [], hot: [], stalling: [], closing: [], ...more };
  await on._briefRenderPage();
  document.getElementById('briefBody')!.innerHTML = drawn;
}

beforeEach(async () => {
  served = serve({});
  openFrame();
  document.body.insertAdjacentHTML('beforeend', '<div id="briefBody">Loading your brief…</div>');
  await import('../second-half.ts');
});

test('a drawn brief is laid out once: counts above, the work beside the day', async () => {
  on.skinBrief();
  expect(all('#briefBody')).toEqual(['Loading your brief…']);
  await draw({ hot: 3, drafts: 0, today: 2 });
  on.skinBrief();
  const once = document.getElementById('briefBody')!.innerHTML;
  on.skinBrief();
  expect(document.getElementById('briefBody')!.innerHTML).toBe(once);
  expect([all('.zvb-tile'), all('[data-zvb=side] > *'), all('.wide'), all('.zvb-band > [data-zvb=line]')]).toEqual([
    ['2 due today', '3 hot right now'],
    ['Ideas', 'Quota', 'Today'],
    ['Agents wait'],
    [],
  ]);
  expect([all('.zvb-title'), ['closing', 'plain', 'long'].map(hasIcon)]).toEqual([
    ['Hot right now', 'Replies waiting on you', 'Closing this week'],
    [true, false, false],
  ]);
  const shown = vi.spyOn(Element.prototype, 'scrollIntoView').mockReturnValue();
  for (const key of ['h"ot', 'today', 'drafts']) on._zvbJump(key);
  expect(shown.mock.contexts.map((one) => (one as HTMLElement).dataset['zvbsec'] ?? (one as HTMLElement).dataset['zvb'])).toEqual([
    'hot',
    'side',
  ]);
});

test('a quiet day says so; without counts the summary line stays', async () => {
  await draw({ hot: 0 });
  on.skinBrief();
  expect(all('.zvb-tile')).toEqual(['0 Nothing urgent']);
  const waits = { title: 'Review', time: '9:00', start: '' };
  served.answers['/api/morning-brief'] = { ...served.answers['/api/morning-brief']!, summary: { meetings: 1 }, meetings: [waits] };
  await on._briefRenderPage();
  const shown = vi.spyOn(Element.prototype, 'scrollIntoView').mockReturnValue();
  document.querySelector<HTMLElement>('.zvb-tile')!.click();
  expect(shown.mock.contexts.map((one) => (one as HTMLElement).querySelector('h2')?.textContent)).toEqual(['Meetings']);
  await draw();
  on.skinBrief();
  expect([all('.zvb-tile'), all('.zvb-band > [data-zvb=line]')]).toEqual([[], ['3 things']]);
  served.answers['/api/morning-brief'] = { ok: false, error: 'torn' };
  await on._briefRenderPage();
  expect(all('#briefBody')).toEqual([expect.stringMatching(/Could not load the brief\.Try again$/)]);
});
