import { call, element, expose } from '../handlers.ts';
import { html, type Html } from '../html.ts';
import { icon } from '../icons/icon.ts';

/** 28 in rows of 44 px, 20 in rows of 32 px and chips, 16 in a line of small words, 44 in a record's band. */
export type PortraitSize = 16 | 20 | 24 | 28 | 44;
export interface PortraitOptions {
  name: string;
  /** The address of the photograph or logo; without one, or when it fails, letters stand in its place. */
  picture?: string | undefined;
  size?: PortraitSize;
}

const tints = ['#a855f7', '#3b82f6', '#14b8a6', '#f59e0b', '#ec4899'];

/** The first letters of the first and the last word. */
export function initials(name: string): string {
  const parts = name.split(/[\s@._-]+/).filter((part) => /^[\p{L}\p{N}]/u.test(part));
  const words = parts.some((part) => /^\p{L}/u.test(part)) ? parts.filter((part) => /^\p{L}/u.test(part)) : parts;
  const letters = [words[0], words.length > 1 ? words.at(-1) : ''].map((word) => [...(word ?? '')][0] ?? '');
  return letters.join('').toUpperCase();
}

/** The same person has the same tint everywhere. */
function tintOf(name: string): string {
  let sum = 0;
  for (const mark of name.trim().toLowerCase()) sum = (sum * 31 + (mark.codePointAt(0) ?? 0)) >>> 0;
  return tints[sum % tints.length] ?? '#a855f7';
}

function lettersOf(name: string, size: PortraitSize): string {
  return size < 24 ? initials(name).slice(0, 1) : initials(name);
}

function content({ name, picture, size = 28 }: PortraitOptions): Html {
  const letters = lettersOf(name, size);
  if (!picture) return html`${letters || icon('building')}`;
  return html`<img src="${picture}" alt="" loading="lazy" data-letters="${letters}" onerror="${call('_portraitFailed', element)}" />`;
}

/** A person: a disc with the photograph, else initials on a tint of their own. */
export function avatar(options: PortraitOptions): Html {
  return html`<span class="face" style="--z:${options.size ?? 28};--p:${tintOf(options.name)}" aria-hidden="true">${content(options)}</span>`;
}

/** A company: a tile with its logo, else letters. */
export function logoTile(options: PortraitOptions): Html {
  return html`<span class="logo" style="--z:${options.size ?? 28}" aria-hidden="true">${content(options)}</span>`;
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
