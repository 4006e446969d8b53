import type { openPalette } from './palette/index.ts';

/** The palette's code comes with its first opening, or before in an idle moment. */
export function loadPalette(): Promise<{ openPalette: typeof openPalette }> {
  return import('./palette/index.ts');
}

export async function _cmdkShow(): Promise<void> {
  (await loadPalette()).openPalette();
}

/** Opens the palette on a text that comes from outside the page. */
export async function _zvExternalSearch(text: string): Promise<void> {
  (await loadPalette()).openPalette(text);
}
