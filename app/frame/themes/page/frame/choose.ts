import { ask } from '#core/page/ask.ts';
import { dataAddress } from '#core/page/data-address.ts';
import { on } from '#core/page/handlers.ts';
import type { Frame, FrameKind } from '#frame/themes/shared/frame.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';
import { _frameApply, _frameCurrent } from './apply.ts';
import { tellWindows } from '../theme/known.ts';
import { _frameMark } from './options.ts';

const widest = 1600;
const mostBytes = 900 * 1024;

export async function _frameSave(frame: Frame): Promise<boolean> {
  const { ok } = await ask(writeConfig, { frame });
  if (ok) tellWindows();
  return ok;
}

function take(frame: Frame): Promise<boolean> {
  _frameApply(frame);
  return _frameSave(frame);
}

function pickPicture(): void {
  const input = document.createElement('input');
  input.type = 'file';
  input.accept = 'image/*';
  input.addEventListener('change', () => void on._frameImagePicked(input));
  input.click();
}

/** Takes the backdrop that the user chose in the theme list. The place that was set for the sky stays. */
export function _frameSet(kind: FrameKind): void {
  if (kind === 'image') {
    _frameMark(_frameCurrent.kind);
    return pickPicture();
  }
  const { lat, lon } = _frameCurrent;
  void take({ kind, ...(lat !== undefined && { lat }), ...(lon !== undefined && { lon }) });
}

/** Puts a picture from the user's disk on the bars; it is kept in the settings, so it has to be small. */
export async function _frameImagePicked(input: HTMLInputElement): Promise<void> {
  const [file] = input.files ?? [];
  if (!file) return;
  const image = await dataAddress(file).then(
    (address) => on._zvShrinkImage(address, widest, 0.82, mostBytes),
    () => '',
  );
  if (!image) return void on.showToast({ kind: 'error', title: 'That picture would not fit', msg: 'Try a smaller image.' });
  if (!(await take({ kind: 'image', image })))
    return void on.showToast({ kind: 'error', title: 'Your picture could not be saved', msg: 'This window keeps it until it is closed.' });
  on.showToast({
    kind: 'success',
    title: 'Your picture is on the frame',
    msg: `${Math.round(image.length / 1024)} KB, kept in your settings.`,
  });
}
