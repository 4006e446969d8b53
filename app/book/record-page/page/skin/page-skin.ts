import { _frameLumOf } from '#frame/themes/shared/colour.ts';
import css from './page-skin.css?inline';

const styleId = 'zvPageSkin';

/** Judged by what is drawn: a theme of the user's own says nothing of its kind. What can't be read counts as light. */
export function isLightPage(background: string): boolean {
  const [, red, green, blue, opacity] = /^rgba?\((\d+), (\d+), (\d+)(?:, ([\d.]+))?\)$/.exec(background) ?? [];
  return red === undefined || Number(opacity) === 0 || _frameLumOf([Number(red), Number(green), Number(blue)]) > 0.55;
}

function markPage(): void {
  document.documentElement.classList.toggle('zv-light', isLightPage(getComputedStyle(document.body).backgroundColor));
}

function mount(): void {
  if ((window as { _zvSkinOff?: unknown })._zvSkinOff) return;
  markPage();
  if (document.getElementById(styleId)) return;
  document.head.append(Object.assign(document.createElement('style'), { id: styleId, textContent: css }));
  new MutationObserver(markPage).observe(document.documentElement, { attributeFilter: ['style', 'data-theme', 'class'] });
  // Some themes settle late.
  for (const wait of [1500, 4000]) setTimeout(markPage, wait);
}

/** Dresses the record page of light themes. */
export const _zvPageSkin: { mount(): void; css: string } = { mount, css };

if (document.readyState === 'loading') addEventListener('DOMContentLoaded', mount);
else mount();
