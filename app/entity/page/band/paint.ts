import { accentStops, type Stops, themeStops } from './colour.ts';

function stopsFor(band: HTMLElement | null): Stops {
  const theme = getComputedStyle(document.documentElement).getPropertyValue('--accent');
  return themeStops(theme) ?? accentStops(band?.dataset['rcAccent'] ?? '');
}

/** Gives each band on screen the colours of the theme as it is now. */
export function _rcPaintBands(): void {
  for (const slot of document.querySelectorAll<HTMLElement>('.rcx-head')) {
    const { a, b } = stopsFor(slot.querySelector<HTMLElement>('.rc-band'));
    if (slot.style.getPropertyValue('--rc-band-b') === b) continue;
    slot.style.setProperty('--rc-band-a', a);
    slot.style.setProperty('--rc-band-b', b);
  }
}

/** The colours of a head that is about to be written. */
export function bandStyle(): string {
  const { a, b } = stopsFor(null);
  return `--rc-band-a:${a};--rc-band-b:${b}`;
}

new MutationObserver(_rcPaintBands).observe(document.documentElement, { attributes: true, attributeFilter: ['data-theme', 'data-light', 'style'] });
