/** The page's one cleaner of HTML from outside: mail, templates, what is pasted, what a model wrote. Not for the first screen. */
import purify, { type Config } from 'dompurify';
import { trusted, type Html } from './html.ts';

export interface Cleaning {
  /** Narrows what stays to these tags and attributes. */
  tags?: string[];
  attributes?: string[];
  /** Keeps inline SVG, for reports with charts. */
  drawings?: boolean;
  /** `blocked` loads no picture from another computer: its address waits in `data-blocked-src`, for `unblockPictures`. */
  pictures?: 'shown' | 'blocked';
}

/** Nothing that asks for input, plays, or styles the page around it. */
const neverTags = [
  'style',
  'link',
  'form',
  'input',
  'button',
  'select',
  'textarea',
  'dialog',
  'audio',
  'video',
  'source',
  'track',
  'template',
];
const neverAttributes = ['id', 'name', 'popover', 'autofocus', 'srcset', 'background', 'poster'];
/** What lifts an element out of its place, to lie over the app. */
const covering = ['position', 'z-index'];
const loads = /url\(|image-set\(|\\/i;

function isRemote(address: string): boolean {
  return !/^\s*(?:data|cid|blob):/i.test(address) && URL.parse(address, location.href)?.origin !== location.origin;
}

function tame(element: Element, pictures: Cleaning['pictures']): void {
  const { style } = element as HTMLElement;
  if (element.hasAttribute('style')) {
    for (const property of Array.from(style)) {
      const value = style.getPropertyValue(property);
      const fetches = property.startsWith('--') || (loads.test(value) && !/^url\("?#/.test(value));
      if (covering.includes(property) || (pictures === 'blocked' && fetches)) style.removeProperty(property);
    }
  }
  if (element.localName === 'a' && element.hasAttribute('target')) element.setAttribute('rel', 'noopener noreferrer');
  const source = element.getAttribute('src');
  if (pictures === 'blocked' && source && isRemote(source)) {
    element.setAttribute('data-blocked-src', source);
    element.removeAttribute('src');
  }
}

/** What may stand in the page: by allow-list, without scripts, handlers, forms, frames or style sheets. */
export function cleanHtml(text: string, { tags, attributes, drawings = false, pictures = 'shown' }: Cleaning = {}): Html {
  const allowed: Config = tags
    ? { ALLOWED_TAGS: tags, ALLOWED_ATTR: attributes ?? [], ALLOW_DATA_ATTR: false }
    : { USE_PROFILES: { html: true, svg: drawings }, ADD_ATTR: ['target', 'contenteditable'] };
  purify.addHook('afterSanitizeAttributes', (element) => tame(element, pictures));
  try {
    return trusted(
      purify.sanitize(text, { ...allowed, FORBID_TAGS: neverTags, FORBID_ATTR: drawings ? neverAttributes.slice(1) : neverAttributes }),
    );
  } finally {
    purify.removeHook('afterSanitizeAttributes');
  }
}

/** Gives blocked pictures their addresses back, for HTML that leaves as it came. Loads none of them. */
export function unblockPictures(text: string): string {
  const { body } = new DOMParser().parseFromString(`<body>${text}`, 'text/html');
  for (const picture of body.querySelectorAll('[data-blocked-src]')) {
    picture.setAttribute('src', picture.getAttribute('data-blocked-src') ?? '');
    picture.removeAttribute('data-blocked-src');
  }
  return body.innerHTML;
}
