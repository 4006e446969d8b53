/** One photo at a time, as large as the window lets it be. */
import { call, event } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, iconButton, onPressBeside, openDialog, pill } from '#core/page/kit.ts';
import { request } from '#core/shared/route.ts';
import { smallPhoto } from '../../shared/photos.ts';
import { _phGallery, _phRemove, _phSetCover, _phSrc } from './gallery.ts';

interface Viewer {
  type: string;
  id: string;
  /** The photos in the order shown, and which of them is on screen. */
  ids: string[];
  i: number;
  /** They are another record's: nothing of them changes here. */
  borrowed: boolean;
}
export let _phViewState: Viewer | null = null;

export const smallSrc = (id: string): string => request(smallPhoto, { id }).path;
const part = (id: string): HTMLElement | null => document.getElementById(id);

export function _phViewOpen(type: string, id: string, at: number, borrowed = false): void {
  const ids = _phGallery[`${type}:${id}`] ?? [];
  if (!ids.length) return;
  _phViewState = { type, id, ids: [...ids], i: Math.min(Math.max(0, at), ids.length - 1), borrowed };
  const step = (name: string, label: string, icon: 'left' | 'right', by: number): Html =>
    iconButton({ label, icon, press: call('_phViewStep', by), more: { id: name } });
  const more = (name: string): { more: { id: string } } => ({ more: { id: name } });
  const dialog = openDialog({
    id: 'phViewer',
    title: 'Photos',
    width: 1100,
    body: html`<div class="ph-view">${step('phViewerPrev', 'The photo before', 'left', -1)}<img id="phViewerImg" alt="" />${step('phViewerNext', 'The next photo', 'right', 1)}</div>
      <div class="ph-line">
        <span id="phViewerCount" class="num muted" role="status"></span><span id="phViewerCover">${pill('Cover', 'muted')}</span><span class="grow"></span>
        ${!borrowed && button({ label: 'Make it the cover', small: true, press: call('_phViewMakeCover'), ...more('phViewerMakeCover') })}
        <a id="phViewerOpen" class="btn small" target="_blank" rel="noopener">Open the photo</a>
        ${!borrowed && button({ label: 'Delete', icon: 'trash', small: true, kind: 'danger', press: call('_phViewRemove') })}
      </div>
      <div id="phViewerStrip" class="ph-strip"></div>`,
    closed: () => {
      _phViewState = null;
      document.removeEventListener('keydown', _phViewKey, true);
    },
  });
  onPressBeside(dialog, () => dialog.close());
  document.addEventListener('keydown', _phViewKey, true);
  _phViewPaint();
}

function stripPhoto(id: string, at: number): Html {
  const own = { type: 'button', 'aria-label': `Photo ${at + 1}`, 'aria-current': at === _phViewState?.i && 'true' };
  return html`<button${attributes({ ...own, onclick: call('_phViewGo', at, event) })}><img src="${smallSrc(id)}" alt="" loading="lazy" /></button>`;
}

export function _phViewPaint(): void {
  const image = part('phViewerImg') as HTMLImageElement | null;
  if (!_phViewState || !image) return;
  const { ids, i, borrowed } = _phViewState;
  const src = _phSrc(ids[i]!);
  if (image.getAttribute('src') !== src) image.src = src;
  image.alt = `Photo ${i + 1}`;
  part('phViewerCount')!.textContent = `${i + 1} of ${ids.length}`;
  part('phViewerCover')!.hidden = i !== 0;
  const makeCover = part('phViewerMakeCover');
  if (makeCover) makeCover.hidden = i === 0 || borrowed;
  (part('phViewerOpen') as HTMLAnchorElement).href = src;
  for (const name of ['phViewerPrev', 'phViewerNext']) part(name)!.style.visibility = ids.length > 1 ? '' : 'hidden';
  part('phViewerStrip')!.innerHTML = html`${ids.map(stripPhoto)}`.text;
  part('phViewerStrip')!.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}

export function _phViewGo(index: number, press?: Event): void {
  press?.stopPropagation();
  if (!_phViewState?.ids[index]) return;
  _phViewState.i = index;
  _phViewPaint();
}

/** From the last photo on comes the first. */
export function _phViewStep(step: number): void {
  const { ids = [], i = 0 } = _phViewState ?? {};
  if (ids.length) _phViewGo((i + step + ids.length) % ids.length);
}

export function _phViewClose(): void {
  (part('phViewer') as HTMLDialogElement | null)?.close();
}

export function _phViewKey(press: KeyboardEvent): void {
  const dialog = part('phViewer');
  // A question may stand before it.
  if (!_phViewState || !dialog || [...document.querySelectorAll('dialog:modal')].at(-1) !== dialog) return;
  if (!['Escape', 'ArrowLeft', 'ArrowRight'].includes(press.key)) return;
  press.preventDefault();
  press.stopPropagation();
  if (press.key === 'Escape') _phViewClose();
  else _phViewStep(press.key === 'ArrowLeft' ? -1 : 1);
}

/** The photo on screen becomes the first, and stays on screen. */
export async function _phViewMakeCover(): Promise<void> {
  const view = _phViewState;
  const chosen = view?.ids[view.i];
  if (!view || !chosen || view.i === 0 || !(await _phSetCover(view.type, view.id, chosen))) return;
  view.ids = [chosen, ...view.ids.filter((id) => id !== chosen)];
  view.i = 0;
  _phGallery[`${view.type}:${view.id}`] = [...view.ids];
  _phViewPaint();
}

export async function _phViewRemove(): Promise<void> {
  const view = _phViewState;
  const shown = view?.ids[view.i];
  if (!view || !shown || !(await _phRemove(view.type, view.id, shown))) return;
  view.ids = view.ids.filter((id) => id !== shown);
  _phGallery[`${view.type}:${view.id}`] = [...view.ids];
  if (!view.ids.length) return _phViewClose();
  view.i = Math.min(view.i, view.ids.length - 1);
  _phViewPaint();
}
