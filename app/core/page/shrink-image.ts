const lower = [1, 0.85, 0.7, 0.55];
const narrower = [1, 0.75, 0.5, 0.35, 0.2];

/** The picture as a JPEG data address of that width; what was transparent comes out white. */
export function jpegOf(picture: HTMLImageElement, width: number, quality: number): string {
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(width));
  canvas.height = Math.max(1, Math.round((picture.naturalHeight * width) / picture.naturalWidth));
  const context = canvas.getContext('2d');
  if (!context) return '';
  context.fillStyle = '#fff';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/jpeg', quality);
}

/**
 * A picture as a JPEG data address, no wider than `width` and no longer than `most` characters: its quality steps down
 * first, then its width. An empty text for what is no picture or can't be made to fit.
 */
export async function _zvShrinkImage(address: string, width: number, quality: number, most: number): Promise<string> {
  const picture = new Image();
  picture.src = address;
  const loaded = await picture.decode().then(
    () => picture.naturalWidth > 0,
    () => false,
  );
  if (!loaded) return '';
  const widest = Math.min(width, picture.naturalWidth);
  for (const part of narrower) {
    for (const step of lower) {
      const small = jpegOf(picture, widest * part, quality * step);
      if (small && small.length <= most) return small;
    }
  }
  return '';
}
