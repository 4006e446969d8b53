/** The stops as rows that are typed in: folding, adding, taking off, and their photos. */
import { drawInto } from '#core/page/form-lines.ts';
import { _zvShrinkImage } from '#core/page/shrink-image.ts';
import { showToast } from '#core/page/toast.ts';
import { offerBack } from '#core/page/way-back.ts';
import type { Stop } from '../../shared/showing-day.ts';
import { _sdCountLabel, _sdRowsHtml, _sdTimelineHtml, bandOf, openStops } from './draw.ts';
import { _SD_MAX_STOPS, _sdBlankStop, _sdCollect, _sdRec, _sdStops, holdStops, isUnsaved } from './hand.ts';

const largestPhoto = 8_000_000;
/** About 40 KB as a data address, which travels within the published page. */
const [photoWidth, photoQuality, photoMost] = [640, 0.72, 56_000];

const byId = <Type extends HTMLElement = HTMLElement>(id: string): Type | null => document.getElementById(id) as Type | null;

/** What stands around the rows follows them. */
function drawAround(stops: readonly Stop[]): void {
  byId('sdSummary')?.replaceChildren(_sdCountLabel(stops));
  drawInto('sdRail', _sdTimelineHtml(stops));
  byId('sdAdd')?.toggleAttribute('disabled', stops.length >= _SD_MAX_STOPS);
  byId('sdSave')?.toggleAttribute('disabled', !isUnsaved(_sdRec?.id ?? ''));
}

/** Draws the rows anew from these stops. */
export function _sdRepaint(stops: readonly Stop[]): void {
  drawInto('sdRows', _sdRowsHtml(stops));
  drawAround(stops);
}

/** Takes changed stops in hand, and shows them. */
export function changeStops(stops: Stop[]): void {
  holdStops(stops);
  _sdRepaint(stops);
}

export function _sdHdrRefresh(at: number): void {
  const stops = _sdCollect();
  holdStops(stops);
  const stop = stops[at];
  if (!stop) return;
  const { title, sub, when } = bandOf(stop);
  if (typeof title === 'string') byId(`sd_hdr_${at}`)?.replaceChildren(title);
  else drawInto(`sd_hdr_${at}`, title);
  byId(`sd_hsub_${at}`)?.replaceChildren(sub);
  byId(`sd_hwhen_${at}`)?.replaceChildren(when);
  drawAround(stops);
}

export function _sdStopToggle(at: number, pressed: HTMLElement): void {
  const [body, id] = [byId(`sd_body_${at}`), _sdStops[at]?.id ?? ''];
  if (!body) return;
  const isOpen = body.hidden;
  body.hidden = !isOpen;
  if (isOpen) openStops.add(id);
  else openStops.delete(id);
  pressed.textContent = isOpen ? 'Details ▴' : 'Details ▾';
  pressed.ariaExpanded = String(isOpen);
  const address = byId<HTMLInputElement>(`sd_addr_${at}`);
  if (isOpen && !address?.value) address?.focus();
}

export function _sdStopAdd(): void {
  const stops = _sdCollect();
  if (stops.length >= _SD_MAX_STOPS) return;
  const blank = _sdBlankStop();
  openStops.add(blank.id);
  changeStops([...stops, blank]);
  byId(`sd_addr_${stops.length}`)?.focus();
}

export function _sdStopDrop(at: number): void {
  const day = _sdRec?.id;
  const stop = _sdCollect()[at];
  changeStops(_sdCollect().toSpliced(at, 1));
  byId('sdAdd')?.focus();
  const name = stop?.address || stop?.headline || stop?.blurb;
  if (!stop || !name) return;
  // The others as they are typed by then.
  let stops: Stop[] = [];
  const list = (): Stop[] | undefined => (_sdRec?.id === day && byId('sdRows') ? (stops = _sdCollect()) : undefined);
  offerBack(`${name} taken off`, { list, at, entry: stop, redrawn: () => changeStops(stops) });
}

/** Empty for what can't be read, as a picture of another site that doesn't lend it. */
export const _sdShrinkPhoto = (address: string): Promise<string> =>
  address ? _zvShrinkImage(address, photoWidth, photoQuality, photoMost).catch(() => '') : Promise.resolve('');

const readFile = (file: File): Promise<string> =>
  new Promise((done) => {
    const reader = new FileReader();
    reader.addEventListener('loadend', () => done(typeof reader.result === 'string' ? reader.result : ''));
    reader.readAsDataURL(file);
  });

export async function _sdPhotoFromFile(file: File, at: number): Promise<void> {
  const fail = (title: string, msg?: string): void => void showToast({ kind: 'error', title, msg });
  if (!file.type.startsWith('image/')) return fail('That is not an image');
  if (file.size > largestPhoto) return fail('That photo is very large', 'Under 8 MB, please — it gets shrunk to about 40 KB anyway.');
  const id = _sdStops[at]?.id;
  const photo = await _sdShrinkPhoto(await readFile(file));
  if (!photo) return fail('That image could not be read');
  // Rows may have moved meanwhile.
  const stops = _sdCollect();
  if (stops.some((stop) => stop.id === id)) changeStops(stops.map((stop) => (stop.id === id ? { ...stop, photo } : stop)));
}

/** A photo may be dropped on its row. */
export function _sdPhotoOver(drag: DragEvent): void {
  if (drag.dataTransfer?.types.includes('Files')) drag.preventDefault();
}
export function _sdPhotoDrop(drag: DragEvent, at: number): void {
  const file = drag.dataTransfer?.files[0];
  if (!file) return;
  drag.preventDefault();
  void _sdPhotoFromFile(file, at);
}

export function _sdPhotoPicked({ files }: HTMLInputElement, at: number): void {
  if (files?.[0]) void _sdPhotoFromFile(files[0], at);
}
