import { call, element } from '../handlers.ts';
import { html, type Html } from '../html.ts';
import { _navIconKey, _navIconSvg, type IconItem } from './stored.ts';

/** A page of the app, or a shortcut to a desktop application or a web site. */
export interface GlyphItem extends IconItem {
  kind?: string | undefined;
  label?: string | undefined;
  app?: string | undefined;
  url?: string | undefined;
}

/** How much the picture at an address is enlarged to look as heavy as a line icon; 1 leaves it. */
export const _ZV_ICON_FIT: Map<string, number> = new Map();
const fitted = new WeakSet<HTMLImageElement>();

function tile({ label, url, app }: GlyphItem, size: number): Html {
  const [letter = '?'] = (label?.trim() || url || app || '?').toUpperCase();
  return html`<span class="glyph-tile" style="flex:none;width:${size}px;height:${size}px;font-size:${Math.max(8, Math.round(size * 0.62))}px">${letter}</span>`;
}

function pictureOf({ kind, app, label, url }: GlyphItem): string {
  if (kind === 'link') return url ? `/api/favicon?u=${encodeURIComponent(url)}` : '';
  const name = app || label;
  return name ? `/api/apps/icon?name=${encodeURIComponent(name)}` : '';
}

export function _navGlyph(item: GlyphItem, size = 16): Html {
  if (item.kind !== 'app' && item.kind !== 'link') return _navIconSvg(_navIconKey(item), size);
  const letter = tile(item, size);
  const picture = pictureOf(item);
  if (!picture) return letter;
  return html`<span class="glyph-box" style="width:${size}px;height:${size}px">
    <img src="${picture}" alt="" data-tile="${letter.text}" onload="${call('_navIconFit', element)}" onerror="${call('_navGlyphFailed', element)}" />
  </span>`;
}

export function _navGlyphFailed(image: HTMLImageElement): void {
  const box = image.closest('.glyph-box');
  if (box) box.outerHTML = image.dataset['tile'] ?? '';
}

/** The part of its box that a picture's visible pixels span, the longer side counting; 0 when it shows nothing. */
function spanOf(image: HTMLImageElement): number {
  const side = 40;
  const canvas = new OffscreenCanvas(side, side).getContext('2d');
  if (!canvas) return 1;
  canvas.drawImage(image, 0, 0, side, side);
  const { data } = canvas.getImageData(0, 0, side, side);
  let [left, top, right, bottom] = [side, side, -1, -1];
  for (let at = 0; at < side * side; at++) {
    if ((data[at * 4 + 3] ?? 0) <= 24) continue;
    const [x, y] = [at % side, Math.floor(at / side)];
    [left, right, top, bottom] = [Math.min(left, x), Math.max(right, x), Math.min(top, y), Math.max(bottom, y)];
  }
  return Math.max(right - left + 1, bottom - top + 1, 0) / side;
}

function fitOf(image: HTMLImageElement): number {
  const span = spanOf(image);
  return span === 0 || span >= 0.96 ? 1 : Number(Math.min(1.55, 1 / span).toFixed(3));
}

/** Enlarges a shortcut's picture that carries a margin of its own. */
export function _navIconFit(image: HTMLImageElement): void {
  if (fitted.has(image) || !image.naturalWidth) return;
  fitted.add(image);
  let fit = _ZV_ICON_FIT.get(image.src);
  try {
    if (fit === undefined) _ZV_ICON_FIT.set(image.src, (fit = fitOf(image)));
  } catch {
    return; // a picture that can't be read back keeps its size
  }
  if (fit > 1) image.style.transform = `scale(${fit})`;
}
