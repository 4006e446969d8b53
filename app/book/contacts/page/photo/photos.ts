import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { openMenu } from '#core/page/kit/menu.ts';
import { shortAddress } from '#core/page/kit/portrait.ts';
import { initials } from '#core/shared/initials.ts';
import { choosePicture, squareOf } from '#core/page/square-image.ts';
import { contactPhotos, savePhoto } from '../../shared/photo-routes.ts';

/** Every contact's picture, read until that has succeeded once. */
let known: { [contactId: string]: string } = {};
let isRead = false;
let reading: Promise<void> | undefined;

async function read(): Promise<void> {
  const answer = await ask(contactPhotos, {});
  if (answer.ok) known = answer.photos ?? {};
  isRead = answer.ok;
}

/** Reads the pictures unless they are here; who asks meanwhile waits for the same answer. */
export function loadPhotos(): Promise<void> {
  if (isRead) return Promise.resolve();
  return (reading ??= read().finally(() => (reading = undefined)));
}

/** The picture of a contact as far as it is known; the page shows it once it is. */
export function _zvContactPicture(contactId: string): string | undefined {
  if (!isRead) void loadPhotos().then(paintSpots);
  return known[contactId];
}

/** What a spot showed before its picture. */
const before = new WeakMap<Element, string>();
/** The addresses of pictures that were changed or taken away, by which a spot that was drawn with one is known. */
const gone = new Set<string>();
/** A page that is drawn with a picture names it by a short address. */
const addressesOf = (picture: string): string[] => [picture, shortAddress(picture)];

/** The face beside a tick says nothing of itself, for a press there ticks, nor does one that only shows who it is. */
function name(spot: HTMLElement, title: string): void {
  if (spot.dataset['photoCid'] && !(spot instanceof HTMLLabelElement)) spot.title = title;
}

function paint(spot: HTMLElement): void {
  const face = spot.querySelector('.face') ?? spot;
  const picture = known[spot.dataset['photoCid'] ?? spot.dataset['faceOf'] ?? ''];
  const image = face.querySelector('img');
  const shown = image?.src ?? '';
  const letters = image?.dataset['letters'] ?? initials(spot.dataset['photoName'] ?? '');
  if (picture && !addressesOf(picture).includes(shown)) {
    if (!before.has(face) && !gone.has(shown)) before.set(face, face.innerHTML);
    face.innerHTML = html`<img src="${picture}" alt="" data-letters="${letters}" />`.text;
    name(spot, 'Change the picture');
  } else if (!picture && (before.has(face) || gone.has(shown))) {
    face.innerHTML = before.get(face) ?? html`${letters}`.text;
    before.delete(face);
    name(spot, 'Add a picture');
  }
}

/** Brings every spot on the page in step with the pictures. */
export function paintSpots(): void {
  for (const spot of document.querySelectorAll<HTMLElement>('[data-photo-cid], [data-face-of]')) paint(spot);
}

const side = 240;
const longest = 38_000;

/** A picture as a small JPEG: its quality steps down until it is short enough, or can't any more. */
export async function shrink(file: Blob): Promise<string> {
  const square = await squareOf(file, { side, above: 0.3 }).catch(() => {
    throw new Error('That file is not a picture this can read.');
  });
  let quality = 0.82;
  let picture = square.toDataURL('image/jpeg', quality);
  while (picture.length > longest && quality > 0.4) {
    quality -= 0.1;
    picture = square.toDataURL('image/jpeg', quality);
  }
  return picture;
}

async function save(id: string, photo: string): Promise<void> {
  const answer = await ask(savePhoto, { id, photo });
  if (!answer.ok) throw new Error(answer.error || 'Not saved');
  const { [id]: was, ...others } = known;
  for (const address of was ? addressesOf(was) : []) gone.add(address);
  for (const address of answer.photo ? addressesOf(answer.photo) : []) gone.delete(address);
  known = answer.photo ? { ...others, [id]: answer.photo } : others;
  paintSpots();
  if (photo) on.showToast({ kind: 'success', title: 'Picture saved', msg: 'Zones that list this person show it from their next Update.' });
  else on.showToast({ kind: 'success', title: 'Picture removed' });
}

/** Saves a picture file for a contact, or takes the picture away without one; says what went wrong. */
export async function setPhoto(id: string, file?: Blob): Promise<void> {
  try {
    await save(id, file ? await shrink(file) : '');
  } catch (error) {
    on.showToast({ kind: 'error', title: 'Picture not saved', msg: error instanceof Error ? error.message : '' });
  }
}

async function choose(id: string): Promise<void> {
  const file = await choosePicture('image/png,image/jpeg,image/webp');
  if (file) await setPhoto(id, file);
}

/** Chooses the picture of a contact, or first asks whether the one there is to be changed or removed. */
export async function _zvContactPhoto(id: string): Promise<void> {
  await loadPhotos();
  if (!known[id]) return choose(id);
  const spot = document.querySelector(`[data-photo-cid="${CSS.escape(id)}"]`) ?? { clientX: 80, clientY: 80 };
  openMenu(spot, [
    { label: 'Change the picture', icon: 'image', run: () => choose(id) },
    { label: 'Remove the picture', icon: 'trash', run: () => setPhoto(id) },
  ]);
}
