/** Pictures in a mail's body: picked, pasted or dropped, and made small enough to travel. */
import { dataAddress } from '#core/page/data-address.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { bringsWords } from '#core/page/pasted-words.ts';
import { showToast } from '#core/page/toast.ts';
import { isHeic } from '#book/documents/shared/file-kind.ts';
import { bring } from '../compose/arriving.ts';
import { aimAt, insertAtCaret, insertMenu, targetEditor } from '../insert/caret.ts';
import { byId, closePopover, composerBody, select } from './dom.ts';

export const _IMG_INS_MAX_W = 1200;
export const _IMG_INS_MAX_H = 1600;
/** Well under what the send turns into an inline part. */
export const _IMG_INS_BYTES: number = 600 * 1024;

/** Of its address: the send makes no part of the mail of a larger one, and few mail programs show it then. */
const longestPicture = 1_400_000;

const isLight = (address: string): boolean => address.length * 0.75 <= _IMG_INS_BYTES;
/** An iPhone's photo is a file like any other: neither this window nor most mail programs can draw it. */
const isPicture = ({ name, type }: File): boolean => /^image\//i.test(type) && !isHeic(name, type);

export function _imgInsFrom(press: Event, editorId: string): void {
  press.preventDefault();
  const editor = byId(editorId);
  if (!editor) return;
  aimAt(editor);
  _imgInsPick();
}

export function _imgInsPick(editorId?: string): void {
  if (editorId) on._evtTargetRte = editorId;
  closePopover(insertMenu);
  const picker = Object.assign(document.createElement('input'), { type: 'file', multiple: true, accept: 'image/*' });
  picker.onchange = () => _imgInsFiles(picker.files ?? []);
  picker.click();
}

/** One after another, so that they stand in the order in which they were chosen. */
export async function _imgInsFiles(files: Iterable<File>): Promise<void> {
  const all = [...files];
  const pictures = all.filter(isPicture);
  if (!pictures.length || pictures.length < all.length)
    showToast({ kind: 'warning', title: 'Not an image', msg: 'Pick a PNG, JPEG, GIF or WebP.' });
  if (!pictures.length) return;
  const editor = targetEditor();
  await bring(editor, insertAll(editor, pictures));
}

async function insertAll(editor: HTMLElement | null, pictures: readonly File[]): Promise<boolean> {
  let areAllThere = true;
  for (const file of pictures) {
    const address = await dataAddress(file).catch(() => '');
    if (!address) areAllThere = false;
    else await _imgInsFit(address, (fitted) => targetEditor() === editor && insertOne(fitted, file.name));
  }
  return areAllThere;
}

function insertOne(address: string, name: string): void {
  _imgInsHtml(address, name);
  const msg = 'Most mail programs won’t show it in the text. Attach it as a file.';
  if (address.length > longestPicture) showToast({ kind: 'warning', title: `${name} is over 1 MB`, msg });
}

async function fitted(address: string): Promise<string> {
  if (/^data:image\/(svg|gif)/i.test(address)) return address;
  const picture = Object.assign(new Image(), { src: address });
  await picture.decode();
  const [width, height] = [picture.naturalWidth || 1, picture.naturalHeight || 1];
  const scale = Math.min(1, _IMG_INS_MAX_W / width, _IMG_INS_MAX_H / height);
  if (scale === 1 && isLight(address)) return address;

  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(width * scale));
  canvas.height = Math.max(1, Math.round(height * scale));
  const surface = canvas.getContext('2d');
  if (!surface) return address;
  surface.imageSmoothingQuality = 'high';
  surface.drawImage(picture, 0, 0, canvas.width, canvas.height);
  let smaller = /^data:image\/png/i.test(address) ? canvas.toDataURL('image/png') : '';
  if (smaller && isLight(smaller)) return smaller;

  // A JPEG would show what is transparent as black.
  Object.assign(surface, { globalCompositeOperation: 'destination-over', fillStyle: '#fff' });
  surface.fillRect(0, 0, canvas.width, canvas.height);
  for (const quality of [0.86, 0.76, 0.66, 0.56, 0.46]) {
    smaller = canvas.toDataURL('image/jpeg', quality);
    if (isLight(smaller)) break;
  }
  return smaller;
}

/** Hands on a picture in a size that fits a mail; one that can't be drawn, as it is. */
export async function _imgInsFit(address: string, take: (fitted: string) => unknown): Promise<void> {
  take(await fitted(address).catch(() => address));
}

export function _imgInsHtml(address: string, fileName = ''): void {
  const words = fileName.replace(/\.[^.]*$/, '').replace(/[^\p{L}\p{N}_ .-]/gu, ' ');
  const look = 'max-width:100%;height:auto;display:block;margin:6px 0;border-radius:4px';
  insertAtCaret('insertHTML', html`<img src="${address}" alt="${words.trim().slice(0, 80) || 'image'}" style="${look}"><br>`.text);
}

/** What else is dropped beside the pictures, or alone, goes with the mail as a file; a template has no place for it. */
function takeOthers(editor: HTMLElement, files: File[]): void {
  if (!files.length) return;
  const picker = editor.closest('.rte-wrap')?.querySelector<HTMLInputElement>('.rte-toolbar input[type=file]');
  if (editor.id === composerBody) void on._mailAttachAll(files);
  else if (editor.matches('.zvMsgvEd')) void on._msgvAttachAll(editor.id.replace('msgv_', ''), files);
  else if (picker) {
    const chosen = new DataTransfer();
    for (const file of files) chosen.items.add(file);
    picker.files = chosen.files;
    picker.dispatchEvent(new Event('change', { bubbles: true }));
  } else void _imgInsFiles(files);
}

/** Takes the files that are pasted or dropped into a mail, a quick reply or a template. */
export function takePictures(given: ClipboardEvent | DragEvent): void {
  const editor = given.target instanceof Element ? given.target.closest<HTMLElement>(`#${composerBody}, .zvMsgvEd, .rte-body`) : null;
  const carried = given instanceof DragEvent ? given.dataTransfer : given.clipboardData;
  const files = [...(carried?.files ?? [])];
  if (!editor || !files.length || (given instanceof ClipboardEvent && bringsWords(given))) return;
  given.preventDefault();
  given.stopPropagation();
  editor.closest('.takes-file')?.classList.remove('takes-file');
  const pictures = files.filter(isPicture);
  const dropped = pictures.length > 0 && given instanceof DragEvent && document.caretRangeFromPoint(given.clientX, given.clientY);
  if (dropped) select(dropped);
  aimAt(editor);
  if (pictures.length) void _imgInsFiles(pictures);
  takeOthers(
    editor,
    files.filter((file) => !isPicture(file)),
  );
}
