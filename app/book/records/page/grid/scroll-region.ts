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

const regionOf = (grid: Element): HTMLElement | null => grid.querySelector('.et');
const grids = new IntersectionObserver((shown) => {
  for (const { target } of shown) _etSizeScrollWrap(regionOf(target));
});

/** Sizes the region of a grid, also when its page comes back: the window may have grown while that was out of sight. */
export function sizeWithPage(grid: HTMLElement): void {
  _etSizeScrollWrap(regionOf(grid));
  grids.observe(grid);
}

function sizeAll(): void {
  for (const region of document.querySelectorAll<HTMLElement>('.record-grid > .et')) _etSizeScrollWrap(region);
}
addEventListener('resize', sizeAll);
