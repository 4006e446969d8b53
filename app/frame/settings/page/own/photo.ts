import { ask } from '#core/page/ask.ts';
import { typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar as portrait, button } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { writeConfig } from '../../shared/config-routes.ts';

const side = 96;

export function drawPhoto(name: string, picture: string | undefined): Html {
  return html`${portrait({ name: name || '?', picture, size: 44 })}
    ${button({ label: picture ? 'Change your photo' : 'Add your photo', small: true, press: call('_wrAvatarPick') })}
    ${picture && button({ label: 'Remove', small: true, press: call('_wrAvatarRemove') })}`;
}

/** The largest square from the middle of a picture, small enough to travel with the settings. */
async function portraitOf(file: File): Promise<string> {
  const picture = await createImageBitmap(file);
  const cut = Math.min(picture.width, picture.height);
  const canvas = Object.assign(document.createElement('canvas'), { width: side, height: side });
  const context = canvas.getContext('2d');
  if (!context) throw new Error('no canvas');
  Object.assign(context, { fillStyle: '#fff', imageSmoothingQuality: 'high' }).fillRect(0, 0, side, side);
  context.drawImage(picture, (picture.width - cut) / 2, (picture.height - cut) / 2, cut, cut, 0, 0, side, side);
  return canvas.toDataURL('image/jpeg', 0.72);
}

async function keepPhoto(avatar: string, done: string): Promise<void> {
  const answer = await ask(writeConfig, { avatar });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Your photo was not saved', msg: answer.error });
  const place = document.getElementById('cfgPhoto');
  if (place) place.innerHTML = drawPhoto(typed('cfgCallerName'), avatar).text;
  void on._navDrawMe();
  showToast({ kind: 'success', title: done });
}

async function take(file: File): Promise<void> {
  const avatar = await portraitOf(file).catch(() => '');
  if (avatar) await keepPhoto(avatar, 'Photo updated');
  else showToast({ kind: 'error', title: 'That file is no picture that can be read' });
}

/** Lets the user choose their photo. */
export function _wrAvatarPick(): void {
  const input = Object.assign(document.createElement('input'), { type: 'file', accept: 'image/*' });
  input.addEventListener('change', () => {
    const [file] = input.files ?? [];
    if (file) void take(file);
  });
  input.click();
}

export function _wrAvatarRemove(): Promise<void> {
  return keepPhoto('', 'Photo removed');
}
