import { on } from '#core/page/handlers.ts';
import { keep, kept } from '#core/page/kept.ts';

export const FONT_SIZE_STEPS: readonly number[] = [80, 90, 100, 110, 125, 150];
export let _currentFontSize = 100;
export const sizeKey = 'zovira_font_size';

/** Sizes the whole page, to the step nearest to `percent`. The style sheet zooms by the scale. */
export function setFontSize(percent: number): void {
  _currentFontSize = FONT_SIZE_STEPS.reduce((best, step) => (Math.abs(step - percent) < Math.abs(best - percent) ? step : best));
  document.documentElement.style.setProperty('--app-font-scale', (_currentFontSize / 100).toFixed(2));
  // The inbox measures its columns, which have their new size by then.
  if (document.getElementById('panel-inbox')) requestAnimationFrame(() => on._inboxFitHeight());
  const indicator = document.getElementById('fontSizeIndicator');
  if (indicator) indicator.textContent = `${_currentFontSize}%`;
  keep(sizeKey, String(_currentFontSize));
}

/** One step larger or smaller. */
export function _fontSizeStep(by: 1 | -1): void {
  setFontSize(FONT_SIZE_STEPS[FONT_SIZE_STEPS.indexOf(_currentFontSize) + by] ?? _currentFontSize);
}

/** A page that is read beside another is zoomed with it. */
export function restoreFontSize(): void {
  const beside = new URLSearchParams(location.search).has('zvsplit');
  const stored = !beside && Number(kept(sizeKey));
  if (stored) setFontSize(stored);
}
