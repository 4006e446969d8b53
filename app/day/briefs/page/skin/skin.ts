import { on } from '#core/page/handlers.ts';
import type { IconKey } from '#core/page/icons/icon.ts';
import { tiles } from './tiles.ts';
import { type Colour, titleAny, titleize } from './titles.ts';

const SEC: { readonly [section: string]: readonly [icon: IconKey, colour: Colour] } = {
  closing: ['clock', 'green'],
  stalling: ['warning', 'amber'],
  hot: ['fire', 'red'],
  drafts: ['mail', 'accent'],
  linkedin: ['users', 'accent'],
};

function part(page: Element, name: string): HTMLElement | null {
  return page.querySelector<HTMLElement>(`[data-zvb="${name}"]`);
}

/** The head stands in a band of its own, with what there is to do today counted under it. */
function makeBand(head: HTMLElement, line: HTMLElement | null): HTMLElement {
  const band = document.createElement('div');
  band.className = 'zvb-band';
  head.replaceWith(band);
  band.append(head);
  const summary = on._briefData?.summary;
  if (summary) {
    line?.remove();
    band.insertAdjacentHTML('beforeend', tiles(summary).text);
  } else if (line) band.append(line);
  return band;
}

/** The day stands at the right: ideas, quota, what is due and the meetings. */
function fillSide(page: Element, side: HTMLElement): void {
  for (const name of ['quota', 'biz']) {
    const moved = part(page, name);
    if (moved) side.prepend(moved);
  }
  for (const block of side.children) block.classList.add('zvb-card');
}

/** Lays the drawn morning brief out: a band with counts, the work at the left, the day at the right. Once for each drawing. */
export function skinBrief(): void {
  const page = document.getElementById('briefBody')?.firstElementChild;
  if (!(page instanceof HTMLElement) || page.dataset['zvbSkin']) return;
  const [head, lanes] = [part(page, 'head'), part(page, 'lanes')];
  if (!head || !lanes) return;
  page.dataset['zvbSkin'] = '1';
  const band = makeBand(head, part(page, 'line'));
  const [main, side] = [part(lanes, 'main'), part(lanes, 'side')];
  lanes.classList.add('zvb-lanes');
  if (side) fillSide(page, side);
  for (const block of page.children) {
    if (block !== band && block !== lanes && getComputedStyle(block).display !== 'none') block.classList.add('zvb-card', 'wide');
  }
  for (const [key, [icon, colour]] of Object.entries(SEC)) {
    const title = page.querySelector<HTMLElement>(`[data-zvbsec="${key}"] > :first-child > :first-child`);
    if (title) titleize(title, icon, colour);
  }
  for (const card of main?.children ?? []) {
    card.classList.add('zvb-card');
    titleAny(card);
  }
}
