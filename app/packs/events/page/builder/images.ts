import { chooseFiles } from '#core/page/choose-files.ts';
import { on } from '#core/page/handlers.ts';
import { _zvShrinkImage } from '#core/page/shrink-image.ts';

/** Lets the user choose files, and hands them over. */
export async function pick(accept: string, multiple: boolean, done: (files: File[]) => unknown): Promise<void> {
  const files = await chooseFiles(accept, { multiple });
  if (files.length) await done(files);
}

/** Calls back with a picture that is small enough to be published: at most `width` wide and `most` characters long. */
export async function encodeImg(file: File, width: number, done: (dataUrl: string) => void, most = 200_000): Promise<void> {
  if (!file.type.startsWith('image/')) return;
  const address = URL.createObjectURL(file);
  const dataUrl = await _zvShrinkImage(address, width, 0.82, most);
  URL.revokeObjectURL(address);
  if (dataUrl) done(dataUrl);
  else on.showToast({ kind: 'error', title: 'Could not read image', msg: file.name });
}
