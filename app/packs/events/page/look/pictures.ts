// The pictures that an event's page wears, shrunk before they leave the page, and waiting until it is published again.
import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { jpegOf } from '#core/page/shrink-image.ts';

/** The header picture that waits; empty when the page is to lose its own. */
export let _epImgData = '';
export let _epImgTouched = false;
export let _epBgData = '';
export let _epBgTouched = false;

/** Whose pictures wait. */
let event = '';

/** Another event's card begins with what is live. */
export function picturesOf(id: string): void {
  if (event !== id) forgetPictures();
  event = id;
}

function forgetPictures(): void {
  [_epImgData, _epImgTouched, _epBgData, _epBgTouched] = ['', false, '', false];
}

/** What was published waits no more, unless another was picked meanwhile. */
export function settlePictures({ headerImage, background }: ReturnType<typeof pendingPictures>): void {
  if (headerImage === _epImgData) [_epImgData, _epImgTouched] = ['', false];
  if (background === _epBgData) [_epBgData, _epBgTouched] = ['', false];
}

/** As publishing takes them: absent for one that stays. */
export function pendingPictures(): { headerImage?: string; background?: string } {
  return { ...(_epImgTouched && { headerImage: _epImgData }), ...(_epBgTouched && { background: _epBgData }) };
}

async function decoded(src: string): Promise<HTMLImageElement | null> {
  const picture = Object.assign(new Image(), { src });
  const isPicture = await picture.decode().then(
    () => picture.naturalWidth > 0 && picture.naturalHeight > 0,
    () => false,
  );
  return isPicture ? picture : null;
}

const shrinkOver = 800_000;
const largest = 1_200_000;

/** Calls back with the picture as a JPEG data address, at most 1600 px wide; what is no picture or stays too large is told. */
export async function _erImgEncode(file: File | undefined, done: (dataUrl: string) => void): Promise<void> {
  if (!file?.type.startsWith('image/')) return void on.showToast({ kind: 'warning', title: 'Pick an image file' });
  const address = URL.createObjectURL(file);
  try {
    const picture = await decoded(address);
    if (!picture) return void on.showToast({ kind: 'error', title: 'Could not read image' });
    const at = (width: number, quality: number): string => jpegOf(picture, Math.min(width, picture.naturalWidth), quality);
    const first = at(1600, 0.82);
    const dataUrl = first.length > shrinkOver ? at(1200, 0.72) : first;
    if (dataUrl.length > largest) {
      const msg = 'Even compressed it is over ~900KB — use a smaller image or host it and paste the URL.';
      return void on.showToast({ kind: 'warning', title: 'Image too large', msg });
    }
    return done(dataUrl);
  } catch (error) {
    return void on.showToast({ kind: 'error', title: 'Could not read image', msg: (error as Error).message });
  } finally {
    URL.revokeObjectURL(address);
  }
}

export interface MailPicture {
  /** A JPEG data address, and its size: some mail programs know no other way to keep a picture small. */
  d: string;
  w: number;
  h: number;
}

/** The header picture as mails carry it, within 560 by 200 pixels; null for what can't be drawn. */
export async function _erImgEmailRendition(dataUrl: string, done: (picture: MailPicture | null) => void): Promise<void> {
  const picture = await decoded(dataUrl);
  if (!picture) return done(null);
  const { naturalWidth: width, naturalHeight: height } = picture;
  const scale = Math.min(560 / width, 200 / height, 1);
  const [w, h] = [Math.max(1, Math.round(width * scale)), Math.max(1, Math.round(height * scale))];
  const d = jpegOf(picture, w, 0.8);
  return done(d ? { d, w, h } : null);
}

export function mailPicture(dataUrl: string): Promise<MailPicture | null> {
  return new Promise((resolve) => void _erImgEmailRendition(dataUrl, resolve));
}

const say = (id: string, words: string): void => {
  const line = document.getElementById(id);
  if (line) line.textContent = words;
};
const kilobytes = (dataUrl: string): number => Math.round((dataUrl.length * 0.75) / 1024);

export function headerPreview(src: string): Html {
  if (src) return html`<img src="${src}" alt="Header image" />`;
  return html`<p class="event-no-image">${_epImgTouched ? 'No header image — republish to apply' : 'No header image'}</p>`;
}

function showHeader(): void {
  const place = document.getElementById('epImgPrev');
  if (place) place.innerHTML = headerPreview(_epImgData).text;
  on._epPreviewRefresh();
}

/** Takes the file and empties the box, so that the same one can be picked again. */
function picked(box: HTMLInputElement): File | undefined {
  const file = box.files?.[0];
  box.value = '';
  return file;
}

export const imageNote = (what: string, dataUrl: string): string => `New ${what} · ${kilobytes(dataUrl)} KB — republish to apply`;

export function _epPageImgPick(box: HTMLInputElement): Promise<void> {
  const own = event;
  return _erImgEncode(picked(box), (dataUrl) => {
    if (own !== event) return;
    [_epImgData, _epImgTouched] = [dataUrl, true];
    say('epImgMsg', imageNote('image', dataUrl));
    showHeader();
  });
}

export function _epBgPick(box: HTMLInputElement): Promise<void> {
  const own = event;
  return _erImgEncode(picked(box), (dataUrl) => {
    if (own !== event) return;
    [_epBgData, _epBgTouched] = [dataUrl, true];
    say('epBgState', imageNote('background', dataUrl));
  });
}

export function _epPageImgClear(): void {
  [_epImgData, _epImgTouched] = ['', true];
  say('epImgMsg', '');
  showHeader();
}
