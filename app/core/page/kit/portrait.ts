import { firmInitials, initials } from '../../shared/initials.ts';
import { call, element, expose } from '../handlers.ts';
import { attributes, html, type Html } from '../html.ts';
import { icon, type IconKey } from '../icons/icon.ts';

/** 28 in rows of 44 px, 20 in rows of 32 px and chips, 16 in a line of small words, 44 in a record's band. */
export type PortraitSize = 16 | 20 | 24 | 28 | 44;
export interface PortraitOptions {
  name: string;
  /** The address of the photograph or logo; without one, or when it fails, letters stand in its place. */
  picture?: string | undefined;
  /** The contact whose face it is: a picture that comes later, or is changed, shows here too. */
  contact?: string | undefined;
  size?: PortraitSize;
  /** Stand in place of the name's first letters. */
  letters?: string | undefined;
  /** Drawn once in a window, so its text may be as long as it is. */
  single?: boolean;
  /** For the rows of a long list: the picture comes once the list stands still. */
  late?: boolean;
}

/** Colours by which people, and what is theirs, are told apart. */
export const tints: readonly string[] = ['#a855f7', '#3b82f6', '#14b8a6', '#f59e0b', '#ec4899'];

/** The same person has the same tint everywhere. */
function tintOf(name: string): string {
  let sum = 0;
  for (const mark of name.trim().toLowerCase()) sum = (sum * 31 + (mark.codePointAt(0) ?? 0)) >>> 0;
  return tints[sum % tints.length] ?? '#a855f7';
}

const longPicture = 1000;
const addresses = new Map<string, string>();

/** Records hold small photographs as text. A page that shows a hundred faces names them by short addresses instead. */
export function shortAddress(picture: string): string {
  const [, type, bytes] = (picture.length > longPicture && /^data:(image\/[\w.+-]+);base64,([\w+/=]+)$/.exec(picture)) || [];
  if (!type || !bytes) return picture;
  let address = addresses.get(picture);
  if (!address) {
    address = URL.createObjectURL(new Blob([Uint8Array.from(atob(bytes), (mark) => mark.charCodeAt(0))], { type }));
    addresses.set(picture, address);
  }
  return address;
}

function image(picture: string, letters: string): Html {
  return html`<img src="${picture}" alt="" loading="lazy" data-letters="${letters}" onerror="${call('_portraitFailed', element)}" />`;
}

function portrait(
  look: string,
  style: string,
  { picture, contact, late, single }: PortraitOptions,
  letters: string,
  without: IconKey,
): Html {
  const own = { class: look, style, 'aria-hidden': 'true', 'data-picture': late && picture, 'data-face-of': contact };
  return html`<span${attributes(own)}>${picture && !late ? image(single ? picture : shortAddress(picture), letters) : letters || icon(without)}</span>`;
}

/** A person: a disc with the photograph, else initials on a tint of their own. */
export function avatar(options: PortraitOptions): Html {
  const { name, size = 28 } = options;
  const letters = (options.letters ?? initials(name)).slice(0, size < 24 ? 1 : 2);
  return portrait('face', `--z:${size};--p:${tintOf(name)}`, options, letters, 'user');
}

/** A company: a tile with its logo, else letters. */
export function logoTile(options: PortraitOptions): Html {
  const { name, size = 28 } = options;
  const letters = (options.letters ?? firmInitials(name)).slice(0, size < 20 ? 1 : 2);
  return portrait('logo', `--z:${size}`, options, letters, 'building');
}

/** Puts the late pictures within an element in the place of their letters. */
export function showLatePictures(within: Element): void {
  for (const tile of within.querySelectorAll<HTMLElement>('[data-picture]')) {
    const { picture = '' } = tile.dataset;
    delete tile.dataset['picture'];
    tile.innerHTML = image(shortAddress(picture), tile.textContent).text;
  }
}

export function _portraitFailed(image: HTMLImageElement): void {
  image.replaceWith(image.dataset['letters'] ?? '');
}

declare module '../handlers.ts' {
  interface Handlers {
    _portraitFailed: typeof _portraitFailed;
  }
}
expose({ _portraitFailed });
