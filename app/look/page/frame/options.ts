import type { FrameKind } from '#look/shared/frame.ts';

/** The backdrops as the theme list names them. */
export const frameLabels: Record<FrameKind, string> = {
  theme: 'None',
  daylight: 'Daylight',
  weather: 'Weather',
  water: 'Water',
  space: 'Space',
  streaks: 'Streaks',
  image: 'Your picture…',
};

export function _frameOption(kind: FrameKind): HTMLOptionElement | null {
  return document.querySelector(`#themeSelectBtn option[value="frame:${kind}"]`);
}

/** Ticks the backdrop in force. */
export function _frameMark(kind: FrameKind): void {
  for (const option of document.querySelectorAll<HTMLOptionElement>('#themeSelectBtn option[value^="frame:"]')) {
    const label = (option.dataset['label'] ??= option.text.replace(/^✓ /, ''));
    option.textContent = option.value === `frame:${kind}` ? `✓ ${label}` : label;
  }
}
