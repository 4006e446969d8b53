import type { FrameKind } from '#frame/themes/shared/frame.ts';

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

/** Ticks one of the theme list's options among those that `among` selects; their own labels are kept under `data-` and the key. */
export function tickOption(among: string, value: string, key: 'label' | 'l'): void {
  for (const option of document.querySelectorAll<HTMLOptionElement>(`#themeSelectBtn ${among}`)) {
    const label = (option.dataset[key] ??= option.text.replace(/^✓ /, ''));
    option.textContent = option.value === value ? `✓ ${label}` : label;
  }
}

/** Ticks the backdrop in force. */
export function _frameMark(kind: FrameKind): void {
  const own = document.querySelector<HTMLSelectElement>('#cfgBackdrop');
  if (own) own.value = `frame:${kind}`;
  tickOption('option[value^="frame:"]', `frame:${kind}`, 'label');
}
