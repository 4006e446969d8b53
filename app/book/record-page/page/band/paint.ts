import { accentStops, type Stops, themeStops } from './colour.ts';

/** The stops of the theme as it is; null when its accent can't be read. Reading it makes the browser work, so it is kept. */
let ofTheme: Stops | null | undefined;

function stopsFor(typeAccent = ''): Stops {
  if (ofTheme === undefined) ofTheme = themeStops(getComputedStyle(document.documentElement).getPropertyValue('--accent')) ?? null;
  return ofTheme ?? accentStops(typeAccent);
}

/** Gives each band on screen the colours of the theme as it is now. */
export function _rcPaintBands(): void {
  ofTheme = undefined;
  for (const slot of document.querySelectorAll<HTMLElement>('.rcx-head')) {
    const { a, b } = stopsFor(slot.querySelector<HTMLElement>('.rc-band')?.dataset['rcAccent']);
    if (slot.style.getPropertyValue('--rc-band-b') === b) continue;
    slot.style.setProperty('--rc-band-a', a);
    slot.style.setProperty('--rc-band-b', b);
  }
}

/** The colours of a head that is about to be written. */
export function bandStyle(typeAccent?: string): string {
  const { a, b } = stopsFor(typeAccent);
  return `--rc-band-a:${a};--rc-band-b:${b}`;
}

new MutationObserver(_rcPaintBands).observe(document.documentElement, {
  attributes: true,
  attributeFilter: ['data-theme', 'data-light', 'style'],
});
