import { _zvZfix } from '#core/page/page-zoom.ts';

const below = 22;
const least = 200;

/** Lets a grid's rows scroll by themselves, down to the page's foot, so that its head stays in view. */
export function _etSizeScrollWrap(region: HTMLElement | null): void {
  if (!region?.checkVisibility()) return;
  const { top } = region.getBoundingClientRect();
  if (top <= 0) return;
  const foot = document.querySelector('.foot');
  const footTop = foot?.checkVisibility() ? foot.getBoundingClientRect().top : 0;
  const limit = footTop > top && footTop < innerHeight ? footTop : innerHeight;
  region.style.maxHeight = `${_zvZfix(Math.max(least, limit - top - below))}px`;
}

function sizeAll(): void {
  for (const region of document.querySelectorAll<HTMLElement>('.record-grid > .et')) _etSizeScrollWrap(region);
}
addEventListener('resize', sizeAll);
