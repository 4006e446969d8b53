import { on } from '#core/page/handlers.ts';
import { topmost } from '#core/page/kit/float.ts';
import { loadPhotos, paintSpots, setPhoto } from './photos.ts';

const typing = 'input:not([type=checkbox], [type=radio]), textarea, select, [contenteditable]';

function isTyping(paste: Event): boolean {
  return [paste.target, document.activeElement].some((one) => one instanceof Element && one.closest(typing) !== null);
}

/** The first picture among what was pasted or dropped. */
function pictureIn(data: DataTransfer | null): File | undefined {
  const files = [...(data?.files ?? []), ...[...(data?.items ?? [])].map((item) => item.getAsFile())];
  return files.find((file) => file?.type.startsWith('image/')) ?? undefined;
}

/** Whose picture a paste is: the face under the pointer, or the person whose page is open. Over a dialog it is meant for that. */
function contactHere(): string | undefined {
  const under = document.querySelector<HTMLElement>('[data-photo-cid]:hover')?.dataset['photoCid'];
  const { type, id, mountEl } = on._entityDetailState ?? {};
  const isOpen = type === 'contact' && mountEl?.checkVisibility() && topmost().contains(mountEl);
  return under ?? (isOpen ? id : undefined);
}

function paste(pasted: ClipboardEvent): void {
  const picture = isTyping(pasted) ? undefined : pictureIn(pasted.clipboardData);
  const contact = picture && contactHere();
  if (!picture || !contact) return;
  pasted.preventDefault();
  void setPhoto(contact, picture);
}

function spotOf(target: EventTarget | null): HTMLElement | null {
  return target instanceof Element ? target.closest<HTMLElement>('[data-photo-cid]') : null;
}

function mark(spot: HTMLElement | null): void {
  for (const one of document.querySelectorAll('.spot-over')) if (one !== spot) one.classList.remove('spot-over');
  spot?.classList.add('spot-over');
}

function drop(dropped: DragEvent): void {
  const spot = spotOf(dropped.target);
  mark(null);
  if (!spot) return;
  dropped.preventDefault();
  dropped.stopPropagation();
  const picture = pictureIn(dropped.dataTransfer);
  if (picture) void setPhoto(spot.dataset['photoCid'] ?? '', picture);
  else
    on.showToast({
      kind: 'info',
      title: 'Drop a picture file',
      msg: 'That was a link, not a picture. Copy the picture itself and paste it here instead.',
    });
}

document.addEventListener('paste', paste);
document.addEventListener('drop', drop);
document.addEventListener('dragover', (over) => {
  const spot = spotOf(over.target);
  if (spot) over.preventDefault();
  mark(spot);
});

/** Makes the face of every person in a list of contacts a place for their picture. */
export function _zvContactPhotoDecorate(container: ParentNode): void {
  for (const box of container.querySelectorAll<HTMLElement>('.entity-contact-chk')) {
    const face = box.nextElementSibling as HTMLElement | null;
    const opens = box.closest('.li')?.querySelector('[onclick*="_entityOpenContact"]')?.getAttribute('onclick') ?? '';
    const id = box.dataset['cid'] || /_entityOpenContact\(["'](.+?)["']/.exec(opens)?.[1];
    if (!face || !id) continue;
    Object.assign(face, { role: 'button', tabIndex: 0, ariaHidden: null, ariaLabel: 'Picture' });
    face.dataset['photoCid'] = id;
    face.style.cursor = 'pointer';
    const act = (press: Event): void => {
      press.preventDefault();
      press.stopPropagation();
      void on._zvContactPhoto(id);
    };
    face.onclick = act;
    face.onkeydown = (press) => {
      if (press.key === 'Enter' || press.key === ' ') act(press);
    };
  }
  void loadPhotos().then(paintSpots);
}
