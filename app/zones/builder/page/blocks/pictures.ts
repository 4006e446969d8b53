// Files that are chosen, and pictures made small enough to travel inside a zone.
import { dataAddress } from '#core/page/data-address.ts';
import { _zvShrinkImage } from '#core/page/shrink-image.ts';
import { choosePicture } from '#core/page/square-image.ts';

/** The width of a cover: twice that of the cards on which covers show. */
export const _PDF_THUMB_W = 640;
const quality = 0.68;

export { choosePicture as _rbPickFile };

/** A picture file as a JPEG data address no wider than `widest`; empty for what can't be read. */
export async function _rbShrinkImage(file: Blob, widest: number = _PDF_THUMB_W): Promise<string> {
  const address = await dataAddress(file).catch(() => '');
  const small = address && (await _zvShrinkImage(address, widest, quality, Infinity));
  // A drawing without a size of its own fits everywhere.
  return small || (file.type === 'image/svg+xml' ? address : '');
}
