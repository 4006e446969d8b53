/** Small pictures of homes, which come once a list stands. */
import { call, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/kit.ts';
import { thumbAddress } from '../shared/photos.ts';
import './covers.css';

/** One fill reads no more; the kick after a scroll takes the next. */
const mostAtOnce = 24;
const gatherMs = 40;

interface HomeRef {
  type: string;
  id: string;
}
/** Where a home's cover is, by its type, a colon and its id; empty when it has none. */
export const _bnCoverCache: { [home: string]: string } = {};

/** The place of a home's cover; a house stands there until it comes. */
export const coverSlot = ({ type, id }: HomeRef): Html =>
  html`<span class="home-cover" data-bncover="${`${type}:${id}`}" aria-hidden="true">${icon('home', 's')}</span>`;

const emptySlots = (key = ''): HTMLElement[] =>
  [...document.querySelectorAll<HTMLElement>(key ? `[data-bncover="${CSS.escape(key)}"]` : '[data-bncover]')].filter(
    (slot) => !slot.querySelector('img'),
  );

async function coverOf({ type, id }: HomeRef): Promise<string> {
  const image = new Image();
  image.src = thumbAddress(type, id);
  return image.decode().then(
    () => image.src,
    () => '',
  );
}

/** Fills the places of these homes' covers, one after another. */
export async function _bnFillCovers(rows: readonly Partial<HomeRef>[]): Promise<void> {
  for (const { type = '', id } of rows.slice(0, mostAtOnce)) {
    const key = `${type}:${id}`;
    if (!id || !emptySlots(key).length) continue;
    const src = (_bnCoverCache[key] ??= await coverOf({ type, id }));
    if (src) for (const slot of emptySlots(key)) slot.insertAdjacentHTML('beforeend', html`<img src="${src}" alt="" />`.text);
  }
}

let waiting: ReturnType<typeof setTimeout> | undefined;
/** Fills whatever places of covers are still empty, soon; several calls make one fill. */
export function _reCoversKick(): void {
  waiting ??= setTimeout(() => {
    waiting = undefined;
    const keys = new Set(emptySlots().map(({ dataset }) => dataset['bncover'] ?? ''));
    const unknown = [...keys].filter((key) => key.indexOf(':') > 0 && _bnCoverCache[key] !== '');
    void _bnFillCovers(unknown.map((key) => ({ type: key.slice(0, key.indexOf(':')), id: key.slice(key.indexOf(':') + 1) })));
  }, gatherMs);
}
// The rows of a long list come as they are scrolled to.
document.addEventListener('late-rows', ({ target }) => {
  if ((target as Element).querySelector('[data-bncover]')) _reCoversKick();
});

/** The home that a question is about; with its type it leads there. */
export function _reAboutHtml(type: string, id: string, label: string, title = ''): Html | '' {
  if (!label && !id) return '';
  const name = html`<span class="cut">${label || id}</span>`;
  if (!type || !id)
    return html`<span${attributes({ class: 'home-about', title: title || 'Asked from inside this home on their page' })}>⌂ ${name}</span>`;
  _reCoversKick();
  const own = { type: 'button', class: 'home-about', title: title || 'Open this home', onclick: call('_reAboutOpen', type, id, event) };
  return html`<button${attributes(own)}>${coverSlot({ type, id })}${name}</button>`;
}

export function _reAboutOpen(type: string, id: string, press: Event): void {
  press.stopPropagation();
  void on._entityOpenLinked(type, id);
}
