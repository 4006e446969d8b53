import { attributes, html, Html, trusted } from '../html.ts';
import * as iconSet from './set.ts';

export type IconKey = keyof typeof iconSet | 'logo';

const productMark =
  '<g transform="scale(1.6)" stroke-width="2"><path d="M1 2.5h13M1 12.5h13" stroke="var(--logo-c1,var(--text))"/>' +
  '<path d="M12.5 2.5 2.5 12.5" stroke="var(--logo-c2,var(--accent))"/></g>';
/** Every icon's drawing by its key. */
export const _ICON_LIBRARY: Record<string, string> = { ...iconSet };
const lines = new Map<string, Html>();

export function isIcon(key: unknown): key is IconKey {
  return key === 'logo' || (typeof key === 'string' && Object.hasOwn(_ICON_LIBRARY, key));
}

export function iconKeys(): IconKey[] {
  return Object.keys(_ICON_LIBRARY) as IconKey[];
}

/** The lines of a drawing without the tag around them, which the package repeats for each. */
function linesOf(key: IconKey): Html {
  let found = lines.get(key);
  if (!found) {
    const drawing =
      key === 'logo' ? productMark : (_ICON_LIBRARY[key] ?? '').replace(/^[^]*?<svg[^>]*>\s*|\s*<\/svg>\s*$/g, '').replace(/>\s+</g, '><');
    lines.set(key, (found = trusted(drawing)));
  }
  return found;
}

/** An icon of 16 px, 14 px (`s`) or 11 px (`xs`) in the colour of its words, or at any number of pixels. */
export function icon(key: IconKey, size: '' | 's' | 'xs' | number = ''): Html {
  const style = typeof size === 'number' ? `width:${size}px;height:${size}px` : undefined;
  const name = typeof size === 'number' || !size ? 'i' : `i ${size}`;
  const own = attributes({ class: name, style, viewBox: '0 0 24 24', 'aria-hidden': 'true' });
  return html`<svg${own} fill="none" stroke="currentColor" stroke-linecap="round" stroke-linejoin="round">${linesOf(key)}</svg>`;
}
