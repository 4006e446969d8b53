import { beforeEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { openFrame } from '#core/page/testing.ts';
import './index.ts';
import { openSidePanels, sidePanel } from './side-panel.ts';

const width = (side: 'Left' | 'Right'): number => document.getElementById(`dashPanel${side}`)?.getBoundingClientRect().width ?? 0;
const kept = (side: string): string | null => localStorage.getItem(`zovira_panel_${side}_w`);

function open(): void {
  openFrame();
  const home = html`<div id="dashCenter">${sidePanel('left', html``, html``)}<div><iframe title="mail"></iframe></div>${sidePanel('right', html``, html``)}</div>`;
  const pages = document.getElementById('pages');
  if (pages) pages.innerHTML = home.text;
  openSidePanels();
}

await page.viewport(1280, 800);

beforeEach(() => {
  localStorage.clear();
  open();
});

test('widths are kept within bounds, and a collapsed panel gets its own back', () => {
  on._dashPanelApplyWidth('left', 30);
  expect([width('Left'), kept('left')]).toEqual([40, '40']);
  on._dashPanelApplyWidth('right', 500);
  expect([width('Right'), kept('right')]).toEqual([440, '440']);
  on._dashPanelApplyWidth('left', 300);
  on._dpToggleCollapse('left');
  expect([width('Left'), kept('left')]).toEqual([20, '300']);
  open();
  expect(width('Left')).toBe(20);
  on._dpToggleCollapse('left');
  expect(width('Left')).toBe(300);
});

test('at the start a narrow stored width is left out, but an expanded panel takes it', () => {
  localStorage.setItem('zovira_panel_left_w', '100');
  localStorage.setItem('zovira_panel_right_collapsed', '1');
  open();
  expect([width('Left') > 100, width('Right')]).toEqual([true, 20]);
  on._dashPanelCollapseWidth('left', false);
  on._dashPanelCollapseWidth('right', false);
  expect([width('Left'), width('Right')]).toEqual([100, 220]);
});

test('a drag follows the pointer over frames, stops at the bounds and leaves the page as it was', () => {
  const handle = document.getElementById('dashPanelLeftResize') as HTMLElement;
  handle.setPointerCapture = () => {};
  const point = (type: string, clientX: number): boolean =>
    handle.dispatchEvent(new PointerEvent(type, { clientX, pointerId: 1, bubbles: true, cancelable: true }));
  const frame = document.querySelector('iframe') as HTMLIFrameElement;
  on._dashPanelApplyWidth('left', 200);
  point('pointerdown', 200);
  expect([frame.style.pointerEvents, document.body.style.cursor]).toEqual(['none', 'col-resize']);
  point('pointermove', 700);
  expect(width('Left')).toBe(440);
  point('pointermove', -700);
  expect(width('Left')).toBe(160);
  point('pointerup', 250);
  expect([frame.style.pointerEvents, document.body.style.cursor, kept('left')]).toEqual(['', '', '160']);
  point('pointermove', 700);
  expect(width('Left')).toBe(160);
});
